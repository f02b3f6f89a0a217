// A real transform is a complex one of half the length, over even samples as real and odd ones as imaginary
// parts, and a last step that separates and joins the two. The complex transform runs in passes of radix 8, 4
// or 2 between two buffers (Stockham's order: no bit reversal), with real and imaginary parts in arrays of
// their own, so that eight values are worked on at once.
//
// The code is written for vectors of any width and compiled twice: for every processor, and for those with
// AVX2.
#include "common_audio/fourier_plan.h"

#include <algorithm>
#include <array>
#include <bit>
#include <complex>
#include <memory>
#include <mutex>
#include <numbers>
#include <type_traits>
#include <utility>

#include "common_audio/vec8.h"

namespace VoctaRTC {
namespace {

template <typename V>
constexpr size_t kLanes = sizeof(V) / sizeof(float);

VRTC_INLINE float Reverse(float v) { return v; }
VRTC_INLINE Vec8 Reverse(const Vec8& v) { return __builtin_shufflevector(v, v, 7, 6, 5, 4, 3, 2, 1, 0); }

template <typename V>
struct Complex {
  V re;
  V im;
};

template <typename V>
VRTC_INLINE Complex<V> operator+(const Complex<V>& a, const Complex<V>& b) {
  return {a.re + b.re, a.im + b.im};
}
template <typename V>
VRTC_INLINE Complex<V> operator-(const Complex<V>& a, const Complex<V>& b) {
  return {a.re - b.re, a.im - b.im};
}
template <typename V, typename W>
VRTC_INLINE Complex<V> operator*(const Complex<V>& a, const Complex<W>& b) {
  return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
}
template <typename V>
VRTC_INLINE Complex<V> TimesMinusI(const Complex<V>& a) {
  return {a.im, -a.re};
}
template <typename V>
VRTC_INLINE Complex<V> Reverse(const Complex<V>& a) {
  return {Reverse(a.re), Reverse(a.im)};
}

// Real and imaginary parts in arrays of their own.
struct Split {
  template <typename V>
  VRTC_INLINE Complex<V> Get(size_t at) const {
    return {Load<V>(re + at), Load<V>(im + at)};
  }
  template <typename V>
  VRTC_INLINE void Put(size_t at, const Complex<V>& value) const {
    Store(re + at, value.re);
    Store(im + at, value.im);
  }
  float* re;
  float* im;
};

VRTC_INLINE void GetPairs(const float* pairs, Complex<float>& value) { value = {pairs[0], pairs[1]}; }
VRTC_INLINE void GetPairs(const float* pairs, Complex<Vec8>& value) {
  const Vec8 a = Load<Vec8>(pairs), b = Load<Vec8>(pairs + 8);
  value.re = __builtin_shufflevector(a, b, 0, 2, 4, 6, 8, 10, 12, 14);
  value.im = __builtin_shufflevector(a, b, 1, 3, 5, 7, 9, 11, 13, 15);
}

VRTC_INLINE void PutPairs(float* pairs, const Complex<float>& value) {
  pairs[0] = value.re;
  pairs[1] = value.im;
}
VRTC_INLINE void PutPairs(float* pairs, const Complex<Vec8>& value) {
  Store(pairs, __builtin_shufflevector(value.re, value.im, 0, 8, 1, 9, 2, 10, 3, 11));
  Store(pairs + 8, __builtin_shufflevector(value.re, value.im, 4, 12, 5, 13, 6, 14, 7, 15));
}

// Transforms of 2, 4 and 8 values, in place.
template <typename V>
VRTC_INLINE void Butterfly(Complex<V> (&x)[2]) {
  const auto sum = x[0] + x[1];
  x[1] = x[0] - x[1];
  x[0] = sum;
}
template <typename V>
VRTC_INLINE void Butterfly(Complex<V> (&x)[4]) {
  const auto even_sum = x[0] + x[2], even_difference = x[0] - x[2];
  const auto odd_sum = x[1] + x[3], odd_difference = TimesMinusI(x[1] - x[3]);
  x[0] = even_sum + odd_sum;
  x[1] = even_difference + odd_difference;
  x[2] = even_sum - odd_sum;
  x[3] = even_difference - odd_difference;
}
template <typename V>
VRTC_INLINE void Butterfly(Complex<V> (&x)[8]) {
  Complex<V> even[4] = {x[0], x[2], x[4], x[6]};
  Complex<V> odd[4] = {x[1], x[3], x[5], x[7]};
  Butterfly(even);
  Butterfly(odd);
  constexpr float kRoot = std::numbers::sqrt2_v<float> / 2;
  odd[1] = {(odd[1].re + odd[1].im) * kRoot, (odd[1].im - odd[1].re) * kRoot};
  odd[2] = TimesMinusI(odd[2]);
  odd[3] = {(odd[3].im - odd[3].re) * kRoot, (odd[3].re + odd[3].im) * -kRoot};
  for (int i = 0; i < 4; ++i) {
    x[i] = even[i] + odd[i];
    x[i + 4] = even[i] - odd[i];
  }
}

VRTC_INLINE void Transpose(const Complex<Vec8> (&x)[8], Vec8 Complex<Vec8>::*part, Vec8 (&rows)[8]) {
  Vec8 a[8], b[8];
  for (int i = 0; i < 8; i += 2) {
    a[i] = __builtin_shufflevector(x[i].*part, x[i + 1].*part, 0, 8, 2, 10, 4, 12, 6, 14);
    a[i + 1] = __builtin_shufflevector(x[i].*part, x[i + 1].*part, 1, 9, 3, 11, 5, 13, 7, 15);
  }
  for (int i = 0; i < 8; i += 4) {
    for (int j = 0; j < 2; ++j) {
      b[i + j] = __builtin_shufflevector(a[i + j], a[i + j + 2], 0, 1, 8, 9, 4, 5, 12, 13);
      b[i + j + 2] = __builtin_shufflevector(a[i + j], a[i + j + 2], 2, 3, 10, 11, 6, 7, 14, 15);
    }
  }
  for (int i = 0; i < 4; ++i) {
    rows[i] = __builtin_shufflevector(b[i], b[i + 4], 0, 1, 2, 3, 8, 9, 10, 11);
    rows[i + 4] = __builtin_shufflevector(b[i], b[i + 4], 4, 5, 6, 7, 12, 13, 14, 15);
  }
}

// A pass whose stride is a multiple of V's width. Its twiddles are (radix - 1) pairs for each group.
template <typename V, int kRadix>
VRTC_INLINE void StridedPass(size_t groups, size_t stride, const float* twiddles, const Split& in,
                             const Split& out) {
  for (size_t group = 0; group < groups; ++group) {
    for (size_t q = 0; q < stride; q += kLanes<V>) {
      Complex<V> x[kRadix];
      for (int i = 0; i < kRadix; ++i) x[i] = in.Get<V>(q + stride * (group + groups * i));
      Butterfly(x);
      const size_t to = q + stride * kRadix * group;
      out.Put(to, x[0]);
      for (int i = 1; i < kRadix; ++i) {
        const float* const w = twiddles + 2 * (i - 1);
        out.Put(to + stride * i, group == 0 ? x[i] : x[i] * Complex<float>{w[0], w[1]});
      }
    }
    twiddles += 2 * (kRadix - 1);
  }
}

// A first pass of radix 8, eight groups at once. Its twiddles are 7 pairs of vectors for each eight groups.
VRTC_INLINE void FirstPass(size_t groups, const float* twiddles, const float* pairs, const Split& out) {
  for (size_t group = 0; group < groups; group += 8) {
    Complex<Vec8> x[8];
    for (int i = 0; i < 8; ++i) GetPairs(pairs + 2 * (group + groups * i), x[i]);
    Butterfly(x);
    for (int i = 1; i < 8; ++i, twiddles += 16) {
      x[i] = x[i] * Complex<Vec8>{Load<Vec8>(twiddles), Load<Vec8>(twiddles + 8)};
    }
    Vec8 re[8], im[8];
    Transpose(x, &Complex<Vec8>::re, re);
    Transpose(x, &Complex<Vec8>::im, im);
    for (int i = 0; i < 8; ++i) out.Put(8 * (group + i), Complex<Vec8>{re[i], im[i]});
  }
}

// Turns the transform of even samples + i * odd samples at bins k and N - k into that of all samples at the
// same bins, and, with the conjugate factor, back.
template <typename V>
VRTC_INLINE void Join(const Complex<V>& factor, Complex<V>& low, Complex<V>& high) {
  const Complex<V> sum = {0.5f * (low.re + high.re), 0.5f * (low.im - high.im)};
  const Complex<V> turned = Complex<V>{low.re - high.re, low.im + high.im} * factor;
  low = sum + turned;
  high = {sum.re - turned.re, turned.im - sum.im};
}

// Two buffers of `points` complex values between which the passes go back and forth.
class Workspace {
 public:
  explicit Workspace(size_t points) {
    const size_t distance = points + kPadding;
    float* memory = stack_;
    if (points > kStackPoints) {
      heap_ = std::make_unique_for_overwrite<float[]>(4 * distance);
      memory = heap_.get();
    }
    from_ = {memory, memory + distance};
    to_ = {memory + 2 * distance, memory + 3 * distance};
  }

