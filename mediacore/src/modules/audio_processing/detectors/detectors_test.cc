/*
 * Tests the detectors with made signals: howling, large echo and voice through a whole
 * AudioProcessing, direction and source separation directly on their cores. Many lengths follow
 * from the detectors' own block counts: at 16 kHz a block of 64 samples lasts 4 ms.
 */
#include <gtest/gtest.h>

#include "modules/audio_processing/detectors/direction_estimator.h"
#include "modules/audio_processing/detectors/vrtc_bss.h"
#include "modules/audio_processing/testing/streams.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

using namespace streams;

constexpr int kRate = 16000;

class DetectorsTest : public testing::Test {
 protected:
  DetectorsTest() { apm->enable_voice_activity_detection(false); }

  // It must be declared before the reference below, which is initialised from it.
  const std::unique_ptr<AudioProcessing> apm = AudioProcessing::Create(0);
  ExceptionDetection& exceptions = apm->exception_detection();
};

TEST_F(DetectorsTest, HowlingIsFoundTurnedDownAndForgotten) {
  const Signal tone = sounds::Tone(kRate * 3 / 10, 2000, kRate, 10000);
  exceptions.Enable(true);
  EXPECT_EQ(Capture(*apm, tone), tone);

  exceptions.set_howling_control(true);
  // -40 dB is the lowest gain, 0.01, reached well before the last 10 ms of the tone.
  EXPECT_NEAR(GainDb(tone, Capture(*apm, tone), tone.size() - 160), -40, 0.2);
  // 1024 stands for howling; anything above it would be frames of attenuated speech.
  EXPECT_EQ(exceptions.howling_state(), 1024);
  EXPECT_EQ(exceptions.instant_howling_state(), 1);
  float hz = 0;
  EXPECT_TRUE(exceptions.howling_frequency(&hz));
  EXPECT_EQ(hz, 2000);
  // The frequency was taken by the first call and counts as new only once.
  EXPECT_FALSE(exceptions.howling_frequency(&hz));

  // 4.9 s are 1225 blocks, fewer than the 1250 quiet ones after which the level falls.
  Capture(*apm, Signal(49 * kRate / 10));
  EXPECT_EQ(exceptions.howling_state(), 1024);
  Capture(*apm, Signal(16 * kRate));
  EXPECT_EQ(exceptions.howling_state(), 0);
}

TEST_F(DetectorsTest, AToneWithHarmonicsIsNoHowling) {
  exceptions.Enable(true);
  exceptions.set_howling_control(true);
  // The overtone is half as high as the peak. A ratio of 2 is below the 5.6 that PHPR asks for, so
  // the tone is no candidate.
  const Signal note = Sum(sounds::Tone(kRate, 1000, kRate, 10000), sounds::Tone(kRate, 2000, kRate, 5000));
  EXPECT_EQ(Capture(*apm, note), note);
}

TEST_F(DetectorsTest, LargeEchoIsCountedOnASpeakerphone) {
  exceptions.Enable(true);
  exceptions.SetEDSpecialConfig(0, kRoutingSpeakerphone);
  // 5.1 s are 1275 blocks. The counter reports on its 1251st, so 5 s would still give the initial
  // 1.
  const Signal far = NoiseAt(-20, 51 * kRate / 10);
  EXPECT_EQ(exceptions.large_echo_probability(), 1);
  Capture(*apm, far, far);
  EXPECT_NEAR(exceptions.large_echo_probability(), 100, 1);
}

TEST_F(DetectorsTest, VoiceDetectionMarksFramesAtEachSize) {
  VoiceDetection& detection = apm->voice_detection();
  detection.Enable(true);
  EXPECT_EQ(detection.set_frame_size_ms(15), -6);
  for (const int size_ms : {10, 30}) {
    detection.set_frame_size_ms(size_ms);
    Capture(*apm, Buzz(4800));
    EXPECT_TRUE(detection.stream_has_voice());
    Capture(*apm, Signal(9600));
    AudioFrame frame = FrameOf(Signal(160), kRate);
    apm->ProcessStream(&frame);
    EXPECT_EQ(frame.vad_activity_, AudioFrame::kVadPassive);
  }
  detection.set_frame_size_ms(10);
  // A verdict set from outside holds for one frame; the next silent one is judged by the detector
  // again.
  detection.set_stream_has_voice(true);
  for (const bool expected : {true, false}) {
    Capture(*apm, Signal(160));
    EXPECT_EQ(detection.stream_has_voice(), expected);
  }
}

TEST(DirectionEstimatorTest, ALaterSecondMicrophoneIsBelow90Degrees) {
  // With 0.13 m the longest lag is 6.06 samples. A lag of 3 gives a cosine of 0.495 and so 60.3
  // degrees, one of -4.25 gives -0.70 and 134.5.
  for (const auto& [lag, degrees] : {std::pair{0.0f, 90.0}, {3.0f, 60.3}, {-4.25f, 134.5}}) {
    bss::Spectrum first, second;
    for (int k = 0; k < bss::kBins; ++k) {
      first[k] = 1000;
      second[k] = std::polar(1000.0f, -6.2831853f * lag * static_cast<float>(k) / bss::kFftLength);
    }
    const auto direction = bss::DirectionEstimator().TdoaEstimation(first, second, 0.13f);
    EXPECT_TRUE(direction.is_reliable);
    EXPECT_NEAR(direction.degrees, degrees, 3.5);
  }
}

TEST(SourceSeparationTest, KeepsTheTargetSixTimesAsLoudAndLowersTheRest) {
  const Signal speech = Delayed(RecordedSpeech(0, 5), 0, 0.1);
  const auto gain_db = [&](size_t lag) {
    const auto bss = Own(VrtcBss_Create, VrtcBss_Free);
    VrtcBss_Init(bss.get(), kRate);
    const Signal second = Delayed(speech, lag);
    const Signal out = InPieces(speech, 160, [&](int16_t* piece, size_t at) {
      VrtcBss_Process(bss.get(), piece, nullptr, &second[at], nullptr, piece, nullptr);
    });
    // These calls follow the processing, so they check which values are accepted and don't affect
    // the gain.
    EXPECT_EQ(VrtcBss_Set_MicSpacing(bss.get(), 3), -1);
    EXPECT_EQ(VrtcBss_Set_TargetDirection(bss.get(), 180), 0);
    return GainDb(speech, out, 3 * kRate);
  };
  // Six times as loud is 20 * log10(6), or 15.6 dB.
  EXPECT_NEAR(gain_db(0), 15.6, 0.5);
  EXPECT_LT(gain_db(5), 0);
}

}  // namespace
}  // namespace VoctaRTC
