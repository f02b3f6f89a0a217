// The products and logarithms whose rounding the fixed-point codec relies on.
#pragma once

#include "common_audio/signal_processing/fixed_point.h"

namespace isacfix {

// (a x b) >> shift for a shift of 14 to 16, from two products of 16 bits each.
constexpr int32_t Mul16x32(int16_t a, int32_t b, int shift = 16) {
  const int32_t low = (a * ((b & 0xFFFF) >> 1) + (1 << (shift - 2))) >> (shift - 1);
  return spl::WrapAdd(spl::WrapShl(a * (b >> 16), 16 - shift), low);
}

// (a x b) >> 32, with `a` in two signed halves.
constexpr int32_t Mul32x32(int16_t a_high, int16_t a_low, int32_t b) {
  return Mul16x32(a_high, b) + (Mul16x32(a_low, b) >> 16);
}

constexpr int32_t AddSat32(int32_t a, int32_t b) { return spl::Sat32(int64_t{a} + b); }

// The logarithm is exact for powers of two, and follows a straight line between them. 0 counts as 1.
constexpr int32_t Log2Q8(uint32_t x) {
  const int zeros = std::countl_zero(std::max(x, 1u));
  return (31 - zeros) * 256 + static_cast<int32_t>((x << zeros) >> 23 & 0xFF);
}

// 2^x with straight lines between the powers of two. Both are in Q10, and x is below 20.
constexpr int32_t Exp2Q10(int32_t x) {
  return spl::ShiftRight(0x400 | (x & 0x3FF), std::min(-(x >> 10), 31));
}

// Draws the next random number of 15 bits, for noise and filler.
constexpr int16_t NextSeed(int16_t seed) { return static_cast<int16_t>((seed * 18816) >> 7 & 0x7FFF); }
inline constexpr int16_t kFirstSeed = 4447;

}  // namespace isacfix