  const Split& from() const { return from_; }
  const Split& to() const { return to_; }
  void Swap() { std::swap(from_, to_); }

 private:
  static constexpr size_t kStackPoints = 1024;
  // Processors take addresses a multiple of 4096 bytes apart for the same when they look for stores to wait
  // for.
  static constexpr size_t kPadding = 80;

  alignas(32) float stack_[4 * (kStackPoints + kPadding)];
  std::unique_ptr<float[]> heap_;
  Split from_;
  Split to_;
};

// The radix of the next pass. Eight where it fits; two is for the transform of two values alone.
int NextRadix(size_t points) { return points == 2 ? 2 : points == 4 || points == 16 ? 4 : 8; }

constexpr size_t kMinVectorPoints = 64;

}  // namespace

struct FourierPlan::Kernel {
  // The complex transform of `pairs`. Leaves the result in the workspace's `from`.
  template <typename V>
  VRTC_INLINE static void Transform(const FourierPlan& plan, const float* pairs, Workspace& work) {
    auto pass = plan.passes_.begin();
    if constexpr (std::is_same_v<V, Vec8>) {
      FirstPass(pass->groups, pass->twiddles.data(), pairs, work.from());
      ++pass;
    } else {
      for (size_t i = 0; i < plan.points(); ++i) {
        work.from().Put(i, Complex<float>{pairs[2 * i], pairs[2 * i + 1]});
      }
    }
    for (; pass != plan.passes_.end(); ++pass, work.Swap()) {
      const float* const twiddles = pass->twiddles.data();
      if (pass->radix == 8) StridedPass<V, 8>(pass->groups, pass->stride, twiddles, work.from(), work.to());
      if (pass->radix == 4) StridedPass<V, 4>(pass->groups, pass->stride, twiddles, work.from(), work.to());
      if (pass->radix == 2) StridedPass<V, 2>(pass->groups, pass->stride, twiddles, work.from(), work.to());
    }
  }

