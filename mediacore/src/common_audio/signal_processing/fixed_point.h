// The arithmetic that all fixed-point code shares. Results are fixed to the bit, and sums may wrap: what
// may pass 32 bits goes through one of the Wrap functions, so that it's defined and says so.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <limits>

namespace spl {

constexpr int16_t kMax16 = std::numeric_limits<int16_t>::max();
constexpr int16_t kMin16 = std::numeric_limits<int16_t>::min();
constexpr int32_t kMax32 = std::numeric_limits<int32_t>::max();
constexpr int32_t kMin32 = std::numeric_limits<int32_t>::min();

constexpr int32_t WrapAdd(int32_t a, int32_t b) { return static_cast<int32_t>(uint32_t(a) + uint32_t(b)); }
constexpr int32_t WrapSub(int32_t a, int32_t b) { return static_cast<int32_t>(uint32_t(a) - uint32_t(b)); }
constexpr int32_t WrapMul(int32_t a, int32_t b) { return static_cast<int32_t>(uint32_t(a) * uint32_t(b)); }
constexpr int32_t WrapShl(int32_t a, int shift) { return static_cast<int32_t>(uint32_t(a) << shift); }

// Shifts right for a positive shift, and left for a negative one.
constexpr int32_t ShiftRight(int32_t a, int shift) { return shift >= 0 ? a >> shift : WrapShl(a, -shift); }

constexpr int16_t Sat16(int32_t a) { return static_cast<int16_t>(std::clamp<int32_t>(a, kMin16, kMax16)); }
constexpr int32_t Sat32(int64_t a) { return static_cast<int32_t>(std::clamp<int64_t>(a, kMin32, kMax32)); }
constexpr int16_t AddSat16(int16_t a, int16_t b) { return Sat16(a + b); }

// A sum of Q12 products as a sample, rounded and saturated. It's halved first, so that rounding can't
// overflow.
constexpr int16_t RoundQ12(int32_t sum) { return Sat16(((sum >> 1) + (1 << 10)) >> 11); }

// The magnitude, with the most negative value limited to the largest positive one.
constexpr int32_t AbsSat32(int32_t a) { return a == kMin32 ? kMax32 : (a < 0 ? -a : a); }

// The larger magnitude of the two, limited to the type's highest value.
template <typename T>
constexpr T LargestMagnitude(T min, T max) {
  using Limits = std::numeric_limits<T>;
  return std::max(max, min == Limits::min() ? Limits::max() : static_cast<T>(-min));
}

// Bits needed for the value: the index of its highest set bit plus one, 0 for 0.
constexpr int BitSize(uint32_t a) { return std::bit_width(a); }

// Left shifts that normalise the value, that is its redundant sign bits; 0 for 0.
constexpr int NormShift32(int32_t a) {
  return a == 0 ? 0 : std::countl_zero(static_cast<uint32_t>(a < 0 ? ~a : a)) - 1;
}

// num / den as `bits` fraction bits, for num < den; from num >= den on, all of them are set.
constexpr uint32_t FractionBits(uint32_t num, uint32_t den, int bits) {
  if (num >= den) return (uint32_t{1} << bits) - 1;
  return static_cast<uint32_t>((uint64_t{num} << bits) / den);
}

// A 32-bit value as two 16-bit words: the upper 16 bits, and the 15 below them.
struct HiLow {
  int16_t hi;
  int16_t low;

  static constexpr HiLow Split(int32_t a) {
    return {static_cast<int16_t>(a >> 16), static_cast<int16_t>((a & 0xFFFF) >> 1)};
  }
  constexpr int32_t Join() const { return WrapAdd(WrapShl(hi, 16), low * 2); }
};

// The product of two such values, without the last factor 2 that brings Q31 x Q31 back to Q31.
constexpr int32_t HalfProduct(HiLow a, HiLow b) {
  return WrapAdd(a.hi * b.hi, ((a.hi * b.low) >> 15) + ((a.low * b.hi) >> 15));
}
constexpr int32_t Product(HiLow a, HiLow b) { return WrapShl(HalfProduct(a, b), 1); }

}  // namespace spl
