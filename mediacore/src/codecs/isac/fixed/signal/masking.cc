/*
 * Derives the perceptual filters of a frame from the signal itself. VrtcIsacfix_GetLpcCoef first
 * estimates how much noise the signal hides, and from that the noise level and a spectral tilt.
 * For each subframe and band it then moves a window forward, correlates it, smooths the
 * correlations over time, solves for a predictor, widens its resonances, and computes a gain from
 * the energy the predictor leaves. The window, the smoothed correlations and the last energy stay
 * in MaskingAnalysis, so frames must come in order.
 */
#include "codecs/isac/fixed/signal/masking.h"

#include <cstdlib>
#include <numeric>

#include "codecs/isac/fixed/arithmetic.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace isacfix {
namespace {

// Powers of 0.9 in Q15, and below them powers of 0.8, starting with the first.
constexpr int16_t kPolyVecLo[] = {29491, 26542, 23888, 21499, 19349, 17414,
                                  15673, 14106, 12695, 11425, 10283, 9255};
constexpr int16_t kPolyVecHi[] = {26214, 20972, 16777, 13422, 10737, 8590};
constexpr int kHearingThresholdQ16 = 2609;  // -28 dB
constexpr int kFallbackOrder = 8;
constexpr int32_t kGainWithoutEnergy = 100;

using Correlations = std::array<int64_t, kLowOrder + 2>;  // Q20
using Polynomial = std::array<int16_t, kLowOrder + 1>;

// Correlations shifted right, or left, until the first has 29 or 30 bits. The shift is even, for the root's
// sake.
struct Normalised {
  // A width of 41 bits gives a shift of 12 and leaves 29 bits; a width of 40 gives 11, made even
  // as 10, and leaves 30. Clearing the lowest bit also rounds negative shifts down, so 20 bits are
  // shifted left by 10.
  explicit Normalised(const Correlations& wide)
      : shift((std::bit_width(static_cast<uint64_t>(wide[0])) - 29) & ~1) {
    for (size_t n = 0; n < r.size(); ++n)
      r[n] = spl::Sat32(shift >= 0 ? wide[n] >> shift : wide[n] << -shift);
  }

  int shift;
  std::array<int32_t, kLowOrder + 1> r;
};

struct NoiseLevel {
  // Gives variance * snr / (root of the energy + variance * threshold). The threshold bounds the
  // gain when the energy is small. `energy` is in the scale of the normalised correlations.
  int32_t GainQ17(int64_t energy, int shift) const {
    if (energy <= 0) return kGainWithoutEnergy;
    const int64_t root = VrtcSpl_Sqrt(spl::Sat32(energy));
    // The root of Q20 is Q10, so 6 more bits give Q16. The correlations' shift is halved by the
    // root, which is why it has to be even.
    const int to_q16 = shift / 2 + 6;
    const int64_t root_q16 = to_q16 >= 0 ? root << to_q16 : root >> -to_q16;
    return spl::Sat32((int64_t{variance_q14} * snr_q10 << 9) /
                      (root_q16 + (variance_q14 * kHearingThresholdQ16 >> 14)));
  }

