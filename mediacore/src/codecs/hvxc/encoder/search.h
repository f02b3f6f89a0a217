// The plain searches of a codebook. The earlier entry wins a tie.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <span>

#include "codecs/hvxc/vectors.h"

namespace hvxc {

// A codebook by columns, so that eight rows are compared at once. With `kSigned`, its rows are followed by
// their negatives.
template <size_t kGivenRows, size_t kLength, bool kSigned = false>
class Columns {
 public:
  static constexpr size_t kRows = kSigned ? 2 * kGivenRows : kGivenRows;
  using Errors = std::array<float, kRows>;

  explicit Columns(const float (&book)[kGivenRows][kLength]) {
    for (size_t row = 0; row < kRows; ++row) {
      for (size_t i = 0; i < kLength; ++i)
        values_[i][row] = book[row % kGivenRows][i] * (row < kGivenRows ? 1 : -1);
    }
  }

  // The weighted squared error of every row. Returns the least.
  float Compare(const float* target, const float* weights, Errors& errors) const {
    return WithWidestVectors([this, target, weights, &errors] {
      Vec8 least = Vec8{} + INFINITY;
      for (size_t row = 0; row < kRows; row += kLanes) {
        Vec8 error{};
        for (size_t i = 0; i < kLength; ++i) {
          const Vec8 difference = target[i] - Load<Vec8>(&values_[i][row]);
          error += weights[i] * difference * difference;
        }
        Store(&errors[row], error);
        least = error < least ? error : least;
      }
      return __builtin_reduce_min(least);
    });
  }

  static int RowOf(const Errors& errors, float least) {
    return static_cast<int>(std::find(errors.begin(), errors.end() - 1, least) - errors.begin());
  }

  int Nearest(const float* target, const float* weights) const {
    Errors errors;
    return RowOf(errors, Compare(target, weights, errors));
  }

 private:
  alignas(Vec8) float values_[kLength][kRows];
};

// The places of the values in the order of their sizes, the smallest first. Counting needs no branch that a
// processor could guess wrong, which makes it faster than sorting for so few.
template <size_t kCount>
std::array<int, kCount> RisingOrder(const std::array<float, kCount>& values) {
  return WithWidestVectors([&values] {
    std::array<int, kCount> ranks{}, order{};
    for (int other = 0; other < int{kCount}; ++other) {
      for (int i = 0; i < int{kCount}; ++i) {
        ranks[i] += other < i ? values[other] <= values[i] : values[other] < values[i];
      }
    }
    for (int i = 0; i < int{kCount}; ++i) order[ranks[i]] = i;
    return order;
  });
}

inline int NearestGain(float target, std::span<const float> gains) {
  const auto distance = [&](float gain) { return std::abs(gain - target); };
  return static_cast<int>(std::ranges::min_element(gains, {}, distance) - gains.begin());
}

}  // namespace hvxc