  template <typename V>
  VRTC_INLINE static void Forward(const FourierPlan& plan, const float* samples, float* spectrum,
                                  float sign) {
    Workspace work(plan.points());
    Transform<V>(plan, samples, work);

    const Split& bins = work.from();
    const size_t half = plan.points() / 2;
    const size_t last = plan.points() + 1 - kLanes<V>;
    for (size_t i = 1; i <= half; i += kLanes<V>) {
      const size_t k = std::min(i, half + 1 - kLanes<V>);  // the last steps may overlap
      auto low = bins.Get<V>(k);
      auto high = Reverse(bins.Get<V>(last - k));
      Join(Complex<V>{Load<V>(&plan.join_re_[k]), Load<V>(&plan.join_im_[k])}, low, high);
      low.im *= -sign;
      high.im *= -sign;
      PutPairs(spectrum + 2 * k, low);
      PutPairs(spectrum + 2 * (last - k), Reverse(high));
    }
    spectrum[0] = bins.re[0] + bins.im[0];
    spectrum[1] = bins.re[0] - bins.im[0];
  }

  template <typename V>
  VRTC_INLINE static void Inverse(const FourierPlan& plan, const float* spectrum, float first, float middle,
                                  float sign, float scale, float* samples) {
    Workspace work(plan.points());
    float* const pairs = work.to().re;  // both of its arrays, which the first pass doesn't need yet
    pairs[0] = 0.5f * (first - middle);
    pairs[1] = 0.5f * (first + middle);
    const size_t half = plan.points() / 2;
    const size_t last = plan.points() + 1 - kLanes<V>;
    for (size_t i = 1; i <= half; i += kLanes<V>) {
      const size_t k = std::min(i, half + 1 - kLanes<V>);
      Complex<V> low, high;
      GetPairs(spectrum + 2 * k, low);
      GetPairs(spectrum + 2 * (last - k), high);
      high = Reverse(high);
      low.im *= -sign;
      high.im *= -sign;
      Join(Complex<V>{Load<V>(&plan.join_re_[k]), -Load<V>(&plan.join_im_[k])}, low, high);
      PutPairs(pairs + 2 * k, Complex<V>{low.im, low.re});
      PutPairs(pairs + 2 * (last - k), Reverse(Complex<V>{high.im, high.re}));
    }
    Transform<V>(plan, pairs, work);

    // Swapping real and imaginary parts before and after makes the transform the inverse one.
    for (size_t i = 0; i < plan.points(); i += kLanes<V>) {
      const auto value = work.from().Get<V>(i);
      PutPairs(samples + 2 * i, Complex<V>{value.im * scale, value.re * scale});
    }
  }