  int variance_q14;
  int snr_q10;
};

// Takes Q10 and returns Q14.
int ExpQ14(int32_t x) { return Exp2Q10(((x * 11819) >> 13) + (4 << 10)); }

// Takes 40 more samples, and gives the correlations under the window.
Correlations Advance(MaskingAnalysis::Band& band, const int16_t* subframe, int order) {
  std::copy_n(subframe, kSubframeLength,
              std::shift_left(band.samples.begin(), band.samples.end(), kSubframeLength));
  std::array<int16_t, kWindowLength> windowed;  // Q6
  for (int n = 0; n < kWindowLength; ++n)
    windowed[n] = static_cast<int16_t>((band.samples[n] * kLpcCorrWindow[n] + 16384) >> 15);
  std::array<int32_t, kLowOrder + 2> r = {};
  const int shift = VoctaRtcIsacfix_AutocorrFix(std::span(r).first(order + 1), windowed);
  Correlations wide;
  // Undoes the shift of the correlation and moves Q12, the square of Q6, up to Q20. Lags beyond
  // `order` stay 0.
  std::ranges::transform(r, wide.begin(), [=](int64_t value) { return value << (shift + 8); });
  return wide;
}

// Changes the correlations as if the signal had passed 1 - tilt / z, for less noise at low frequencies.
Correlations Tilted(const Correlations& r, int tilt_q14) {
  // The filter changes lag n to (1 + tilt^2) * r[n] - tilt * (r[n - 1] + r[n + 1]). Lag -1 equals
  // lag 1, and the highest lag needs one more than the filter's order, which the caller asks for.
  const int weight_q12 = 4096 + (((tilt_q14 * tilt_q14) >> 15) >> 1);
  Correlations tilted = {};
  for (int n = 0; n <= kLowOrder; ++n)
    tilted[n] = (weight_q12 * r[n] >> 12) - (tilt_q14 * (r[std::abs(n - 1)] + r[n + 1]) >> 14);
  return tilted;
}

Normalised Smoothed(Correlations r, MaskingAnalysis::Band& band) {
  r[0] += 1;  // a floor of white noise
  for (size_t n = 0; n < band.smoothed.size(); ++n) {
    // The memory keeps 1% of its old value, and the result takes about 1% from the memory and 99%
    // from the new correlations. The weights are matched so that constant correlations come out
    // nearly unchanged.
    band.smoothed[n] = (328 * band.smoothed[n] >> 15) + r[n];
    r[n] = (324 * band.smoothed[n] + 32440 * r[n] + 16384) >> 15;
  }
  // Silence reaches this point with r[0] = 1, thanks to the floor, and is shifted left by 28
  // rather than staying 0.
  return Normalised(r);
}

// Scaling coefficient n by the nth power pulls the poles towards the origin, which broadens the
// resonances of the filter.
void Expand(Polynomial& a, std::span<const int16_t> powers) {
  for (size_t n = 0; n < powers.size(); ++n)
    a[n + 1] = static_cast<int16_t>((a[n + 1] * powers[n] + 16384) >> 15);
}

// These two write the reflection coefficients and return the gain. An unstable filter leaves `a` as it was.
int32_t LowFilter(const Normalised& correlations, const NoiseLevel& level, int16_t* reflections) {
  Polynomial a = {1 << 11};
  // A failed recursion leaves the polynomial at 1, so the shorter one starts afresh and the
  // coefficients above order 8 remain 0.
  if (VrtcSpl_LevinsonW32_JSK(correlations.r.data(), a.data(), reflections, kLowOrder) < 0) {
    VrtcSpl_LevinsonW32_JSK(correlations.r.data(), a.data(), reflections, kFallbackOrder);
  }
  Expand(a, kPolyVecLo);
  const int64_t energy = VoctaRtcIsacfix_CalculateResidualEnergy(a, 11, correlations.r.data());
  // Replaces the reflections from the recursion, which belong to the polynomial before it was
  // expanded.
  VrtcSpl_AToK_JSK(a.data(), kLowOrder, reflections);
  return level.GainQ17(energy, correlations.shift);
}

int32_t HighFilter(const Normalised& correlations, const NoiseLevel& level, int16_t* reflections) {
  Polynomial a = {1 << 12};
  // An unstable result is not retried: the polynomial then stays at 1, which gives a flat filter.
  VrtcSpl_LevinsonDurbin(correlations.r.data(), a.data(), reflections, kHighOrder);
  Expand(a, kPolyVecHi);
  const int64_t energy =
      VoctaRtcIsacfix_CalculateResidualEnergy(std::span(a).first(kHighOrder + 1), 12, correlations.r.data());
  VrtcSpl_LpcToReflCoef(a.data(), kHighOrder, reflections);
  return level.GainQ17(energy, correlations.shift);
}

int64_t Energy(std::span<const int16_t> x) {
  int64_t energy = 0;
  for (const int16_t value : x) energy += value * value;
  return energy;
}

}  // namespace

int VrtcIsacfix_AutocorrC(std::span<int32_t> r, std::span<const int16_t> x) {
  // No lag can exceed the energy in magnitude, so fitting the energy into 31 bits fits the other
  // lags too. An energy of 2^33 has 34 bits and gets a shift of 3.
  const int shift = std::max(0, static_cast<int>(std::bit_width(static_cast<uint64_t>(Energy(x)))) - 31);
  const int length = static_cast<int>(x.size());
  for (int lag = 0; lag < std::ssize(r); ++lag) {
    // Without a shift no partial sum passes the energy, so the quick 32-bit sum is exact.
    if (shift == 0) {
      r[lag] = VrtcSpl_DotProductWithScale(x.data(), &x[lag], length - lag, 0);
    } else {
      r[lag] =
          static_cast<int32_t>(std::inner_product(x.begin() + lag, x.end(), x.begin(), int64_t{0}) >> shift);
    }
  }
  return shift;
}

