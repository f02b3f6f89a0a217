/*
 * Finds the largest value, the smallest value or the largest magnitude in vectors of 16 or 32
 * bits, or the index where one of them first stands. The public functions pass pointer and length
 * through View, which makes an empty span of a null pointer or a length below 1. The templates
 * then decide what an empty span gives: -1 for a magnitude or an index, a limit of the type for a
 * value.
 */
#include <algorithm>
#include <cstdlib>
#include <limits>
#include <span>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace {

template <typename T>
std::span<const T> View(const T* vector, int length) {
  if (vector == nullptr || length <= 0) return {};
  return {vector, static_cast<size_t>(length)};
}

// The start value is the type's lowest, so an empty vector of 16 bits gives -32768.
template <typename T>
T Max(std::span<const T> values) {
  T max = std::numeric_limits<T>::min();
  for (T value : values) max = std::max(max, value);
  return max;
}

// An empty vector gives the type's highest value, 32767 for 16 bits.
template <typename T>
T Min(std::span<const T> values) {
  T min = std::numeric_limits<T>::max();
  for (T value : values) min = std::min(min, value);
  return min;
}

// The largest magnitude belongs to one of the two extremes: {-5, 3} has -5 and 3, so 5 wins. Empty
// input must be caught first, since Min and Max would then return the wrong ends of the range. The
// -1 tells it from a vector of zeros.
template <typename T>
T MaxAbs(std::span<const T> values) {
  return values.empty() ? T{-1} : spl::LargestMagnitude(Min(values), Max(values));
}

// Calls `find` on a span with at least one element, so the iterator it returns points at a real
// one.
template <typename T, typename Find>
int Index(std::span<const T> values, Find find) {
  return values.empty() ? -1 : static_cast<int>(find(values) - values.begin());
}

}  // namespace

int16_t VrtcSpl_MaxAbsValueW16C(const int16_t* vector, int length) { return MaxAbs(View(vector, length)); }
int32_t VrtcSpl_MaxAbsValueW32C(const int32_t* vector, int length) { return MaxAbs(View(vector, length)); }
int16_t VrtcSpl_MaxValueW16C(const int16_t* vector, int length) { return Max(View(vector, length)); }
int32_t VrtcSpl_MaxValueW32C(const int32_t* vector, int length) { return Max(View(vector, length)); }
int16_t VrtcSpl_MinValueW16C(const int16_t* vector, int length) { return Min(View(vector, length)); }
int32_t VrtcSpl_MinValueW32C(const int32_t* vector, int length) { return Min(View(vector, length)); }

int VrtcSpl_MaxAbsIndexW16(const int16_t* vector, int length) {
  // Taken as int, the magnitude of -32768 is 32768 and ranks above that of 32767. Equal magnitudes
  // give the first index: {3, -7, 7} gives 1.
  const auto magnitude = [](int value) { return std::abs(value); };
  return Index(View(vector, length),
               [&](auto values) { return std::ranges::max_element(values, {}, magnitude); });
}
int VrtcSpl_MaxIndexW16(const int16_t* vector, int length) {
  return Index(View(vector, length), [](auto values) { return std::ranges::max_element(values); });
}
int VrtcSpl_MaxIndexW32(const int32_t* vector, int length) {
  return Index(View(vector, length), [](auto values) { return std::ranges::max_element(values); });
}
int VrtcSpl_MinIndexW16(const int16_t* vector, int length) {
  return Index(View(vector, length), [](auto values) { return std::ranges::min_element(values); });
}
int VrtcSpl_MinIndexW32(const int32_t* vector, int length) {
  return Index(View(vector, length), [](auto values) { return std::ranges::min_element(values); });
}
