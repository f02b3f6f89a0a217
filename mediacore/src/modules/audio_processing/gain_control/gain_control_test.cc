/*
 * Tests the gain control from its parts up to the level manager. The core is driven frame by frame
 * through a simulated microphone whose gain follows the level that the core proposes, which closes
 * the loop. The manager is tested with a scripted error in place of a measured one, so that each
 * expected level follows from known input. The measuring Agc and its histogram have tests of their
 * own.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "modules/audio_processing/gain_control/agc_manager_direct.h"
#include "modules/audio_processing/gain_control/digital_agc.h"
#include "modules/audio_processing/gain_control/vrtc_agc.h"
#include "modules/audio_processing/testing/streams.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using namespace streams;

constexpr int kRate = 16000;

TEST(GainTableTest, HasTheKnownValues) {
  AgcGainTable table;
  ASSERT_EQ(VrtcAgc_CalculateGainTable(table, 9, 3, true, 8), 0);
  // In Q16 these run from about -6 dB at index 0, through about 1 at index 2, to about +6 dB at
  // the end.
  for (const auto& [index, gain] : {std::pair{0, 32814}, {1, 45708}, {2, 65620}, {31, 130796}}) {
    EXPECT_NEAR(table[index], gain, gain / 1000) << index;
  }
  EXPECT_EQ(VrtcAgc_CalculateGainTable(table, 200, 3, true, 8), -1);
}

class AgcCoreTest : public testing::Test {
 protected:
  // The microphone's gain is in proportion to its level, and 1 at 100.
  Signal Run(int mode, const Signal& in, bool has_echo = false) {
    // Starts the core afresh for each run, but not `level`, which a test with several cases has to
    // set itself.
    VrtcAgc_Init(agc.get(), 0, 255, mode, kRate);
    return InPieces(in, 160, [&](int16_t* piece, size_t) {
      if (mode == kAgcAdaptiveAnalog) {
        for (int i = 0; i < 160; ++i)
          piece[i] = static_cast<int16_t>(std::clamp(piece[i] * level / 100, -32768, 32767));
        // Measures the scaled samples, as a real microphone would deliver them: at level 150 a 200
        // arrives as 300.
        VrtcAgc_AddMic(agc.get(), piece, nullptr, 160);
      }
      // The device's level stays at 127 throughout, so after the first frame only the core moves
      // the virtual one.
      if (mode == kAgcAdaptiveDigital) VrtcAgc_VirtualMic(agc.get(), piece, nullptr, 160, 127, &level);
      uint8_t warning;
      EXPECT_EQ(VrtcAgc_Process(agc.get(), piece, nullptr, 160, piece, nullptr, level, &level, 0, 0, has_echo,
                                &warning, 0),
                0);
    });
  }

  decltype(Own(VrtcAgc_Create, VrtcAgc_Free)) agc = Own(VrtcAgc_Create, VrtcAgc_Free);
  int level = 100;
};

TEST_F(AgcCoreTest, HoldsTheGainDownForFiveSeconds) {
  // With a constant input of 100 the output reads as the gain in percent: 1 after 1.5 seconds, 1.5
  // after 2.5 and 2 after 3.5.
  const Signal out = Run(kAgcFixedDigital, Signal(5 * kRate, 100));
  for (const auto& [second, highest] : {std::pair{1, 100}, {2, 150}, {3, 200}}) {
    EXPECT_EQ(out[second * kRate + 8000], highest);
  }
}

TEST_F(AgcCoreTest, TheLimiterKeepsFullScaleAtTheTarget) {
  const Signal out = Run(kAgcFixedDigital, sounds::Tone(6 * kRate, 500, kRate, 32767));
  // The peak is held 3 dB below full scale, and a sine's RMS lies another 3 dB below its peak. The
  // first five seconds are left out because the gain is still held down then.
  EXPECT_NEAR(Dbfs(out, 5 * kRate), -6, 0.3);
}

TEST_F(AgcCoreTest, SteersTheMicrophone) {
  const Signal speech = RecordedSpeech(0, 20);
  const Signal quiet = Delayed(speech, 0, 0.1);
  const struct {
    int mode;
    const Signal& in;
    bool has_echo;
    int start, least, most;
  } kCases[] = {{kAgcAdaptiveAnalog, quiet, false, 100, 130, 255},
                {kAgcAdaptiveAnalog, quiet, true, 100, 100, 100},
                {kAgcAdaptiveAnalog, speech, false, 255, 30, 200},
                {kAgcAdaptiveDigital, quiet, false, 127, 150, 255}};
  for (const auto& c : kCases) {
    level = c.start;
    Run(c.mode, c.in, c.has_echo);
    EXPECT_THAT(level, testing::AllOf(testing::Ge(c.least), testing::Le(c.most))) << &c - kCases;
  }
}

TEST_F(AgcCoreTest, RaisesAMicrophoneThatGivesOnlyZeros) {
  // 51 frames are 510 ms, just over half a second of zeros.
  Run(kAgcAdaptiveAnalog, Signal(51 * 160));
  EXPECT_EQ(level, 109);
}

// Reports the error that it is told to, once.
struct ScriptedAgc : Agc {
  int Process(std::span<const int16_t>, int) override { return 0; }
  bool GetRmsErrorDb(int* error) override {
    *error = error_db.value_or(0);
    // Clears the error as it is read, so a second call returns false.
    return std::exchange(error_db, std::nullopt).has_value();
  }
  std::optional<int> error_db;
};

class AgcManagerTest : public testing::Test {
 protected:
  void Start(int level) {
    manager.Initialize();
    volume.SetMicVolume(level);
    // A frame without an error lets the manager take note of the level before a test goes on.
    Hear(std::nullopt);
  }
  // Returns the microphone's level.
  int Hear(std::optional<int> error_db, int frames = 1) {
    // Set once before the loop: only the first frame brings the error, and the others just let
    // time pass.
    agc->error_db = error_db;
    for (int i = 0; i < frames; ++i) manager.Process({}, kRate);
    return volume.GetMicVolume();
  }

  // The order matters: `volume` and `manager` refer to parts of `apm`, and `manager` also to
  // `volume`, so they have to be built after and destroyed before what they use.
  const std::unique_ptr<AudioProcessing> apm = AudioProcessing::Create(0);
  GainControlForExperimentalAgc volume{apm->gain_control()};
  // Owned by `manager`, which gets it in a unique_ptr; this pointer is only for scripting.
  ScriptedAgc* const agc = new ScriptedAgc;
  AgcManagerDirect manager{std::unique_ptr<Agc>(agc), apm->gain_control(), volume, 100};
};

TEST_F(AgcManagerTest, TheCompressorTakesSmallErrorsAndTheMicrophoneTheRest) {
  Start(0);
  EXPECT_EQ(Hear(1, 19), 100);
  EXPECT_EQ(volume.compression_gain_db(), 7);
  Hear(std::nullopt, 100);
  EXPECT_EQ(volume.compression_gain_db(), 5);
  EXPECT_EQ(Hear(15), 116);  // 5 dB beyond the compressor's 12
  EXPECT_EQ(Hear(-3), 109);
}

TEST_F(AgcManagerTest, RespectsTheUser) {
  Start(200);
  // A change from outside, which the manager has to accept rather than answer with the 20 dB that
  // it is asked for.
  volume.SetMicVolume(120);
  EXPECT_EQ(Hear(20), 120);
  manager.SetCaptureMuted(true);
  EXPECT_EQ(Hear(20), 120);
}

TEST_F(AgcManagerTest, BacksOffWhenEitherChannelClips) {
  Start(200);
  const Signal silence(160), clipped(160, INT16_MAX);
  const int16_t* const channels[] = {silence.data(), clipped.data()};
  // Three seconds of clipping cost a single step, from 200 to 185. The highest level falls by the
  // same 15, from 255 to 240, which is where the large error then stops.
  for (int i = 0; i < 300; ++i) manager.AnalyzePreProcess(channels, 2, 160);
  EXPECT_EQ(volume.GetMicVolume(), 185);
  EXPECT_EQ(Hear(40), 240);
}

TEST_F(AgcManagerTest, WhatClippedInOneMicrophoneDoesNotLimitTheNext) {
  Start(200);
  const Signal clipped(160, INT16_MAX);
  const int16_t* const channels[] = {clipped.data()};
  manager.AnalyzePreProcess(channels, 1, 160);
  EXPECT_EQ(Hear(40, 2), 240);
  // Lifts the limit of 240 that the clipped frame left behind, so that the same error now reaches
  // 255.
  manager.ForgetMicrophone();
  volume.SetMicVolume(230);
  EXPECT_EQ(Hear(std::nullopt), 230);
  EXPECT_EQ(Hear(40), 255);
}

TEST(AgcTest, MeasuresAVoiceAgainstTheTarget) {
  Agc agc;
  const Signal buzz = Buzz(2 * kRate);
  InPieces(buzz, 160, [&](int16_t* piece, size_t) { agc.Process({piece, 160}, kRate); });
  int error_db = 0;
  ASSERT_TRUE(agc.GetRmsErrorDb(&error_db));
  // The error is the target of -18 dB less the measured level: a voice at -25 would give 7.
  EXPECT_NEAR(error_db, -18 - Dbfs(buzz), 1.5);
  EXPECT_FALSE(agc.GetRmsErrorDb(&error_db));
}

TEST(HistogramTest, ForgetsBursts) {
  // Seven frames of certain speech before an unlikely one are taken back, while eight are kept and
  // count in full.
  for (const auto& [burst, content] : {std::pair{7, 0}, {8, 8}}) {
    const auto histogram = Histogram::Create(100);
    for (int i = 0; i < burst; ++i) histogram->Update(1000, 1);
    histogram->Update(1000, 0.1);
    EXPECT_EQ(histogram->AudioContent(), content);
  }
}

}  // namespace
}  // namespace VoctaRTC