// Evaluates the quadratic form of `a` with the symmetric matrix whose entry (j, n) is r[|j - n|].
// Each factor `a` adds `bits` fraction bits, which are removed once per row and once at the end.
int64_t VrtcIsacfix_CalculateResidualEnergyC(std::span<const int16_t> a, int bits, const int32_t* r) {
  int64_t energy = 0;
  for (int j = 0; j < std::ssize(a); ++j) {
    int64_t row = 0;
    for (int n = 0; n < std::ssize(a); ++n) row += int64_t{r[std::abs(j - n)]} * a[n];
    energy += a[j] * (row >> bits);
  }
  return energy >> bits;
}

int VrtcIsacfix_GetVars(const HalfBandAhead& low, const PitchGainsQ12& pitch_gains, uint32_t& old_energy) {
  int change = 0;
  for (int start = kLookahead / 2; start < kBandLength; start += kPitchSubframeLength) {
    const auto energy = static_cast<uint32_t>(
        std::min<int64_t>(Energy(std::span(low).subspan(start, kPitchSubframeLength)), UINT32_MAX));
    // Sums the jumps in log energy between successive blocks. The first is measured against the
    // last block of the previous call.
    change += std::abs(Log2Q8(energy) - Log2Q8(old_energy));
    old_energy = energy;
  }
  const auto divisor_q12 = static_cast<int>((int64_t{change} * 225472 >> 16) + 2926);
  // The sum of four Q12 gains, read as Q14, is their mean.
  const int64_t pitch_q14 = std::accumulate(pitch_gains.begin(), pitch_gains.end(), 0);
  const int64_t cube_q18 = (pitch_q14 * ((pitch_q14 * pitch_q14) >> 11)) >> 13;
  // This is exp(-200 * mean^3): about 1 without pitch, and 0.2 for a mean gain of 0.2.
  const int unvoiced_q14 = ExpQ14(static_cast<int32_t>((cube_q18 * -51200) >> 16));
  // In a steady unvoiced sound, 16384 * 256 / 2926 = 1433 is 1.4 in Q10, and exp(-1.4) is the
  // lower end, 0.25. More voicing or change brings the exponent nearer 0.
  return ExpQ14(-unvoiced_q14 * 256 / divisor_q12) - 1;
}

Filters VrtcIsacfix_GetLpcCoef(const HalfBandAhead& low, const int16_t* high, MaskingAnalysis& state,
                               int snr_q10, const PitchGainsQ12& pitch_gains) {
  // GetVars runs once per frame, since it moves old_energy on. The second value turns dB into an
  // amplitude: 172 / 1024 is close to log2(10) / 20, so 6 dB about doubles it.
  const NoiseLevel level = {VrtcIsacfix_GetVars(low, pitch_gains, state.old_energy),
                            (Exp2Q10((snr_q10 * 172) >> 10) * 285) >> 10};
  // The tilt is 0.35 * (1 + variance) / 2: 5734 in Q14 for a variance of 1, and 3584 for 0.25.
  const int tilt_q14 = (22938 * (8192 + level.variance_q14 / 2) + 32768) >> 16;
  // This is (1 + tilt)^2, the power gain of the tilting filter at its highest frequency. The high
  // band gets it as a plain factor instead of being tilted.
  const int high_weight_q12 = ((8192 + tilt_q14 / 2) * (8192 + tilt_q14 / 2)) >> 14;

  // Last time these were look-ahead, filtered with a pitch that has since been revised.
  std::copy_n(low.begin(), kLookahead, state.low.samples.end() - kLookahead);
  Filters filters;
  for (int k = 0; k < kSubframes; ++k) {
    // The low window runs 24 samples ahead of the frame, so its last subframe ends with the
    // look-ahead.
    const Correlations low_r =
        Tilted(Advance(state.low, &low[kLookahead + k * kSubframeLength], kLowOrder + 1), tilt_q14);
    filters.gains[2 * k + kLow] =
        LowFilter(Smoothed(low_r, state.low), level, &filters.reflections[ShapeStart(k, kLow)]);
    Correlations high_r = Advance(state.high, high + k * kSubframeLength, kHighOrder);
    for (int64_t& value : high_r) value = value * high_weight_q12 >> 12;
    filters.gains[2 * k + kHigh] =
        HighFilter(Smoothed(high_r, state.high), level, &filters.reflections[ShapeStart(k, kHigh)]);
  }
  return filters;
}

}  // namespace isacfix
