#pragma once

#include <cstdint>
#include <span>

// Logarithms, energies, correlations and recursions that the encoder and the decoder share.
namespace oqta {

// 128 * log2 of a positive value.
int32_t OQTA_lin2log(int32_t value);
// 2^(log / 128); 0 for a negative logarithm, saturated from 3967 on.
int32_t OQTA_log2lin(int32_t log_Q7);
// 1 / (1 + exp(-x)).
int32_t OQTA_sigm_Q15(int32_t x_Q5);

// The exact root, rounded down.
int32_t IntegerSquareRoot(int64_t value);

int32_t OQTA_int16_array_maxabs(std::span<const int16_t> values);
int64_t OQTA_inner_prod16_aligned_64(const int16_t* a, const int16_t* b, int length);

// The sum of squares shifted right by `shift`, so that it stays below 2^30.
struct ShiftedEnergy {
  int32_t energy = 0;
  int shift = 0;
};
ShiftedEnergy OQTA_sum_sqr_shift(std::span<const int16_t> samples);

// Correlations at lags 0, 1, ... scaled by one power of two that leaves the first two bits of headroom.
// Returns how far they were shifted right; negative where a quiet input was raised.
int OQTA_autocorr(std::span<int32_t> correlations, std::span<const int16_t> input);

// Reflection coefficients of a correlation sequence; returns the energy of the residual.
int32_t OQTA_schur(std::span<int16_t> reflection_Q15, std::span<const int32_t> correlations);
int32_t OQTA_schur64(std::span<int32_t> reflection_Q16, std::span<const int32_t> correlations);

// Convert reflection to prediction coefficients.
void OQTA_k2a(std::span<int32_t> prediction_Q24, std::span<const int16_t> reflection_Q15);
void OQTA_k2a_Q16(std::span<int32_t> prediction_Q24, std::span<const int32_t> reflection_Q16);

enum class WindowSide { kRising = 1, kFalling = 2 };
// Applies half a sine window to `input`, whose length is a multiple of 4 from 16 to 120.
void OQTA_apply_sine_window_new(std::span<int16_t> output, std::span<const int16_t> input, WindowSide side);

// Brings the first indices.size() values that `Before` puts first to the front, in order, with the index each
// had.
template <auto Before, class T>
void PartialInsertionSort(std::span<T> values, std::span<int> indices) {
  const int count = static_cast<int>(indices.size());
  for (int i = 0; i < static_cast<int>(values.size()); ++i) {
    const T value = values[i];
    if (i >= count && !Before(value, values[count - 1])) continue;
    int place = std::min(i, count - 1);
    for (; place > 0 && Before(value, values[place - 1]); --place) {
      values[place] = values[place - 1];
      indices[place] = indices[place - 1];
    }
    values[place] = value;
    indices[place] = i;
  }
}

inline void OQTA_insertion_sort_increasing(std::span<int32_t> values, std::span<int> indices) {
  PartialInsertionSort<[](int32_t a, int32_t b) { return a < b; }>(values, indices);
}
inline void OQTA_insertion_sort_decreasing_int16(std::span<int16_t> values, std::span<int> indices) {
  PartialInsertionSort<[](int16_t a, int16_t b) { return a > b; }>(values, indices);
}

}  // namespace oqta
