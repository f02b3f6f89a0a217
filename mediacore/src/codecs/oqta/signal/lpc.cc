/*
 * Converts a linear predictor to its line spectral frequencies and back, and keeps both forms
 * usable. Frequencies are Q15, with 32768 for half the sampling rate; a filter is its predictor
 * coefficients, newest sample first, without the leading 1. SplitFilter and FindZeros lead from
 * filter to frequencies, MultiplyRoots leads back. Where a search fails, a coefficient is too
 * large or a filter is unstable, bandwidth expansion pulls the filter in and the step is tried
 * again, a bounded number of times.
 */
#include "codecs/oqta/signal/lpc.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "codecs/oqta/limits.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

constexpr int kMaxHalfOrder = kMaxLpcOrder / 2;
constexpr int kStabilisingRounds = 20;

// Coefficients 0 to `half` of the palindrome prod(1 - 2 cos(w[2i]) z^-1 + z^-2).
void MultiplyRoots(std::span<int64_t> p_Q20, const int32_t* doubled_cosines_Q20, int half) {
  p_Q20[0] = 1 << 20;
  p_Q20[1] = -int64_t{doubled_cosines_Q20[0]};
  for (int k = 1; k < half; ++k) {
    const int64_t c = doubled_cosines_Q20[2 * k];
    // By symmetry the old coefficient k + 1 equals k - 1, hence the 2: two factors give 2 + c0 c1
    // here.
    p_Q20[k + 1] = 2 * p_Q20[k - 1] - ((c * p_Q20[k]) >> 20);
    // Runs downwards because each step needs its two lower neighbours from before this factor.
    for (int n = k; n > 1; --n) p_Q20[n] += p_Q20[n - 2] - ((c * p_Q20[n - 1]) >> 20);
    p_Q20[1] -= c;
  }
}

int32_t DoubledCosine_Q20(int32_t nlsf_Q15) {
  // The table holds 2 cos(w) at every 256th frequency, and values between are interpolated: 1000
  // lies 232 / 256 of the way from entry 3 to entry 4. The upper clamp keeps row[1] at entry 128
  // or below.
  const int32_t frequency = std::clamp(nlsf_Q15, 0, 32767);
  const int32_t* row = &OQTA_LSFCosTab_FIX_Q12[frequency >> 8];
  return row[0] * 256 + (row[1] - row[0]) * (frequency & 255);
}

// A sum of cosines, c[0] + c[1] x + c[2] (x^2 - 2) + ..., at x = 2 cos(w).
int64_t EvaluateCosines(const int64_t* c_Q16, int half, int64_t x_Q12) {
  int64_t after = 0;
  int64_t next = 0;
  for (int k = half; k > 0; --k) {
    const int64_t value = c_Q16[k] + ((next * x_Q12) >> 12) - after;
    after = next;
    next = value;
  }
  return c_Q16[0] + ((next * x_Q12) >> 12) - 2 * after;
}

// The two symmetric halves of the filter, as sums of cosines. Their zeros take turns on the frequency axis.
struct CosinePolynomials {
  std::array<int64_t, kMaxHalfOrder + 1> sum_Q16;
  std::array<int64_t, kMaxHalfOrder + 1> difference_Q16;
};

CosinePolynomials SplitFilter(std::span<const int32_t> a_Q16) {
  const int order = static_cast<int>(a_Q16.size());
  const int half = order / 2;
  std::array<int64_t, kMaxHalfOrder + 1> p;
  std::array<int64_t, kMaxHalfOrder + 1> q;
  p[0] = q[0] = 65536;
  // Dividing by 1 + z^-1 and 1 - z^-1 takes out the zeros that every filter has at the two ends.
  for (int k = 0; k < half; ++k) {
    p[k + 1] = -int64_t{a_Q16[k]} - a_Q16[order - 1 - k] - p[k];
    q[k + 1] = -int64_t{a_Q16[k]} + a_Q16[order - 1 - k] + q[k];
  }
  CosinePolynomials result;
  for (int k = 0; k <= half; ++k) {
    // Both halves are palindromes: the middle coefficient becomes the constant, and those further
    // out belong to higher cosines.
    result.sum_Q16[k] = p[half - k];
    result.difference_Q16[k] = q[half - k];
  }
  return result;
}

