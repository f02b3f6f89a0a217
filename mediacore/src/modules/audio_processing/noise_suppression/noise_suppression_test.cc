/*
 * Runs the fixed-point and the floating-point suppressor on made-up noise and recorded speech, and
 * compares gains, delays and reported figures with expected ranges. Fixed and Floating build a new
 * instance per call, so no state passes from one signal to the next. The last test goes through
 * AudioProcessing instead, and so covers the stage around the core as well.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "modules/audio_processing/noise_suppression/vrtc_ns.h"
#include "modules/audio_processing/noise_suppression/vrtc_nsx.h"
#include "modules/audio_processing/testing/streams.h"

namespace VoctaRTC {
namespace {

using namespace streams;

constexpr int kRate = 16000;

Signal Fixed(const Signal& in, int policy, int rate = kRate, int mode = 1) {
  const auto nsx = Own(VrtcNsx_Create, VrtcNsx_Free);
  VrtcNsx_Init(nsx.get(), rate);
  VrtcNsx_set_policy(nsx.get(), policy);
  return InPieces(in, rate / 100, [&](int16_t* piece, size_t) {
    // The high band may be null here, as the tests pass rates of 8 and 16 kHz, which have one
    // band.
    VrtcNsx_Process(nsx.get(), piece, nullptr, piece, nullptr, 1, 0, mode);
  });
}

Signal Floating(const Signal& in, int policy, int rate = kRate) {
  const auto ns = Own(VrtcNs_Create, VrtcNs_Free);
  VrtcNs_Init(ns.get(), rate);
  VrtcNs_set_policy(ns.get(), policy);
  return InPieces(in, rate / 100, [&](int16_t* piece, size_t) {
    VrtcNs_Process(ns.get(), piece, nullptr, piece, nullptr, 1, 0, 1);
  });
}

TEST(NoiseSuppressionTest, BothCoresTakeAboutTheSameNoise) {
  for (const int rate : {8000, 16000}) {
    const Signal noise = NoiseAt(-40, 7 * rate);
    const double fixed = GainDb(noise, Fixed(noise, 1, rate), 3 * rate);
    const double floating = GainDb(noise, Floating(noise, 1, rate), 3 * rate);
    EXPECT_NEAR(fixed, -11, 2) << rate;
    EXPECT_NEAR(floating, -11, 2) << rate;
    // The two checks above would let the cores differ by 4 dB.
    EXPECT_NEAR(fixed, floating, 2) << rate;
  }
}

TEST(NoiseSuppressionTest, BothCoresSpareSpeech) {
  const Signal speech = RecordedSpeech(0, 12);
  const Signal noisy = Sum(speech, NoiseAt(-40, speech.size()));
  // The reference is the clean speech, so both lost speech and leftover noise can move the gain.
  EXPECT_NEAR(GainDb(speech, Fixed(noisy, 1), 3 * kRate), 0, 1.5);
  EXPECT_NEAR(GainDb(speech, Floating(noisy, 1), 3 * kRate), 0, 1.5);
}

TEST(NoiseSuppressionTest, ThePolicySetsTheDepthUnlessTheModeIs0) {
  const Signal noise = NoiseAt(-40, 5 * kRate);
  EXPECT_NEAR(GainDb(noise, Fixed(noise, 0), 3 * kRate), -6, 0.5);
  EXPECT_NEAR(GainDb(noise, Fixed(noise, 2), 3 * kRate), -22, 4);
  // With mode 0, policy 3 must give the very samples of policy 1.
  EXPECT_EQ(Fixed(noise, 3, kRate, 0), Fixed(noise, 1));
}

TEST(NoiseSuppressionTest, BothBandsAre96SamplesLate) {
  const auto nsx = Own(VrtcNsx_Create, VrtcNsx_Free);
  VrtcNsx_Init(nsx.get(), 32000);
  Signal low(160), high(160);
  low[10] = high[10] = 20000;
  // At 32 kHz the high band is required. The refused call must leave low as it was, since the next
  // call uses it again.
  EXPECT_EQ(VrtcNsx_Process(nsx.get(), low.data(), nullptr, low.data(), nullptr, 1, 0, 1), -1);
  ASSERT_EQ(VrtcNsx_Process(nsx.get(), low.data(), high.data(), low.data(), high.data(), 1, 0, 1), 0);
  EXPECT_EQ(std::ranges::max_element(low) - low.begin(), 106);
  EXPECT_EQ(std::ranges::max_element(high) - high.begin(), 106);
}

TEST(NoiseSuppressionTest, SurvivesJumpsBetweenTheExtremes) {
  Signal in;
  for (const double dbfs : {-90.0, -3.0, -200.0, -90.0, -3.0}) {
    const Signal part = NoiseAt(dbfs, 5 * kRate / 2);
    in.insert(in.end(), part.begin(), part.end());
  }
  // From 1 s to 1.5 s, within the quiet first part, the input sits at the value whose negation
  // does not fit 16 bits.
  std::fill_n(in.begin() + kRate, kRate / 2, INT16_MIN);
  EXPECT_LT(GainDb(in, Fixed(in, 2)), 0.5);
}

TEST(NoiseSuppressionTest, TheStageReportsTheRoomsNoise) {
  const auto apm = AudioProcessing::Create(0);
  apm->enable_voice_activity_detection(false);
  NoiseSuppression& stage = apm->noise_suppression2();
  EXPECT_EQ(stage.signal2noise_ratio(), 255);
  stage.Enable(true);
  EXPECT_EQ(stage.background_noise(), NoiseSuppression::kNoiseFloor);
  EXPECT_EQ(stage.set_level(static_cast<NoiseSuppression::Level>(4)), -6);

  Capture(*apm, NoiseAt(-30, 6 * kRate));
  // A bin's mean magnitude is the rms, times the root of the window's energy, times the root of pi / 4.
  const std::span<const float> bins = stage.noise_estimate().subspan(10, 100);
  // At -30 dB from a full scale of 32768 the rms is 1036, so the mean should be near 11610.
  EXPECT_NEAR(std::reduce(bins.begin(), bins.end()) / 100, 1036 * std::sqrt(160) * 0.886, 1500);
  EXPECT_NEAR(stage.background_noise(), 140, 10);
  EXPECT_LT(stage.signal2noise_ratio(), 40);
}

}  // namespace
}  // namespace VoctaRTC
