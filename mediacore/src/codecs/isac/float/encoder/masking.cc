/*
 * Finds, for subframes of 40 samples, a prediction filter from the windowed correlations and a
 * gain from what that filter leaves of the signal. The lower band gets both in one call. The upper
 * band takes two: VrtcIsac_GetLpcCoefUb gives the vectors and keeps the correlations, and
 * VrtcIsac_GetLpcGain uses these once the filters to be applied are known. The buffers, the
 * smoothed correlations and the last energy run on from frame to frame, so frames must come in
 * order and once each.
 */
#include "codecs/isac/float/encoder/masking.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "codecs/isac/float/signal/filters.h"
#include "codecs/isac/float/signal/matrix.h"
#include "common_audio/speech_analysis/speech_analysis.h"

using namespace isac;

// The bare numbers in these formulas are the codec's tuning, and fixed: they follow from nothing else.

namespace {

constexpr double kHearingThreshold = 0.039810717055349734;  // -28 dB
constexpr double kNoiseFloor = 1e-6;
constexpr double kLowExpansion = 0.9;
constexpr double kHighExpansion = 0.8;
constexpr double kUpperExpansion = 0.9;

// The mean step in dB from each quarter of 240 samples to the next.
double LevelChange(const double* samples, double& last_energy) {
  double change = 0;
  for (const double* quarter = samples; quarter < samples + kBandLength; quarter += kPitchSubframeLength) {
    // The sum starts at 1e-4, so that silence gives neither the logarithm of 0 nor, in the next
    // quarter, a division by 0.
    const double energy = std::inner_product(quarter, quarter + kPitchSubframeLength, quarter, 1e-4);
    // Rises and falls count alike. A step from 10 to 1000 is 20 dB, and with three level quarters
    // the mean is 5.
    change += std::abs(10 * std::log10(energy / last_energy));
    last_energy = energy;
  }
  return 0.25 * change;
}

// A ratio of amplitudes, hence 0.05 and not 0.1: 20 dB gives 10 / 3.46 = 2.89.
double NoiseTarget(double snr_db) { return std::pow(10, 0.05 * snr_db) / 3.46; }

Polynomial Predictor(const Correlations& r, int order, double expansion) {
  Polynomial a = {}, reflections;
  VrtcIsac_LevDurb(a.data(), reflections.data(), r.data(), order);
  // Multiplies coefficient k by expansion^k, 0.81 for the second at 0.9, which flattens the peaks
  // of the filter's response.
  VrtcIsac_BwExpand(a.data(), a.data(), expansion, order + 1);
  return a;
}

double Gain(const Polynomial& a, const Correlations& r, int order, double noise_target,
            double masking_level) {
  // The energy that the filter `a` leaves of a signal with correlations `r`, as the quadratic form
  // a'Ra; no samples are needed.
  double energy = 0;
  for (int j = 0; j <= order; ++j) {
    double row = 0;
    for (int n = 0; n <= order; ++n) row += r[std::abs(j - n)] * a[n];
    energy += a[j] * row;
  }
  // Rounding can take the energy just below 0, hence the clamp. The threshold bounds the gain in
  // silence, to about 25 times the target. A higher masking level gives a higher gain.
  return noise_target / (std::sqrt(std::max(energy, 0.0)) / masking_level + kHearingThreshold);
}

// Changes the correlations as if the signal had passed 1 - tilt / z, for less noise at low frequencies.
Correlations Tilted(const Correlations& r, double tilt) {
  Correlations tilted = {};
  // Needs one lag more than it gives, which is why the low band's correlations are taken to
  // kLowOrder + 1. At n = 0, r[-1] is r[1] by symmetry: a tilt of 0.35 with r[0] = 1 and r[1] =
  // 0.9 gives 1.1225 - 0.63 = 0.4925.
  for (int n = 0; n <= kLowOrder; ++n)
    tilted[n] = (1 + tilt * tilt) * r[n] - tilt * (r[std::abs(n - 1)] + r[n + 1]);
  return tilted;
}

void Smooth(Correlations& r, Correlations& kept) {
  // Keeps r[0] above 0 in silence, where the recursion for the predictor would otherwise divide by
  // 0.
  r[0] += kNoiseFloor;
  for (size_t n = 0; n < r.size(); ++n) {
    // `kept` is updated first and already holds the new value when it is mixed in. The weights
    // keep the level: a steady 1 settles at 1 / 0.99 in `kept`, and 0.0099 / 0.99 + 0.99 is 1
    // again.
    kept[n] = 0.01 * kept[n] + r[n];
    r[n] = 0.0099 * kept[n] + 0.99 * r[n];
  }
}

}  // namespace

