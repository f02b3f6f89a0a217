#pragma once

#include <array>
#include <cstddef>
#include <cstring>

#include "common_audio/vec8.h"

namespace speech_analysis {

// Takes eight products at once, and adds them in the same order on every processor: iSAC's tables are trained
// through this.
VRTC_INLINE double Dot(const double* a, const double* b, int length) {
  double __attribute__((vector_size(64))) sums = {}, x, y;
  int i = 0;
  for (; i + 8 <= length; i += 8) {
    memcpy(&x, a + i, sizeof(x));
    memcpy(&y, b + i, sizeof(y));
    sums += x * y;
  }
  double rest = 0;
  for (; i < length; ++i) rest += a[i] * b[i];
  return ((sums[0] + sums[4]) + (sums[2] + sums[6])) + ((sums[1] + sums[5]) + (sums[3] + sums[7])) + rest;
}

// One sample through a row of first-order all-passes.
template <typename T, size_t kSections>
VRTC_INLINE T AllPass(T x, const T* factors, std::array<T, kSections>& state) {
  for (size_t i = 0; i < kSections; ++i) {
    const T y = factors[i] * x + state[i];
    state[i] = x - factors[i] * y;
    x = y;
  }
  return x;
}

}  // namespace speech_analysis
