#pragma once

#include <array>
#include <cstdint>

namespace isac {

inline double FromQ(int32_t value, int bits) { return value * (1.0 / (1 << bits)); }

// A square matrix of the tables, stored by rows in Q15.
struct Matrix {
  double at(int row, int column) const {
    return FromQ(values[transposed ? column * size + row : row * size + column], 15);
  }
  Matrix Transposed() const { return {values, size, !transposed}; }

  const int16_t* values;
  int size;
  bool transposed = false;
};

// A block has one row of `width` values for each subframe.

// block x matrix: mixes the values within each row.
template <size_t kSize>
std::array<double, kSize> MixWithin(const std::array<double, kSize>& block, Matrix matrix) {
  std::array<double, kSize> result = {};
  for (int n = 0; n < matrix.size; ++n) {
    for (int k = 0; k < matrix.size; ++k) {
      const double weight = matrix.at(n, k);
      for (size_t row = 0; row < kSize; row += matrix.size) result[row + k] += block[row + n] * weight;
    }
  }
  return result;
}

// matrix x block: mixes the rows with each other.
template <size_t kSize>
std::array<double, kSize> MixAcross(Matrix matrix, const std::array<double, kSize>& block, int width) {
  std::array<double, kSize> result = {};
  for (int j = 0; j < matrix.size; ++j) {
    for (int n = 0; n < matrix.size; ++n) {
      const double weight = matrix.at(j, n);
      for (int k = 0; k < width; ++k) result[j * width + k] += weight * block[n * width + k];
    }
  }
  return result;
}

}  // namespace isac