// Walks down the cosine table for `nlsf_Q15.size()` zeros. Returns false when it finds fewer.
bool FindZeros(std::span<int32_t> nlsf_Q15, const CosinePolynomials& polynomials) {
  const int half = static_cast<int>(nlsf_Q15.size()) / 2;
  size_t found = 0;
  int32_t low_Q15 = 0;
  int64_t low_value = EvaluateCosines(polynomials.sum_Q16.data(), half, OQTA_LSFCosTab_FIX_Q12[0]);
  // `i` stays put after a zero, because the next one, from the other polynomial, may lie in the
  // same table step.
  for (int i = 1; i <= 128;) {
    const auto& polynomial = found % 2 ? polynomials.difference_Q16 : polynomials.sum_Q16;
    const auto value_at = [&](int32_t frequency_Q15) {
      return EvaluateCosines(polynomial.data(), half, DoubledCosine_Q20(frequency_Q15) >> 8);
    };
    int32_t high_Q15 = i * 256;
    int64_t high_value = EvaluateCosines(polynomial.data(), half, OQTA_LSFCosTab_FIX_Q12[i]);
    if ((low_value < 0) == (high_value < 0)) {
      low_Q15 = high_Q15;
      low_value = high_value;
      ++i;
      continue;
    }
    // At most three halvings bring a table step of 256 down to 32, and a straight line does the
    // rest: with -300 below and 100 above, the zero is put 300 * 32 / 400 = 24 above the lower
    // end.
    while (high_Q15 - low_Q15 > 32) {
      const int32_t middle_Q15 = (low_Q15 + high_Q15) / 2;
      const int64_t middle_value = value_at(middle_Q15);
      const bool zero_is_above = (middle_value < 0) == (low_value < 0);
      (zero_is_above ? low_Q15 : high_Q15) = middle_Q15;
      (zero_is_above ? low_value : high_value) = middle_value;
    }
    const int64_t rise = high_value - low_value;
    low_Q15 += rise ? static_cast<int32_t>(-low_value * (high_Q15 - low_Q15) / rise) : 0;
    nlsf_Q15[found++] = std::min(low_Q15, 32767);
    if (found == nlsf_Q15.size()) return true;
    // The next zero belongs to the other half, whose sign here follows from how many of its zeros are passed.
    const auto& other = found % 2 ? polynomials.difference_Q16 : polynomials.sum_Q16;
    const int64_t value = EvaluateCosines(other.data(), half, DoubledCosine_Q20(low_Q15) >> 8);
    // Close to a zero, rounding could give the wrong sign and the scan would lose count. After 1
    // zero the difference has passed none and is held positive; after 2 the sum has passed one and
    // is held negative.
    low_value = (found / 2) % 2 ? std::min<int64_t>(value, -1) : std::max<int64_t>(value, 1);
  }
  return false;
}

}  // namespace

