
#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using spl::HiLow;
using spl::kMax16;
using spl::kMax32;
using spl::kMin32;
using spl::WrapShl;
using spl::WrapSub;

uint32_t VrtcSpl_DivU32U16(uint32_t num, uint16_t den) { return den == 0 ? 0xFFFFFFFF : num / den; }

int32_t VrtcSpl_DivW32W16(int32_t num, int16_t den) {
  const bool overflows = num == kMin32 && den == -1;
  return den == 0 || overflows ? kMax32 : num / den;
}

int16_t VrtcSpl_DivW32W16ResW16(int32_t num, int16_t den) {
  return den == 0 ? kMax16 : static_cast<int16_t>(VrtcSpl_DivW32W16(num, den));
}

int32_t VrtcSpl_DivResultInQ31(int32_t num, int32_t den) {
  const auto magnitude = [](int32_t a) {
    return a < 0 ? 0 - static_cast<uint32_t>(a) : static_cast<uint32_t>(a);
  };
  if (num == 0) return 0;
  const auto quotient = static_cast<int32_t>(spl::FractionBits(magnitude(num), magnitude(den), 31));
  return (num < 0) != (den < 0) ? -quotient : quotient;
}

int32_t VrtcSpl_DivW32HiLow(int32_t num, int16_t den_hi, int16_t den_low) {
  // One Newton-Raphson step, 1/d = a (2 - d a), from an approximation `a` in Q14.
  const auto approximation = static_cast<int16_t>(VrtcSpl_DivW32W16(0x1FFFFFFF, den_hi));
  const auto times_approximation = [=](HiLow value) {
    return WrapShl(spl::WrapAdd(value.hi * approximation, (value.low * approximation) >> 15), 1);
  };
  const int32_t correction = WrapSub(kMax32, times_approximation({den_hi, den_low}));  // Q30
  const int32_t reciprocal = times_approximation(HiLow::Split(correction));            // Q29
  return WrapShl(spl::HalfProduct(HiLow::Split(num), HiLow::Split(reciprocal)), 3);
}

namespace {

// The root of a Q31 value in [0.5, 1), by the Taylor polynomial of sqrt(1 + t) in h = t / 2:
// 1 + h - 0.5 h^2 + 0.5 h^3 - 0.625 h^4 + 0.875 h^5.
int32_t VrtcSpl_SqrtLocal(int32_t value) {
  constexpr int32_t kHalf = 1 << 30;
  constexpr int16_t k0_625 = 20480;  // Q15
  constexpr int16_t k0_875 = 28672;
  const auto high = [](int32_t q31) { return static_cast<int16_t>(q31 >> 16); };

  const int32_t half_t = value / 2 - kHalf;
  const int16_t h = high(half_t);
  const int32_t square = h * h * 2;
  const int32_t cube = high(square) * h * 2;
  const int32_t fourth = high(square) * high(square) * 2;
  const int32_t fifth = high(fourth) * h * 2;
  // Adding the first term in two halves keeps the sum inside 32 bits.
  return half_t + kHalf - square / 2 + cube / 2 - k0_625 * high(fourth) * 2 + k0_875 * high(fifth) * 2 +
         kHalf + (1 << 15);
}

}  // namespace

int32_t VrtcSpl_Sqrt(int32_t value) {
  constexpr int32_t kRound = 1 << 15;
  constexpr int16_t kInverseSqrt2 = 23170;  // Q15
  if (value == 0) return 0;

  const int32_t magnitude = spl::AbsSat32(value);
  const int shift = spl::NormShift32(magnitude);
  const int32_t normalised = magnitude << shift;
  const int32_t rounded = normalised < kMax32 - (kRound - 1) ? normalised + kRound : kMax32;
  int32_t root = VrtcSpl_SqrtLocal(rounded & ~0xFFFF) >> 16;
  // An even shift leaves a factor of sqrt(2): 1 / sqrt(2), then one place less to the right.
  if (shift % 2 == 0) root = ((root * kInverseSqrt2 * 2 + kRound) & 0x7FFF0000) >> 15;
  return (root & 0xFFFF) >> (shift / 2);
}

int32_t VrtcSpl_SqrtFloor(int32_t value) {
  int32_t root = 0;  // doubled
  for (int bit = 15; bit >= 0; --bit) {
    const int32_t candidate = root + (1 << bit);
    if (value < candidate << bit) continue;
    value -= candidate << bit;
    root |= 2 << bit;
  }
  return root >> 1;
}
