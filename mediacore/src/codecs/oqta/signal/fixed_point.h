#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <limits>

// Fixed-point arithmetic of the Oqta core. Qn is a value with n fractional bits; shifts of signed values are
// arithmetic. What is coded depends on every bit of these results, on both sides of a call.
namespace oqta {

inline constexpr int32_t kInt32Max = std::numeric_limits<int32_t>::max();
inline constexpr int32_t kInt32Min = std::numeric_limits<int32_t>::min();

// (a * b) >> 16, of b the low 16 bits alone, as a signed value.
constexpr int32_t mulwb(int32_t a, int32_t b) {
  return static_cast<int32_t>((int64_t{a} * static_cast<int16_t>(b)) >> 16);
}

// (a * b) >> 16, kept to 32 bits.
constexpr int32_t mulww(int32_t a, int32_t b) { return static_cast<int32_t>((int64_t{a} * b) >> 16); }

// a / 2^shift, rounded; shift is at least 1.
constexpr int32_t rshift_round(int32_t a, int shift) {
  return static_cast<int32_t>(((int64_t{a} >> (shift - 1)) + 1) >> 1);
}
constexpr int64_t rshift_round64(int64_t a, int shift) { return ((a >> (shift - 1)) + 1) >> 1; }

constexpr int16_t saturate16(int64_t a) {
  return static_cast<int16_t>(std::clamp<int64_t>(a, -32768, 32767));
}
constexpr int32_t saturate32(int64_t a) {
  return static_cast<int32_t>(std::clamp<int64_t>(a, kInt32Min, kInt32Max));
}

// Sums and products that are meant to wrap around at 32 bits.
constexpr int32_t wrap_add(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}
constexpr int32_t wrap_sub(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b));
}
constexpr int32_t wrap_mul(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) * static_cast<uint32_t>(b));
}
constexpr int32_t wrap_lshift(int32_t a, int shift) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) << shift);
}

constexpr int leading_zeros(int32_t a) { return std::countl_zero(static_cast<uint32_t>(a)); }

// The seven bits that follow the leading one: the fraction of a / 2^floor(log2(a)) in Q7.
constexpr int32_t mantissa_Q7(int32_t a) {
  return static_cast<int32_t>(std::rotl(static_cast<uint32_t>(a), leading_zeros(a) + 8) & 0x7F);
}

// a / b in Qq, saturated. b isn't 0; q is at most 31.
constexpr int32_t SKP_DIV32_varQ(int32_t a, int32_t b, int q) { return saturate32((int64_t{a} << q) / b); }

// 1 / b in Qq, saturated. b isn't 0; q is at most 62.
constexpr int32_t SKP_INVERSE32_varQ(int32_t b, int q) { return saturate32((int64_t{1} << q) / b); }

// Square root to within about 1 %; 0 for what isn't positive.
constexpr int32_t OQTA_SQRT_APPROX(int32_t a) {
  if (a <= 0) return 0;
  const int zeros = leading_zeros(a);
  const int32_t power = ((zeros & 1) ? 32768 : 46341) >> (zeros >> 1);
  return power + mulwb(power, 213 * mantissa_Q7(a));
}

// One step of the generator behind the excitation's signs and the concealment's noise.
constexpr int32_t next_random(int32_t seed) { return wrap_add(wrap_mul(seed, 196314165), 907633515); }

}  // namespace oqta
