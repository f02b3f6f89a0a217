/*
 * Converts frames of samples to scaled spectral coefficients and back, in fixed point. Each
 * direction is a windowed fold or unfold around a DCT-IV, which runs as a complex transform of
 * half the length between two rotations. The forward call returns the shift that scales its
 * coefficients, and the inverse takes it off again. `history` and `overlap` link each frame to the
 * one before, so a stream's frames must pass in order.
 */
#include "codecs/g7221c/transform.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/vec8.h"

namespace g7221c {
namespace {

constexpr int kWindowBits = 15;
constexpr int kRotationBits = 30;
constexpr int kGuardBits = 7;    // below the point, through the DCT
constexpr int kOverlapBits = 4;  // likewise, from there to the window
constexpr int kMaxMagnitudeShift = 12;
constexpr size_t kOddFactor = 5;  // of both frame lengths

using Points = std::array<Complex, kMaxFrameLength / 2>;

// Shifts right, with rounding, or left for a negative shift.
int32_t Scaled(int64_t value, int shift) {
  // A shift of 0 goes left, since the rounding term can't shift by -1. Halves round up: 5 by 1
  // gives 3, -5 gives -2. The cast doesn't saturate.
  return static_cast<int32_t>(shift > 0 ? (value + (int64_t{1} << (shift - 1))) >> shift : value << -shift);
}

Complex operator+(Complex a, Complex b) { return {a.re + b.re, a.im + b.im}; }
Complex operator-(Complex a, Complex b) { return {a.re - b.re, a.im - b.im}; }
Complex operator*(Complex a, Complex factor) {
  return {Scaled(int64_t{a.re} * factor.re - int64_t{a.im} * factor.im, kRotationBits),
          Scaled(int64_t{a.re} * factor.im + int64_t{a.im} * factor.re, kRotationBits)};
}

// Halves the length from pass to pass, between the two buffers, down to transforms of five points. Returns
// the buffer that has the result.
const Complex* Fourier(std::span<const Complex> roots, Complex* from, Complex* to) {
  // With 320 points there are six passes, at strides 1 to 32, and then 64 transforms of five. The
  // size must be five times a power of two, or the stride misses that end. The number of passes
  // decides which buffer has the result.
  const size_t half = roots.size() / 2;
  size_t stride = 1;
  for (; stride * kOddFactor < roots.size(); stride *= 2, std::swap(from, to)) {
    for (size_t group = 0; group < half; group += stride) {
      const Complex root = roots[group];
      for (size_t i = group; i < group + stride; ++i) {
        const Complex a = from[i];
        const Complex b = from[i + half];
        to[i + group] = a + b;
        to[i + group + stride] = (a - b) * root;
      }
    }
  }
  for (size_t k = 0; k < kOddFactor; ++k) {
    Complex* const sums = to + stride * k;
    std::copy_n(from, stride, sums);
    for (size_t j = 1; j < kOddFactor; ++j) {
      const Complex root = roots[j * k % kOddFactor * stride];
      for (size_t i = 0; i < stride; ++i) sums[i] = sums[i] + from[i + stride * j] * root;
    }
  }
  return to;
}

// Returns the shift that brings the largest of the windowed samples to between 14000 and 28000; or to half
// that in dense sound, whose coefficients grow more.
int InputShift(std::span<const int32_t> windowed) {
  int32_t largest = 0;
  int32_t sum = 0;
  for (const int32_t value : windowed) {
    const int32_t magnitude = std::abs(value) >> kWindowBits;
    largest = std::max(largest, magnitude);
    sum += magnitude;
  }
  // A peak of 5000 gives 91, which has 7 bits, so the shift is 2 and the peak becomes 20000.
  const int32_t in_256ths = (largest + (largest < 438)) * 9587 >> 19;  // of 14000
  const int shift = largest >= 14000 ? 0 : std::max(9 - spl::BitSize(in_256ths), 0);
  // Dense means a sum above about 128 peaks. The result can be -1, which halves a loud frame.
  return shift - (largest < sum >> 7);
}

}  // namespace

void dct_type_iv(const TransformTables& tables, std::span<int32_t> values) {
  VoctaRTC::Vectorized([tables, values] {
    const size_t last = values.size() - 1;
    Points points, scratch;
    for (size_t n = 0; n < tables.rotation.size(); ++n) {
      // All values are read into `points` before any is written back, so the transform can work in
      // place.
      points[n] = Complex{values[2 * n], values[last - 2 * n]} * tables.rotation[n];
    }
    const Complex* const bins = Fourier(tables.roots, points.data(), scratch.data());
    for (size_t k = 0; k < tables.rotation.size(); ++k) {
      const Complex pair = bins[k] * tables.rotation[k];
      values[2 * k] = pair.re;
      values[last - 2 * k] = -pair.im;
    }
  });
}

Spectrum samples_to_rmlt_coefs(const TransformTables& tables, std::span<const int16_t> samples,
                               std::span<int16_t> history) {
  const auto window = tables.window;
  const size_t half = window.size() / 2;
  std::array<int32_t, kMaxFrameLength> buffer;
  const std::span<int32_t> values = std::span(buffer).first(window.size());
  for (size_t n = 0, m = window.size() - 1; n < half; ++n, --m) {
    values[half + n] = window[n] * history[n] - window[m] * history[m];
    values[half - 1 - n] = -(window[m] * samples[n] + window[n] * samples[m]);
  }
  // Must follow the fold, which still reads the old frame.
  std::ranges::copy(samples, history.begin());

  const int input_shift = InputShift(values);
  for (int32_t& value : values) value = Scaled(value, kWindowBits - kGuardBits - input_shift);
  dct_type_iv(tables, values);

  uint32_t all_bits = 0;
  for (const int32_t value : values) all_bits |= std::abs(value);
  const int gained = kGuardBits + input_shift;
  // Leaves 15 bits for the largest coefficient. With an input shift of 2 and a peak of 3000000,
  // which has 22 bits, this is 9 + 15 - 22 = 2, and the peak is stored as 3000000 / 128, or 23438.
  Spectrum spectrum{.magnitude_shift = std::min(gained + 15 - spl::BitSize(all_bits), kMaxMagnitudeShift)};
  std::ranges::transform(values, spectrum.coefficients.begin(), [&](int32_t value) {
    return spl::Sat16(Scaled(value, gained - spectrum.magnitude_shift));
  });
  return spectrum;
}

void rmlt_coefs_to_samples(const TransformTables& tables, const Spectrum& spectrum,
                           std::span<int32_t> overlap, std::span<int16_t> samples) {
  const auto window = tables.window;
  const size_t half = window.size() / 2;
  std::array<int32_t, kMaxFrameLength> buffer;
  const std::span<int32_t> values = std::span(buffer).first(window.size());
  for (size_t k = 0; k < values.size(); ++k) values[k] = spectrum.coefficients[k] << kGuardBits;
  dct_type_iv(tables, values);
  // Takes off this frame's magnitude shift before anything enters `overlap`, as the next frame may
  // have another.
  for (int32_t& value : values) value = Scaled(value, kGuardBits + spectrum.magnitude_shift - kOverlapBits);

  for (size_t n = 0, m = window.size() - 1; n < half; ++n, --m) {
    const int64_t odd = values[half + n];
    // The old overlap is w[m] * s[n] + w[n] * s[m] of the frame before, and `odd` is its w[n] *
    // s[n] - w[m] * s[m]. Below, the mirrored terms cancel and leave each sample times w[n] * w[n]
    // + w[m] * w[m], which the window must keep at 1.
    const int64_t even = std::exchange(overlap[n], -values[half - 1 - n]);
    samples[n] = spl::Sat16(Scaled(window[n] * odd + window[m] * even, kWindowBits + kOverlapBits));
    samples[m] = spl::Sat16(Scaled(window[n] * even - window[m] * odd, kWindowBits + kOverlapBits));
  }
}

}  // namespace g7221c