  static void ForwardPlain(const FourierPlan& plan, const float* samples, float* spectrum, float sign) {
    Forward<Vec8>(plan, samples, spectrum, sign);
  }
  [[gnu::target("avx2,fma")]] static void ForwardAvx2(const FourierPlan& plan, const float* samples,
                                                      float* spectrum, float sign) {
    Forward<Vec8>(plan, samples, spectrum, sign);
  }
  static void InversePlain(const FourierPlan& plan, const float* spectrum, float first, float middle,
                           float sign, float scale, float* samples) {
    Inverse<Vec8>(plan, spectrum, first, middle, sign, scale, samples);
  }
  [[gnu::target("avx2,fma")]] static void InverseAvx2(const FourierPlan& plan, const float* spectrum,
                                                      float first, float middle, float sign, float scale,
                                                      float* samples) {
    Inverse<Vec8>(plan, spectrum, first, middle, sign, scale, samples);
  }
};

FourierPlan::FourierPlan(size_t length) : length_(length) {
  const auto root = [](size_t k, size_t n) {
    return std::polar(1.0, -2 * std::numbers::pi * static_cast<double>(k) / static_cast<double>(n));
  };

  size_t stride = 1;
  for (size_t rest = points(); rest > 1;) {
    const int radix = NextRadix(rest);
    Pass pass = {.radix = radix, .groups = rest / radix, .stride = stride, .twiddles = {}};
    // The first pass of the vector code takes eight groups at once, all others one.
    const size_t together = points() >= kMinVectorPoints && stride == 1 ? 8 : 1;
    for (size_t group = 0; group < pass.groups; group += together) {
      for (int i = 1; i < radix; ++i) {
        for (size_t j = 0; j < together; ++j) {
          pass.twiddles.push_back(static_cast<float>(root((group + j) * i, rest).real()));
        }
        for (size_t j = 0; j < together; ++j) {
          pass.twiddles.push_back(static_cast<float>(root((group + j) * i, rest).imag()));
        }
      }
    }
    passes_.push_back(std::move(pass));
    stride *= radix;
    rest /= radix;
  }

  for (size_t k = 0; k <= length / 4; ++k) {
    const std::complex<double> factor = std::complex<double>(0, -0.5) * root(k, length);
    join_re_.push_back(static_cast<float>(factor.real()));
    join_im_.push_back(static_cast<float>(factor.imag()));
  }
}

const FourierPlan& FourierPlan::OfLength(size_t length) {
  // Entries are never destroyed, since threads may still transform while the process ends.
  struct Entry {
    std::once_flag once;
    const FourierPlan* plan;
  };
  static auto& entries = *new std::array<Entry, 64>;
  Entry& entry = entries[std::countr_zero(length)];
  std::call_once(entry.once, [&] { entry.plan = new FourierPlan(length); });
  return *entry.plan;
}

void FourierPlan::Forward(const float* samples, float* spectrum, float sign) const {
  static const auto best = HasAvx2() ? Kernel::ForwardAvx2 : Kernel::ForwardPlain;
  if (points() < kMinVectorPoints) {
    Kernel::Forward<float>(*this, samples, spectrum, sign);
  } else {
    best(*this, samples, spectrum, sign);
  }
}

void FourierPlan::Inverse(const float* spectrum, float first, float middle, float sign, float scale,
                          float* samples) const {
  static const auto best = HasAvx2() ? Kernel::InverseAvx2 : Kernel::InversePlain;
  if (points() < kMinVectorPoints) {
    Kernel::Inverse<float>(*this, spectrum, first, middle, sign, scale, samples);
  } else {
    best(*this, spectrum, first, middle, sign, scale, samples);
  }
}

}  // namespace VoctaRTC