void OQTA_NLSF2A(std::span<int16_t> a_Q12, std::span<const int32_t> nlsf_Q15) {
  const int order = static_cast<int>(a_Q12.size());
  const int half = order / 2;
  std::array<int32_t, kMaxLpcOrder> cosines_Q20;
  std::transform(nlsf_Q15.begin(), nlsf_Q15.end(), cosines_Q20.begin(), DoubledCosine_Q20);

  std::array<int64_t, kMaxHalfOrder + 1> p;
  std::array<int64_t, kMaxHalfOrder + 1> q;
  MultiplyRoots(p, cosines_Q20.data(), half);
  MultiplyRoots(q, cosines_Q20.data() + 1, half);
  std::array<int32_t, kMaxLpcOrder> a;
  for (int k = 0; k < half; ++k) {
    // Puts back the factors 1 + z^-1 and 1 - z^-1 that SplitFilter divides out. The shift by 9 is
    // 8 for Q20 to Q12 and 1 for halving the sum of the two polynomials.
    const int64_t symmetric = p[k + 1] + p[k];
    const int64_t antisymmetric = q[k + 1] - q[k];
    a[k] = saturate32(rshift_round64(-symmetric - antisymmetric, 9));
    a[order - 1 - k] = saturate32(rshift_round64(antisymmetric - symmetric, 9));
  }

  const std::span<int32_t> coefficients(a.data(), order);
  const auto smaller = [](int32_t x, int32_t y) { return std::abs(int64_t{x}) < std::abs(int64_t{y}); };
  // The result must fit 16 bits. If ten rounds of expansion don't get there, saturate16 clips what
  // is left.
  for (int round = 0; round < 10; ++round) {
    const auto largest = std::max_element(coefficients.begin(), coefficients.end(), smaller);
    const int64_t size = std::abs(int64_t{*largest});
    if (size <= 32767) break;
    const auto index = static_cast<int>(largest - coefficients.begin());
    OQTA_bwexpander_32(coefficients, LimitingChirp_Q16(size, 32767, index, round));
  }
  std::transform(coefficients.begin(), coefficients.end(), a_Q12.begin(), saturate16);
}

// The test sees the rounded Q12 coefficients, as rounding alone can make a filter unstable.
// Expansions add up, with chirps of 65525, 65512 and so on from round 1; if none helps, the filter
// becomes all zeros, which is stable and predicts nothing.
void OQTA_NLSF2A_stable(std::span<int16_t> a_Q12, std::span<const int32_t> nlsf_Q15) {
  OQTA_NLSF2A(a_Q12, nlsf_Q15);
  for (int round = 0; round < kStabilisingRounds; ++round) {
    if (OQTA_LPC_inverse_pred_gain(a_Q12) > 0) return;
    OQTA_bwexpander(a_Q12, 65536 - (10 + round) * round);
  }
  std::fill(a_Q12.begin(), a_Q12.end(), int16_t{0});
}

// Each failed search overwrites `a_Q16` with an expanded filter, and the frequencies found belong
// to that one. If all rounds fail they are spread evenly: 2978, 5957 and so on for order 10.
void OQTA_A2NLSF(std::span<int32_t> nlsf_Q15, std::span<int32_t> a_Q16) {
  for (int round = 0; round < kStabilisingRounds; ++round) {
    if (FindZeros(nlsf_Q15, SplitFilter(a_Q16))) return;
    OQTA_bwexpander_32(a_Q16, 65536 - (10 + round) * (round + 1));
  }
  const int order = static_cast<int>(nlsf_Q15.size());
  for (int i = 0; i < order; ++i) nlsf_Q15[i] = (i + 1) * 32768 / (order + 1);
}

void OQTA_NLSF_stabilize(std::span<int32_t> nlsf_Q15, std::span<const int32_t> min_distance_Q15) {
  const int order = static_cast<int>(nlsf_Q15.size());
  // There is one gap more than frequencies: gap 0 reaches up from 0 and the last one to 32768, so
  // `min_distance_Q15` needs order + 1 entries.
  const auto excess = [&](int gap) {
    const int32_t below = gap > 0 ? nlsf_Q15[gap - 1] : 0;
    const int32_t above = gap < order ? nlsf_Q15[gap] : 32768;
    return above - below - min_distance_Q15[gap];
  };

  // Each round mends the gap that falls shortest, which may narrow its neighbours, so the search
  // starts over.
  for (int round = 0; round < kStabilisingRounds; ++round) {
    int closest = 0;
    for (int gap = 1; gap <= order; ++gap) {
      if (excess(gap) < excess(closest)) closest = gap;
    }
    if (excess(closest) >= 0) return;
    if (closest == 0) {
      nlsf_Q15[0] = min_distance_Q15[0];
    } else if (closest == order) {
      nlsf_Q15[order - 1] = 32768 - min_distance_Q15[order];
    } else {
      // The two part around their centre, unless the frequencies on a side need that room themselves.
      const int32_t distance = min_distance_Q15[closest];
      int32_t lowest = distance / 2;
      for (int gap = 0; gap < closest; ++gap) lowest += min_distance_Q15[gap];
      int32_t highest = 32768 - distance / 2;
      for (int gap = order; gap > closest; --gap) highest -= min_distance_Q15[gap];
      const int32_t centre =
          std::max(lowest, std::min(highest, (nlsf_Q15[closest - 1] + nlsf_Q15[closest] + 1) >> 1));
      // The upper one is set from the lower, so halving an odd distance doesn't shorten the gap.
      // 1000 and 1010 with a distance of 100 become 955 and 1055 if the limits allow.
      nlsf_Q15[closest - 1] = centre - distance / 2;
      nlsf_Q15[closest] = nlsf_Q15[closest - 1] + distance;
    }
  }

  // Fallback when the rounds run out: sort, then push up from 0 and down from 32768. Both
  // directions can hold only if the distances add up to at most 32768.
  std::sort(nlsf_Q15.begin(), nlsf_Q15.end());
  int32_t floor = 0;
  for (int i = 0; i < order; ++i) {
    floor += min_distance_Q15[i];
    floor = nlsf_Q15[i] = std::max(nlsf_Q15[i], floor);
  }
  int32_t ceiling = 32768;
  for (int i = order - 1; i >= 0; --i) {
    ceiling -= min_distance_Q15[i + 1];
    ceiling = nlsf_Q15[i] = std::min(nlsf_Q15[i], ceiling);
  }
}

