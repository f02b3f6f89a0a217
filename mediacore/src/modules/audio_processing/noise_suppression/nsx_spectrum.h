// The numbers of the fixed-point noise suppressor.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>

#include "common_audio/vec8.h"
#include "modules/audio_processing/noise_suppression/feature_histogram.h"

namespace VoctaRTC::nsx {

using namespace ns;

constexpr int kOneQ14 = 1 << 14;
constexpr int kOneQ11 = 1 << 11;
constexpr uint32_t kMaxSnr = (1 << 20) - 1;  // Q11

// A block's magnitudes. The block was shifted up as far as it would go, and the transform divides by its
// length.
struct Magnitudes {
  int q() const { return norm_shift - stages; }
  int bins() const { return (1 << (stages - 1)) + 1; }
  // The mean square of a bin, at one scale for all blocks.
  uint32_t mean_energy() const {
    return static_cast<uint32_t>(uint64_t{energy} >> (2 * norm_shift + stages - 1));
  }

  int stages = 8;
  int norm_shift = 0;
  PerBin<uint16_t> values = {};
  PerBin<int16_t> log2 = {};  // Q8; 0 for 0
  uint32_t sum = 0;
  uint32_t energy = 0;
};

struct NoiseSpectrum {
  PerBin<uint32_t> values = {};
  int q = 0;
};

struct Policy {
  int overdrive;   // Q8
  int gain_floor;  // Q14
  // A further gain for pauses (Q13), by the part of its energy that a block has kept (Q8). Null means none.
  const std::array<int16_t, 257>* pause_gains;
};

// Shifts left for a positive shift, else right.
VRTC_INLINE int64_t Shifted(int64_t value, int shift) {
  return (value * (int64_t{1} << std::max(shift, 0))) >> std::max(-shift, 0);
}

// Returns the quotient, rounded down and at most kMaxSnr, which is also the result of a division by 0. Both
// are below 2^53 or far beyond the limit, so doubles give it exactly, and give several at once.
VRTC_INLINE uint32_t LimitedQuotient(double numerator, double denominator) {
  return static_cast<int32_t>(std::min<double>(kMaxSnr, numerator / denominator));
}

inline const auto VrtcNsx_kLogTableFrac = [] {
  std::array<uint8_t, 256> table;
  for (int i = 0; i < 256; ++i) table[i] = static_cast<uint8_t>(std::lround(256 * std::log2(1 + i / 256.0)));
  return table;
}();

// The logarithm of 0 counts as 0.
inline int Log2Q8(uint32_t value) {
  const int zeros = std::countl_zero(value | 1);
  return ((31 - zeros) << 8) + VrtcNsx_kLogTableFrac[(value << zeros >> 23) & 0xFF];
}

// Returns 2 to the power of a value in Q11, by two straight lines between the whole powers; 0 unless the
// value is positive.
inline uint32_t Pow2OfQ11(int exponent) {
  if (exponent <= 0) return 0;
  const int fraction = exponent & (kOneQ11 - 1);
  const int mantissa =
      fraction < 1024 ? (fraction * 804) >> 10 : kOneQ11 - (((kOneQ11 - fraction) * 1244) >> 10);
  return static_cast<uint32_t>(Shifted(kOneQ11 + mantissa, std::min(exponent >> 11, 30) - 11));
}

}  // namespace VoctaRTC::nsx
