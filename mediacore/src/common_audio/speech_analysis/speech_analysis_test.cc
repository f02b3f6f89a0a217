/*
 * Checks the analysis against inputs whose answers are known: a decaying autocorrelation, tones,
 * vowels of a given pitch, silence, an impulse, and noise with slightly moved gains. Stateful
 * functions get several frames where they must settle first, and just the last results are judged.
 * The tests use the public functions and states alone.
 */
#include "common_audio/speech_analysis/speech_analysis.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/sounds/sounds.h"

namespace speech_analysis {
namespace {

using testing::DoubleNear;
using testing::Each;
using testing::ElementsAre;

using Frame = std::array<double, kBandLength + kLookahead>;

Frame NoiseFrame(uint32_t seed) {
  Frame frame;
  std::ranges::copy(sounds::WhiteNoise(frame.size(), 1000, seed), frame.begin());
  return frame;
}

TEST(SpeechAnalysisTest, LevDurbFindsAKnownPredictor) {
  // Each value is half the one before, so one coefficient of -0.5 predicts everything and leaves 1
  // - 0.5² = 0.75.
  const double r[] = {1, 0.5, 0.25, 0.125}, silence[4] = {};
  double a[4], k[3];
  EXPECT_DOUBLE_EQ(VrtcIsac_LevDurb(a, k, r, 3), 0.75);
  EXPECT_THAT(a, ElementsAre(1, -0.5, 0, 0));
  EXPECT_EQ(VrtcIsac_LevDurb(a, k, silence, 3), 0);
  EXPECT_THAT(a, ElementsAre(1, 0, 0, 0));
}

TEST(SpeechAnalysisTest, ATonesEnergyLandsInItsBand) {
  for (const double hz : {1000, 7000}) {
    PreFilterbankState state;
    float in[kFrameLength], late[2][kBandLength];
    double ahead[2][kBandLength];
    for (int frame = 0; frame < 4; ++frame) {
      // Both tones have whole periods in 480 samples, 30 and 210, so repeating the same frame
      // makes no break.
      std::ranges::copy(sounds::Tone(kFrameLength, hz, 16000, 10000), in);
      VrtcIsac_SplitAndFilterFloat(in, late[0], late[1], ahead[0], ahead[1], &state);
    }
    // The high-pass raises them by 0.2 dB.
    const int band = hz > 4000;
    // An amplitude of 10000 is a level of about 7071, and 0.2 dB more gives roughly 7240.
    EXPECT_NEAR(sounds::Level(std::vector<int16_t>(late[band], late[band] + 200)), 7240, 50);
    EXPECT_NEAR(sounds::Level(std::vector<int16_t>(ahead[band], ahead[band] + 200)), 7240, 50);
    EXPECT_LT(sounds::Level(std::vector<int16_t>(late[1 - band], late[1 - band] + 200)), 30);
    EXPECT_LT(sounds::Level(std::vector<int16_t>(ahead[1 - band], ahead[1 - band] + 200)), 30);
  }
}

TEST(SpeechAnalysisTest, FindsLagsBetweenTheSamples) {
  for (const double lag : {27.3, 64.0, 101.5}) {
    const std::vector<int16_t> vowel = sounds::Vowel(6 * kBandLength, 8000 / lag, 8000);
    PitchAnalysisState state;
    double lags[4], gains[4];
    for (size_t at = 0; at < vowel.size(); at += kBandLength) {
      Frame in, out;
      // The analysis reads 240 samples; the rest of the frame is room that only the output needs.
      std::copy_n(&vowel[at], kBandLength, in.begin());
      VrtcIsac_PitchAnalysis(in.data(), out.data(), &state, lags, gains);
    }
    EXPECT_THAT(lags, Each(DoubleNear(lag, 0.3)));
    // The tolerance reaches just past 0.45, so gains at their upper limit pass too.
    EXPECT_THAT(gains, Each(DoubleNear(0.4, 0.051)));
  }
}

TEST(SpeechAnalysisTest, SilenceHasNoPitch) {
  PitchAnalysisState state;
  Frame in = {}, out;
  double lags[4], gains[4];
  VrtcIsac_PitchAnalysis(in.data(), out.data(), &state, lags, gains);
  // No pair of lags correlates, so the search stays at index 0, a lag of 16, which is raised to
  // the minimum.
  EXPECT_THAT(lags, Each(kMinLag));
  EXPECT_THAT(gains, Each(DoubleNear(0, 0.1)));
}

TEST(PitchFilterTest, AnImpulseComesBackAfterTheLag) {
  for (const double lag : {21.5, 22.5, 40.0, 139.75}) {
    const double lags[] = {lag, lag, lag, lag}, gains[] = {0.01, 0.01, 0.01, 0.01};
    // With the previous lag and gain equal to the new ones, nothing glides during the frame.
    PitchFilterState state{.previous_lag = lag, .previous_gain = 0.01};
    Frame in = {1}, out;
    VrtcIsac_PitchfilterPre(in.data(), out.data(), &state, lags, gains);
    double sum = 0, moment = 0;
    // The lag's echo has ended by then. Its sum is -0.02 and not -0.01, because the history holds
    // input plus output, about 2 for the impulse. The centre of the echo gives the lag; 21.5 and
    // 22.5 are ties that round in opposite directions.
    for (int n = 1; n < lag + 9; ++n) {
      sum += out[n];
      moment += n * out[n];
    }
    EXPECT_NEAR(sum, -0.02, 0.001) << lag;
    EXPECT_NEAR(moment / sum, lag, 0.15);
  }
}

TEST(PitchFilterTest, TheDerivativesAreThoseOfTheOutput) {
  const double lags[] = {45.2, 47, 52.6, 60};
  std::array gains = {0.1, 0.3, 0.4, 0.2};
  PitchFilterState state;
  Frame out, moved;
  // Fills the history, so that the gains have something to act on from the first sample.
  VrtcIsac_PitchfilterPre(NoiseFrame(1).data(), out.data(), &state, lags, gains.data());
  GainDerivatives derivatives, unused;
  VrtcIsac_PitchfilterPre_gains(NoiseFrame(2).data(), out.data(), derivatives, &state, lags, gains.data());
  for (int j = 0; j < kSubframes; ++j) {
    std::array other = gains;
    other[j] += 1e-6;
    // The trial leaves the state alone, so both runs start equally and differ in one gain. The
    // quotient is compared over all 264 samples, the look-ahead included.
    VrtcIsac_PitchfilterPre_gains(NoiseFrame(2).data(), moved.data(), unused, &state, lags, other.data());
    for (size_t n = 0; n < out.size(); ++n)
      ASSERT_NEAR((moved[n] - out[n]) / 1e-6, derivatives[j][n], 0.1) << j;
  }
}

}  // namespace
}  // namespace speech_analysis
