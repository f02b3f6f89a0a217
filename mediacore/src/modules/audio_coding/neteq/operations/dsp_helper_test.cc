/*
 * Checks the peak search, the gain ramp and the decimation against signals whose right answers are
 * known in advance. Peaks are placed at each full-rate position, ramps are run far past their
 * limits, and tones are decimated from each supported rate and measured again.
 */
#include "modules/audio_coding/neteq/operations/dsp_helper.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "common_audio/signal_processing/signal_processing_library.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {
namespace {

// Peaks between the values are found to the sample of the full rate.
TEST(DspHelperTest, RefinesPeaks) {
  for (const int fs_mult : {1, 2, 4, 6}) {
    const int resolution = 2 * fs_mult;
    // The range ends at 18 because the cosine repeats every 20 values. With the top at 19, the
    // bump before it would put 9510 at data[0], more than the second bump's 9000.
    for (int top = 10 * resolution; top <= 18 * resolution; ++top) {
      // Two bumps, the second a little lower, 20 values after the first.
      int16_t data[51];
      for (int i = 0; i < 51; ++i) {
        const double distance = i - static_cast<double>(top) / resolution;
        const double bump = std::cos(std::numbers::pi * distance / 10);
        data[i] = static_cast<int16_t>((distance < 10 ? 10000 : 9000) * bump);
      }
      DspHelper::Peak peaks[2];
      DspHelper::PeakDetection(data, 51, fs_mult, peaks);
      EXPECT_NEAR(peaks[0].index, top, 1) << fs_mult;
      EXPECT_NEAR(peaks[0].value, 10000, 150) << fs_mult;
      EXPECT_NEAR(peaks[1].index, top + 20 * resolution, 1) << fs_mult;
    }
  }
}

TEST(DspHelperTest, KeepsFactorsBetweenNothingAndAll) {
  std::vector<int16_t> signal(1000, 10000);
  // 1 << 12 in Q20 is 64 in Q14, so half the scale is crossed in 128 samples and the other 872
  // stay at the limit.
  EXPECT_EQ(DspHelper::RampSignal(signal, 8192, 1 << 12), DspHelper::kUnity);
  EXPECT_EQ(signal.front(), 5000);
  EXPECT_EQ(signal.back(), 10000);
  EXPECT_EQ(DspHelper::RampSignal(signal, 8192, -(1 << 12)), 0);
  EXPECT_EQ(signal.back(), 0);
}

TEST(DspHelperTest, BringsEveryRateTo4kHz) {
  VrtcSpl_Init();
  for (const int rate : {8000, 16000, 32000, 48000}) {
    const std::vector<int16_t> tone = sounds::Tone(rate / 10 + 100, 300, rate, 10000);
    std::vector<int16_t> decimated(400);
    ASSERT_EQ(DspHelper::DownsampleTo4kHz(tone, decimated, rate, true), 0);
    const sounds::ToneMeasure measure = sounds::MeasureTone(decimated, 300, 4000);
    EXPECT_NEAR(measure.amplitude, 10000, 700) << rate;
    EXPECT_LT(measure.rest, 50) << rate;
    // At most 150 values can come from 300 samples, too few for the 400 asked for.
    EXPECT_EQ(DspHelper::DownsampleTo4kHz(std::span(tone).first(300), decimated, rate, true), -1);
  }
  std::vector<int16_t> out(10);
  EXPECT_EQ(DspHelper::DownsampleTo4kHz(std::vector<int16_t>(1000), out, 44100, false), -1);
}

}  // namespace
}  // namespace VoctaRTC
