// A Fourier transform of any length, in floating or in fixed point. Its passes sort as they go.
#pragma once

#include <algorithm>
#include <span>
#include <utility>

namespace isac {

template <typename T>
struct Complex {
  T re;
  T im;
};

// `stride` interleaved transforms become `radix` times as many shorter ones. `radix` may be a
// std::integral_constant, which unrolls the butterfly.
template <typename T>
void FourierPass(const Complex<T>* in, Complex<T>* out, std::span<const Complex<T>> roots, auto radix,
                 int stride, const auto& narrow) {
  const int length = static_cast<int>(roots.size());
  const int spacing = length / radix;
  for (int start = 0; start < spacing; start += stride) {
    for (int k = 0; k < radix; ++k) {
      for (int q = 0; q < stride; ++q) {
        decltype(T{} * T{}) re = 0, im = 0;
        for (int j = 0, turn = k * start; j < radix; ++j) {
          const Complex<T> x = in[start + q + j * spacing];
          re += x.re * roots[turn].re - x.im * roots[turn].im;
          im += x.re * roots[turn].im + x.im * roots[turn].re;
          turn += k * spacing;
          if (turn >= length) turn -= length;
        }
        out[radix * start + k * stride + q] = {narrow(re), narrow(im)};
      }
    }
  }
}

// Transforms in place and unscaled. roots[k] is e^(2 pi i k / length) or its conjugate, and there are as many
// as values in `data` and in `work`. `narrow` turns a sum of products with roots into a value.
template <typename T>
void MixedRadixTransform(Complex<T>* data, Complex<T>* work, std::span<const Complex<T>> roots,
                         const auto& narrow) {
  Complex<T>* in = data;
  int stride = 1;
  int rest = static_cast<int>(roots.size());
  const auto passes = [&](auto radix) {
    for (; rest % radix == 0; rest /= radix) {
      FourierPass(in, work, roots, radix, stride, narrow);
      std::swap(in, work);
      stride *= radix;
    }
  };
  passes(std::integral_constant<int, 4>());
  passes(std::integral_constant<int, 3>());
  passes(std::integral_constant<int, 5>());
  for (int radix = 2; radix <= rest; ++radix) passes(radix);
  if (in != data) std::copy_n(in, roots.size(), data);
}

}  // namespace isac
