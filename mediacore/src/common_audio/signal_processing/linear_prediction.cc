#include <algorithm>
#include <array>
#include <cstdlib>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using spl::HiLow;
using spl::kMax32;
using spl::WrapAdd;
using spl::WrapShl;
using spl::WrapSub;

namespace {

constexpr int kMaxOrder = 50;
constexpr int kMaxSchurOrder = 14;

int32_t ShiftLeftSat(int32_t value, int shift) {
  if (value == 0) return 0;
  if (shift <= spl::NormShift32(value)) return WrapShl(value, shift);
  return value > 0 ? kMax32 : -kMax32;
}

// The Levinson-Durbin recursion.
struct Levinson {
  std::array<HiLow, kMaxOrder + 1> predictor;  // Q27, from index 1 on

  // Returns 0, or the order from which the filter is unstable: that whose reflection coefficient, other than
  // the first, exceeds `limit`.
  int Run(const int32_t* R, int16_t* K, int order, int limit) {
    std::array<HiLow, kMaxOrder + 1> r;
    const int norm = spl::NormShift32(R[0]);
    for (int i = 0; i <= order; ++i) r[i] = HiLow::Split(WrapShl(R[i], norm));

    HiLow error = r[0];  // the energy that is left, times 2^error_shift
    int error_shift = 0;
    for (int i = 1; i <= order; ++i) {
      int32_t sum = 0;  // Q27
      for (int j = 1; j < i; ++j) sum = WrapAdd(sum, spl::Product(r[j], predictor[i - j]));
      sum = WrapAdd(WrapShl(sum, 4), r[i].Join());

      int32_t reflection = VrtcSpl_DivW32HiLow(spl::AbsSat32(sum), error.hi, error.low);
      if (sum > 0) reflection = WrapSub(0, reflection);
      reflection = ShiftLeftSat(reflection, error_shift);
      K[i - 1] = static_cast<int16_t>(reflection >> 16);
      if (i > 1 && std::abs(K[i - 1]) > limit) return i;

      AddCoefficient(i, reflection);
      const HiLow k = HiLow::Split(reflection);
      const int32_t remaining = kMax32 - spl::AbsSat32(spl::Product(k, k));
      const int32_t next_error = spl::Product(error, HiLow::Split(remaining));
      const int next_norm = spl::NormShift32(next_error);
      error = HiLow::Split(WrapShl(next_error, next_norm));
      error_shift += next_norm;
    }
    return 0;
  }

 private:
  // a[j] += k a[i-j] for all j < i, two at a time so that each sees the other's old value; and a[i] = k.
  void AddCoefficient(int i, int32_t reflection) {
    const HiLow k = HiLow::Split(reflection);
    for (int j = 1, mirrored = i - 1; j <= mirrored; ++j, --mirrored) {
      const HiLow a = predictor[j];
      const HiLow b = predictor[mirrored];
      predictor[j] = HiLow::Split(WrapAdd(a.Join(), spl::Product(k, b)));
      predictor[mirrored] = HiLow::Split(WrapAdd(b.Join(), spl::Product(k, a)));
    }
    predictor[i] = HiLow::Split(reflection >> 4);
  }
};

// The reflection coefficients that belong to A, whose fraction bits `scale` brings to Q15. `limit` keeps
// them, in A's format doubled, below 1.
void StepDown(int16_t* A, int order, int16_t* K, int scale, int32_t limit) {
  constexpr int32_t kOneQ30 = (1 << 30) - 1;
  K[order - 1] = static_cast<int16_t>(WrapShl(A[order], scale));
  for (int m = order - 1; m > 0; --m) {
    const int16_t k = K[m];
    const auto divisor = static_cast<int16_t>((kOneQ30 - k * k) >> 15);
    std::array<int32_t, kMaxOrder + 1> doubled;
    for (int i = 1; i <= m; ++i) {
      const int32_t difference = WrapSub(WrapShl(A[i], 16), WrapShl(k * A[m - i + 1], 1));
      doubled[i] = VrtcSpl_DivW32W16(difference, divisor);
    }
    for (int i = 1; i < m; ++i) A[i] = static_cast<int16_t>(doubled[i] >> 1);
    K[m - 1] = static_cast<int16_t>(std::clamp(doubled[m], -limit, limit) * (1 << (scale - 1)));
  }
}

}  // namespace

int16_t VrtcSpl_LevinsonDurbin(const int32_t* R, int16_t* A, int16_t* K, int16_t order) {
  Levinson levinson;
  if (levinson.Run(R, K, order, 32750) != 0) return 0;
  A[0] = 1 << 12;
  for (int i = 1; i <= order; ++i) {
    const int32_t q28 = WrapShl(levinson.predictor[i].Join(), 1);
    A[i] = static_cast<int16_t>(WrapAdd(q28, 1 << 15) >> 16);
  }
  return 1;
}

int16_t VrtcSpl_LevinsonW32_JSK(const int32_t* R, int16_t* A, int16_t* K, int16_t order) {
  Levinson levinson;
  if (const int unstable = levinson.Run(R, K, order, 32740)) return static_cast<int16_t>(-unstable);
  A[0] = 1 << 11;
  for (int i = 1; i <= order; ++i) {
    A[i] = static_cast<int16_t>(WrapAdd(levinson.predictor[i].Join(), 1 << 15) >> 16);
  }
  return 1;
}

void VrtcSpl_AutoCorrToReflCoef(const int32_t* R, int order, int16_t* K) {
  const auto scaled = [](int16_t a, int16_t k) { return spl::Sat16((a * k + (1 << 14)) >> 15); };

  std::array<int16_t, kMaxSchurOrder + 1> p;
  const int norm = spl::NormShift32(R[0]);
  for (int i = 0; i <= order; ++i) p[i] = static_cast<int16_t>(WrapShl(R[i], norm) >> 16);
  std::array<int16_t, kMaxSchurOrder + 1> w = p;

  for (int n = 1; n <= order; ++n) {
    const int magnitude = std::abs(p[1]);
    if (p[0] < magnitude) {
      std::fill(K + n - 1, K + order, int16_t{0});
      return;
    }
    const int quotient = magnitude == 0 ? 0 : static_cast<int>(spl::FractionBits(magnitude, p[0], 15));
    const auto k = static_cast<int16_t>(p[1] > 0 ? -quotient : quotient);
    K[n - 1] = k;

    p[0] = spl::AddSat16(p[0], scaled(p[1], k));
    for (int i = 1; i <= order - n; ++i) {
      const int16_t next = p[i + 1];
      p[i] = spl::AddSat16(next, scaled(w[i], k));
      w[i] = spl::AddSat16(w[i], scaled(next, k));
    }
  }
}

void VrtcSpl_ReflCoefToLpc(const int16_t* K, int order, int16_t* A) {
  const auto add = [](int16_t a, int16_t b, int16_t k) { return static_cast<int16_t>(a + ((b * k) >> 15)); };

  A[0] = 1 << 12;
  for (int m = 0; m < order; ++m) {
    // Two at a time, so that each sees the other's old value.
    for (int i = 1, mirrored = m; i <= mirrored; ++i, --mirrored) {
      const int16_t a = A[i];
      const int16_t b = A[mirrored];
      A[i] = add(a, b, K[m]);
      A[mirrored] = add(b, a, K[m]);
    }
    A[m + 1] = K[m] >> 3;
  }
}

void VrtcSpl_LpcToReflCoef(int16_t* A, int order, int16_t* K) { StepDown(A, order, K, 3, 8191); }
void VrtcSpl_AToK_JSK(int16_t* A, int16_t order, int16_t* K) { StepDown(A, order, K, 4, 4092); }
