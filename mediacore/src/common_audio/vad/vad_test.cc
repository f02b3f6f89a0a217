/*
 * Runs the detector on made-up signals through its public functions, and calls its inner functions
 * directly where a number can be checked. The fixture gives each test an initialised instance, and
 * tests that need models without a past call VrtcVad_Init again. Since the instance carries
 * models, filters and hangover from frame to frame, the order of calls inside a test matters.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "common_audio/vad/vad_core.h"
#include "common_audio/vad/vrtc_vad.h"

namespace {

class Vad : public testing::Test {
 protected:
  Vad() {
    VrtcVad_Create(&vad_);
    VrtcVad_Init(vad_);
  }
  ~Vad() override { VrtcVad_Free(vad_); }

  // Runs 10 ms frames at 8 kHz through the detector until it says otherwise; returns how many it took.
  int CountFrames(const std::vector<int16_t>& frame, int decision) {
    // The frame that ends the run has been processed but isn't counted. A result of 1000 means
    // that the decision didn't change.
    int count = 0;
    while (count < 1000 && VrtcVad_Process(vad_, 8000, frame.data(), 80) == decision) ++count;
    return count;
  }

  VrtcVadInst* vad_ = nullptr;
};

// A voice of 150 Hz with syllables of a quarter of a second, in faint noise; or the noise alone.
std::vector<int16_t> Signal(int rate, double seconds, bool with_voice) {
  // The fixed seed gives the same noise each time, so results can be repeated.
  std::mt19937 random(1);
  std::normal_distribution<double> noise(0, 15);
  std::vector<int16_t> samples(static_cast<size_t>(rate * seconds));
  for (size_t i = 0; i < samples.size(); ++i) {
    const double t = double(i) / rate;
    double voice = 0;
    for (int harmonic = 1; harmonic < 24; ++harmonic) {
      // The squared phases keep the harmonics from peaking together. The highest, 3450 Hz, stays
      // below half the lowest rate used.
      voice += std::sin(2 * M_PI * 150 * harmonic * t + harmonic * harmonic) / harmonic;
    }
    // Ranges from 0.3 to 1.3, so the voice dips between syllables but doesn't stop.
    const double syllable = 0.3 + std::abs(std::sin(2 * M_PI * 2 * t));
    samples[i] = static_cast<int16_t>(noise(random) + (with_voice ? 3000 * syllable * voice : 0));
  }
  return samples;
}

TEST_F(Vad, TellsSpeechFromNoiseAtEveryRateAndFrameLength) {
  for (const int rate : {8000, 16000, 32000, 48000}) {
    const std::vector<int16_t> noise = Signal(rate, 3, false);
    const std::vector<int16_t> voice = Signal(rate, 2, true);
    for (const int milliseconds : {10, 20, 30}) {
      for (const int mode : {0, 1, 2, 3}) {
        SCOPED_TRACE(std::to_string(rate) + " Hz, " + std::to_string(milliseconds) + " ms, mode " +
                     std::to_string(mode));
        // Clears what the last combination taught the models. It resets the mode too, so the mode
        // is set afterwards.
        VrtcVad_Init(vad_);
        ASSERT_EQ(VrtcVad_set_mode(vad_, mode), 0);
        const int length = rate / 1000 * milliseconds;
        const auto share_of_speech = [&](std::span<const int16_t> samples) {
          double speech = 0;
          int frames = 0;
          for (size_t i = 0; i + length <= samples.size(); i += length, ++frames) {
            // The answer is 0 or 1 for a supported frame, so the sum counts the speech frames.
            speech += VrtcVad_Process(vad_, rate, &samples[i], length);
          }
          return speech / frames;
        };
        share_of_speech(std::span(noise).first(rate));  // learns the noise
        EXPECT_LT(share_of_speech(std::span(noise).subspan(rate)), 0.05);
        EXPECT_GT(share_of_speech(voice), 0.95);
      }
    }
  }
}

TEST_F(Vad, HoldsOnToSpeechLongerAfterALongBurst) {
  const std::vector<int16_t> voice = Signal(8000, 0.01, true);
  const std::vector<int16_t> silence(80);
  ASSERT_EQ(CountFrames(silence, 0), 1000);
  EXPECT_EQ(vad_->frame_counter, 0) << "silence taught the models something";

  // The hangovers are those of the quality mode at 10 ms, which initialisation selects; the
  // seventh frame makes the burst long. The silence after the first burst resets the count for the
  // second.
  for (const auto& [burst, hang_over] : {std::pair{6, 8}, std::pair{7, 14}}) {
    for (int i = 0; i < burst; ++i) ASSERT_EQ(VrtcVad_Process(vad_, 8000, voice.data(), 80), 1);
    EXPECT_EQ(CountFrames(silence, 1), hang_over);
  }
}

TEST_F(Vad, RefusesWhatItDoesntSupport) {
  const std::vector<int16_t> frame(1440);
  const struct {
    // One result serves both checks: a silent frame gives 0, and so does a valid length. 200
    // samples aren't a whole number of 10 ms, and 320 are 40 ms.
    int rate, length, result;
  } cases[] = {{8000, 240, 0},  {48000, 1440, 0}, {8000, 200, -1},
               {8000, 320, -1}, {8000, 0, -1},    {44100, 441, -1}};
  for (const auto& [rate, length, result] : cases) {
    EXPECT_EQ(VrtcVad_ValidRateAndFrameLength(rate, length), result) << rate << ", " << length;
    EXPECT_EQ(VrtcVad_Process(vad_, rate, frame.data(), length), result) << rate << ", " << length;
  }
  EXPECT_EQ(VrtcVad_Process(vad_, 8000, nullptr, 80), -1);
  EXPECT_EQ(VrtcVad_set_mode(vad_, 4), -1);

  VrtcVadInst* fresh;
  ASSERT_EQ(VrtcVad_Create(&fresh), 0);
  // Created but not initialised, so its flag is still 0.
  EXPECT_EQ(VrtcVad_Process(fresh, 8000, frame.data(), 80), -1);
  EXPECT_EQ(VrtcVad_set_mode(fresh, 0), -1);
  VrtcVad_Free(fresh);
  EXPECT_EQ(VrtcVad_Free(nullptr), -1);
}

TEST_F(Vad, FeaturesAreTheBandsLogEnergies) {
  constexpr double kCentres[] = {160, 375, 750, 1500, 2500, 3500};
  for (int band = 0; band < vad::kBands; ++band) {
    VrtcVad_Init(vad_);
    vad::PerBand features;
    std::vector<int16_t> tone(240);
    // The sine runs on from frame to frame without a jump, and the filters get time to settle
    // before the last features are compared.
    for (int frame = 0; frame < 5; ++frame) {
      for (int i = 0; i < 240; ++i) {
        tone[i] = static_cast<int16_t>(4000 * std::sin(2 * M_PI * kCentres[band] * (frame * 240 + i) / 8000));
      }
      VrtcVad_CalculateFeatures(vad_, tone.data(), 240, &features);
    }
    EXPECT_EQ(std::ranges::max_element(features) - features.begin(), band);
  }
}

TEST_F(Vad, GaussianProbabilityIsClose) {
  const double mean = 7000;
  const double std = 600;
  for (int x = 700; x < 1100; x += 7) {
    int16_t delta;
    const double deviation = (x * 8 - mean) / std;
    // Dividing by 128 takes the deviation out of Q7. Like the function, this leaves out the factor
    // 1 / sqrt(2 pi).
    const double exact = std::exp(-deviation * deviation / 2) / (std / 128);
    const double probability =
        VrtcVad_GaussianProbability(static_cast<int16_t>(x), 7000, 600, &delta) / std::exp2(20);
    // The mantissa is linear between powers of two.
    EXPECT_NEAR(probability, exact, 0.08 * exact + 0.001) << x;
  }
}

TEST_F(Vad, MinimumForgetsAfterAHundredFrames) {
  // Advances frame_counter itself, as Adapt does when whole frames are processed.
  const auto run = [&](int16_t feature, int frames) {
    int16_t minimum = 0;
    for (int i = 0; i < frames; ++i, ++vad_->frame_counter) minimum = VrtcVad_FindMinimum(vad_, feature, 0);
    return minimum;
  };
  EXPECT_NEAR(run(500, 20), 500, 2);
  // The 16 slots hold 500s from the first 16 frames, as an equal value doesn't enter a full list.
  // The oldest reaches age 100 here and would go with the next call.
  EXPECT_NEAR(run(900, 80), 500, 2);
  EXPECT_NEAR(run(900, 1000), 900, 50);  // the slow way up stops where a step rounds to nothing
}

}  // namespace