void OQTA_NLSF_VQ_weights_laroia(std::span<int32_t> weights_Q6, std::span<const int32_t> nlsf_Q15) {
  // Close neighbours give a frequency more weight: gaps of 1024 on both sides make 2048 + 2048 =
  // 4096. Taking gaps below 3 as 3 avoids a division by zero.
  const auto inverse = [](int32_t gap) { return (1 << 21) / std::max(gap, 3); };
  const size_t order = nlsf_Q15.size();
  int32_t below = inverse(nlsf_Q15[0]);
  for (size_t i = 0; i < order; ++i) {
    const int32_t above = inverse((i + 1 < order ? nlsf_Q15[i + 1] : 32768) - nlsf_Q15[i]);
    weights_Q6[i] = std::min(below + above, 32767);
    below = above;
  }
}

void OQTA_interpolate(std::span<int32_t> out, std::span<const int32_t> from, std::span<const int32_t> to,
                      int factor_Q2) {
  // A factor of 1 goes a quarter of the way, 1000 and 1100 giving 1025; 4 arrives at `to`.
  for (size_t i = 0; i < out.size(); ++i) out[i] = from[i] + (((to[i] - from[i]) * factor_Q2) >> 2);
}

// Coefficient i is scaled by chirp^(i + 1), which draws the poles towards zero for a chirp below
// 65536. With 32768, {4096, 4096} becomes {2048, 1024}.
void OQTA_bwexpander(std::span<int16_t> a, int32_t chirp_Q16) {
  int64_t factor_Q16 = chirp_Q16;
  for (int16_t& coefficient : a) {
    coefficient = saturate16(rshift_round64(factor_Q16 * coefficient, 16));
    factor_Q16 = rshift_round64(factor_Q16 * chirp_Q16, 16);
  }
}

void OQTA_bwexpander_32(std::span<int32_t> a, int32_t chirp_Q16) {
  int64_t factor_Q16 = chirp_Q16;
  for (int32_t& coefficient : a) {
    coefficient = saturate32(rshift_round64(factor_Q16 * coefficient, 16));
    factor_Q16 = rshift_round64(factor_Q16 * chirp_Q16, 16);
  }
}

// Aims at about 0.8 of the excess, and 0.1 more with each round. Coefficients further along are
// scaled by higher powers of the chirp, so they need a milder one: 65534 against 32767 in round 0
// gives 38674 at index 0 and 51778 at index 1.
int32_t LimitingChirp_Q16(int64_t largest, int64_t limit, int index, int round) {
  const int64_t excess = (largest - limit) * (819 + 102 * round) >> 10;
  return static_cast<int32_t>(64881 - (excess << 16) / (largest * (index + 1)));
}