Correlations AnalysisBuffer::Advance(const double* subframe, int order) {
  // shift_left returns the end of what it moved, which is where the 40 new samples belong.
  std::copy_n(subframe, kSubframeLength, std::shift_left(samples.begin(), samples.end(), kSubframeLength));
  std::array<double, kWindowLength> windowed;
  for (int n = 0; n < kWindowLength; ++n) windowed[n] = samples[n] * FromQ(kLpcCorrWindow[n], 21);
  Correlations r = {};
  VrtcIsac_AutoCorr(r.data(), windowed.data(), kWindowLength, order);
  return r;
}

double VrtcIsac_GetVars(const double* low, const PitchGainsQ12& pitch_gains, double& last_energy) {
  // Takes the middle 240 of the 264 samples.
  const double change = LevelChange(low + kLookahead / 2, last_energy);
  const double pitch =
      FromQ(std::accumulate(pitch_gains.begin(), pitch_gains.end(), 0), 12) / kPitchSubframes;
  // With a steady level, a mean pitch gain of 0 gives exp(-1.4) = 0.25 and one of 0.2 gives 0.75;
  // a strong pitch brings it close to 1.
  return std::exp(-1.4 * std::exp(-200 * pitch * pitch * pitch) / (1 + 0.4 * change));
}

double VrtcIsac_GetVarsUB(const double* samples, double& last_energy) {
  return std::exp(-1.4 / (1 + 0.4 * LevelChange(samples, last_energy)));
}

LowerBandFilters VrtcIsac_GetLpcCoefLb(const double* low, const double* high, LowerBandMasking& state,
                                       double snr_db, const PitchGainsQ12& pitch_gains) {
  const double level = VrtcIsac_GetVars(low, pitch_gains, state.last_energy);
  const double noise_target = NoiseTarget(snr_db);
  const double tilt = 0.35 * (0.5 + 0.5 * level);
  const auto filter = [&](Correlations r, Correlations& kept, int order, double expansion) {
    Smooth(r, kept);
    const Polynomial a = Predictor(r, order, expansion);
    return ShapingFilter{Gain(a, r, order, noise_target, level), a};
  };

  // Last time these were look-ahead, filtered with a pitch that has since been revised.
  std::copy_n(low, kLookahead, state.low.samples.end() - kLookahead);
  LowerBandFilters filters;
  for (int k = 0; k < kSubframes; ++k) {
    // The first 24 samples are already in the buffer, so the six subframes start after them and
    // end at 264.
    const Correlations low_r = state.low.Advance(low + kLookahead + k * kSubframeLength, kLowOrder + 1);
    filters.low[k] = filter(Tilted(low_r, tilt), state.smoothed_low, kLowOrder, kLowExpansion);
    Correlations high_r = state.high.Advance(high + k * kSubframeLength, kHighOrder);
    // The low half-band's tilt filter has a gain of 1 + tilt at its top frequency; the high half
    // goes on from there with that gain throughout, squared because correlations are energies.
    for (double& value : high_r) value *= (1 + tilt) * (1 + tilt);
    filters.high[k] = filter(high_r, state.smoothed_high, kHighOrder, kHighExpansion);
  }
  return filters;
}

void VrtcIsac_GetLpcCoefUb(const double* samples, UpperBandMasking& state, Polynomial* vectors,
                           std::span<UpperBandLevels> levels) {
  const auto makes_vector = [&](int subframe) {
    // Two halves have subframes 0 to 11 and give vectors at 3, 7 and 11; one half has 0 to 5 and
    // gives them at 0 and 5.
    return levels.size() == 2 ? subframe % 4 == 3 : subframe % 5 == 0;
  };
  int subframe = 0;
  for (UpperBandLevels& half : levels) {
    half.masking_level = VrtcIsac_GetVarsUB(samples + subframe * kSubframeLength, state.last_energy);
    for (Correlations& stored : half.correlations) {
      // Done for subframes without a vector too: the buffer must not miss samples, and the gains
      // need the correlations of every subframe.
      stored = state.buffer.Advance(samples + subframe * kSubframeLength, kUpperOrder);
      if (!makes_vector(subframe++)) continue;
      Correlations r = stored;
      r[0] += kNoiseFloor;
      *vectors++ = Predictor(r, kUpperOrder, kUpperExpansion);
    }
  }
}

UpperGains VrtcIsac_GetLpcGain(double snr_db, const ShapingFilters& filters, const UpperBandLevels& levels) {
  const double noise_target = NoiseTarget(snr_db);
  UpperGains gains;
  for (int k = 0; k < kSubframes; ++k) {
    gains[k] = Gain(filters[k].a, levels.correlations[k], kUpperOrder, noise_target, levels.masking_level);
  }
  return gains;
}
