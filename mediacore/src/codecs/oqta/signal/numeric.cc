#include "codecs/oqta/signal/numeric.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <cstdlib>

#include "codecs/oqta/limits.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

// One recursion for both formats of reflection coefficients.
template <int q, class T>
int32_t Schur(std::span<T> reflection, std::span<const int32_t> correlations) {
  const int order = static_cast<int>(reflection.size());
  std::fill(reflection.begin(), reflection.end(), T{0});
  if (correlations[0] <= 0) return 0;
  std::array<int64_t, kMaxLpcOrder + 1> forward;
  std::array<int64_t, kMaxLpcOrder + 1> backward;
  for (int i = 0; i <= order; ++i) forward[i] = backward[i] = correlations[i];

  for (int k = 0; k < order; ++k) {
    const int64_t coefficient = -(forward[k + 1] * (int64_t{1} << q)) / backward[0];
    // Rounding has made the sequence impossible: what's left of it can't be trusted.
    if (std::abs(coefficient) >= (1 << q)) break;
    reflection[k] = static_cast<T>(coefficient);
    for (int n = 0; n < order - k; ++n) {
      const int64_t ahead = forward[n + k + 1];
      const int64_t behind = backward[n];
      forward[n + k + 1] = ahead + ((behind * coefficient) >> q);
      backward[n] = behind + ((ahead * coefficient) >> q);
    }
    if (backward[0] <= 0) break;
  }
  return static_cast<int32_t>(std::clamp<int64_t>(backward[0], 1, kInt32Max));
}

}  // namespace

int32_t OQTA_lin2log(int32_t value) {
  const int32_t fraction = mantissa_Q7(value);
  return (31 - leading_zeros(value)) * 128 + fraction + mulwb(fraction * (128 - fraction), 179);
}

int32_t OQTA_log2lin(int32_t log_Q7) {
  if (log_Q7 < 0) return 0;
  if (log_Q7 >= 3967) return kInt32Max;
  const int64_t power = int64_t{1} << (log_Q7 >> 7);
  const int32_t fraction = log_Q7 & 0x7F;
  const int32_t curved = fraction + ((-174 * fraction * (128 - fraction)) >> 16);
  return static_cast<int32_t>(power + ((power * curved) >> 7));
}

int32_t OQTA_sigm_Q15(int32_t x_Q5) {
  const int32_t distance = std::abs(x_Q5);
  if (distance >= 6 * 32) return x_Q5 > 0 ? 32767 : 0;
  const int32_t value = sigm_value_Q15[distance >> 5] + sigm_slope_Q10[distance >> 5] * (distance & 31);
  return x_Q5 >= 0 ? value : 32768 - value;
}

int32_t IntegerSquareRoot(int64_t value) {
  int64_t root = 0;
  for (int64_t bit = int64_t{1} << 30; bit > 0; bit >>= 1) {
    if ((root + bit) * (root + bit) <= value) root += bit;
  }
  return static_cast<int32_t>(root);
}

int32_t OQTA_int16_array_maxabs(std::span<const int16_t> values) {
  int32_t largest = 0;
  for (const int32_t value : values) largest = std::max(largest, std::abs(value));
  return std::min(largest, 32767);
}

int64_t OQTA_inner_prod16_aligned_64(const int16_t* a, const int16_t* b, int length) {
  int64_t sum = 0;
  for (int i = 0; i < length; ++i) sum += int32_t{a[i]} * b[i];
  return sum;
}

ShiftedEnergy OQTA_sum_sqr_shift(std::span<const int16_t> samples) {
  const int64_t energy =
      OQTA_inner_prod16_aligned_64(samples.data(), samples.data(), static_cast<int>(samples.size()));
  const int shift = std::max(0, static_cast<int>(std::bit_width(static_cast<uint64_t>(energy))) - 30);
  return {static_cast<int32_t>(energy >> shift), shift};
}

int OQTA_autocorr(std::span<int32_t> correlations, std::span<const int16_t> input) {
  const int length = static_cast<int>(input.size());
  const int lags = std::min(static_cast<int>(correlations.size()), length);
  const int64_t energy = OQTA_inner_prod16_aligned_64(input.data(), input.data(), length);
  const int shift = static_cast<int>(std::bit_width(static_cast<uint64_t>(energy) | 1)) - 30;
  const auto scale = [shift](int64_t sum) {
    return static_cast<int32_t>(shift >= 0 ? sum >> shift : sum * (int64_t{1} << -shift));
  };
  correlations[0] = scale(energy);
  for (int lag = 1; lag < lags; ++lag) {
    correlations[lag] = scale(OQTA_inner_prod16_aligned_64(input.data(), input.data() + lag, length - lag));
  }
  std::fill(correlations.begin() + lags, correlations.end(), 0);
  return shift;
}

int32_t OQTA_schur(std::span<int16_t> reflection_Q15, std::span<const int32_t> correlations) {
  return Schur<15>(reflection_Q15, correlations);
}

int32_t OQTA_schur64(std::span<int32_t> reflection_Q16, std::span<const int32_t> correlations) {
  return Schur<16>(reflection_Q16, correlations);
}

void OQTA_k2a(std::span<int32_t> prediction_Q24, std::span<const int16_t> reflection_Q15) {
  std::array<int32_t, kMaxLpcOrder> widened;
  for (size_t k = 0; k < reflection_Q15.size(); ++k) widened[k] = 2 * reflection_Q15[k];
  OQTA_k2a_Q16(prediction_Q24, std::span<const int32_t>(widened).first(reflection_Q15.size()));
}

void OQTA_k2a_Q16(std::span<int32_t> prediction_Q24, std::span<const int32_t> reflection_Q16) {
  for (int k = 0; k < static_cast<int>(reflection_Q16.size()); ++k) {
    const int32_t coefficient = reflection_Q16[k];
    for (int n = 0; n < (k + 1) / 2; ++n) {
      const int32_t left = prediction_Q24[n];
      const int32_t right = prediction_Q24[k - 1 - n];
      prediction_Q24[n] = wrap_add(left, mulww(right, coefficient));
      prediction_Q24[k - 1 - n] = wrap_add(right, mulww(left, coefficient));
    }
    prediction_Q24[k] = -coefficient * 256;
  }
}

void OQTA_apply_sine_window_new(std::span<int16_t> output, std::span<const int16_t> input, WindowSide side) {
  const int length = static_cast<int>(input.size());
  assert(length % 4 == 0 && length >= 16 && length <= 120);
  // sin(n w) from its two predecessors, 2 cos(w) being about 2 - w^2; w is half the table's frequency.
  const int64_t step_Q30 = int64_t{freq_table_Q16[length / 4 - 4]} << 13;
  const int64_t bend_Q30 = (step_Q30 * step_Q30) >> 30;
  int64_t previous_Q30 = 0;
  int64_t sine_Q30 = step_Q30;
  for (int n = 0; n < length; ++n) {
    const int i = side == WindowSide::kRising ? n : length - 1 - n;
    output[i] = saturate16((input[i] * (sine_Q30 >> 14)) >> 16);
    const int64_t next_Q30 = 2 * sine_Q30 - previous_Q30 - ((sine_Q30 * bend_Q30) >> 30);
    previous_Q30 = sine_Q30;
    sine_Q30 = next_Q30;
  }
}

}  // namespace oqta