int32_t OQTA_LPC_inverse_pred_gain(std::span<const int16_t> a_Q12) {
  std::array<int32_t, kMaxLpcOrder> a_Q24;
  std::transform(a_Q12.begin(), a_Q12.end(), a_Q24.begin(), [](int32_t a) { return a * 4096; });
  return OQTA_LPC_inverse_pred_gain_Q24(std::span<const int32_t>(a_Q24).first(a_Q12.size()));
}

// Undoes the step-up recursion: the last coefficient is the reflection coefficient of its order.
int32_t OQTA_LPC_inverse_pred_gain_Q24(std::span<const int32_t> a_Q24) {
  constexpr int64_t kOne = 1 << 24;
  constexpr int64_t kMaxReflection = kOne - kOne / 8192;
  constexpr int64_t kMinGain_Q30 = 1 << 16;              // below that, rounding decides about stability
  constexpr int64_t kMaxCoefficient = int64_t{1} << 33;  // keeps the products below in 64 bits

  std::array<int64_t, kMaxLpcOrder> a;
  std::copy(a_Q24.begin(), a_Q24.end(), a.begin());
  // Starts at 1 and shrinks by 1 - r^2 with each order: a reflection of 0.5 leaves 0.75. A result
  // of 0 means that the filter is unstable or too close to it.
  int64_t gain_Q30 = 1 << 30;
  for (int k = static_cast<int>(a_Q24.size()) - 1; k >= 0; --k) {
    const int64_t reflection = a[k];
    if (std::abs(reflection) > kMaxReflection) return 0;
    const int64_t left_Q24 = kOne - ((reflection * reflection) >> 24);
    gain_Q30 = (gain_Q30 * left_Q24) >> 24;
    if (gain_Q30 < kMinGain_Q30) return 0;
    const int64_t inverse_Q16 = (int64_t{1} << 40) / left_Q24;
    // `low` and `high` each need the other's old value, so both are computed before either is
    // stored. For odd k the last pass meets itself in the middle and stores the same value twice.
    for (int n = 0; n < (k + 1) / 2; ++n) {
      const int64_t low = a[n] + ((a[k - 1 - n] * reflection) >> 24);
      const int64_t high = a[k - 1 - n] + ((a[n] * reflection) >> 24);
      if (std::abs(low) > kMaxCoefficient || std::abs(high) > kMaxCoefficient) return 0;
      a[n] = (low * inverse_Q16) >> 16;
      a[k - 1 - n] = (high * inverse_Q16) >> 16;
    }
  }
  return static_cast<int32_t>(gain_Q30);
}

void OQTA_MA_Prediction(std::span<int16_t> output, std::span<const int16_t> input,
                        std::span<const int16_t> a_Q12) {
  const size_t order = a_Q12.size();
  // There are as many taps whatever the order, oldest sample first: the compiler makes vectors of that.
  std::array<int16_t, kMaxLpcOrder> taps{};
  // Reversed, so that a[0] meets the sample just before n; the unused older taps stay 0.
  std::copy(a_Q12.begin(), a_Q12.end(), taps.rbegin());
  std::array<int16_t, kMaxLpcOrder + kMaxSignalLength> signal;
  std::fill_n(signal.begin(), kMaxLpcOrder, int16_t{0});
  std::copy(input.begin(), input.end(), signal.begin() + kMaxLpcOrder);

  std::fill_n(output.begin(), std::min(order, input.size()), int16_t{0});
  for (size_t n = order; n < input.size(); ++n) {
    // Unsigned, so the sum may wrap; the subtraction wraps back if the difference fits 32 bits.
    // The output is the prediction's error, with 2048 added to round it from Q12.
    uint32_t predicted_Q12 = 0;
    for (int k = 0; k < kMaxLpcOrder; ++k) predicted_Q12 += static_cast<uint32_t>(taps[k] * signal[n + k]);
    output[n] = saturate16(wrap_sub(input[n] * 4096 + 2048, static_cast<int32_t>(predicted_Q12)) >> 12);
  }
}

}  // namespace oqta
