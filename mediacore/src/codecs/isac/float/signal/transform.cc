/*
 * Turns two real signals of 240 samples into one spectrum with a single complex transform, and
 * back. The signals go in as the real and the imaginary part, and the symmetry of real signals
 * separates them afterwards. VrtcIsac_Fftns does the transforms for both directions, one dimension
 * after the other, and the rotation tables are made once and shared.
 */
#include "codecs/isac/float/signal/transform.h"

#include <cmath>
#include <functional>
#include <numbers>

#include "codecs/isac/format/mixed_radix.h"

using namespace isac;
using std::numbers::pi;

namespace {

constexpr int kLast = kBandLength - 1;

void FillRoots(std::span<Complex<double>> roots) {
  for (size_t k = 0; k < roots.size(); ++k) {
    const double angle = 2 * pi * static_cast<double>(k) / static_cast<double>(roots.size());
    roots[k] = {std::cos(angle), std::sin(angle)};
  }
}

struct Tables {
  BandSignal costab1, sintab1;
  std::array<double, kBandLength / 2> costab2, sintab2;
  std::array<Complex<double>, kBandLength> roots;
};

// Makes the tables at the first call in the process.
const Tables& VrtcIsac_InitTransform() {
  static const Tables tables = [] {
    Tables made;
    for (int k = 0; k < kBandLength; ++k) {
      made.costab1[k] = std::cos(k * pi / kBandLength);
      made.sintab1[k] = std::sin(k * pi / kBandLength);
    }
    for (int k = 0; k < kBandLength / 2; ++k) {
      made.costab2[k] = std::cos((k + 0.5) * pi * kLast / kBandLength);
      made.sintab2[k] = std::sin((k + 0.5) * pi * kLast / kBandLength);
    }
    FillRoots(made.roots);
    return made;
  }();
  return tables;
}

// Transforms backward every line of `size` values that lie `stride` apart.
void TransformLines(int size, int stride, int total, double* re, double* im) {
  // These buffers hold the longest line allowed, so VrtcIsac_Fftns must have checked the size. The
  // shared roots fit a length of 240 only; another length computes its own at each call.
  std::array<Complex<double>, kMaxFftLength> line, work, other_roots;
  std::span<const Complex<double>> roots = VrtcIsac_InitTransform().roots;
  if (size != kBandLength) {
    FillRoots(std::span(other_roots).first(size));
    roots = std::span(other_roots).first(size);
  }
  for (int i = 0; i < total / size; ++i) {
    const int first = i / stride * stride * size + i % stride;
    for (int k = 0; k < size; ++k) line[k] = {re[first + k * stride], im[first + k * stride]};
    MixedRadixTransform(line.data(), work.data(), roots, std::identity());
    for (int k = 0; k < size; ++k) {
      re[first + k * stride] = line[k].re;
      im[first + k * stride] = line[k].im;
    }
  }
}

// For 12 values, a scaling of -1 gives 12 and -2 gives the root, about 3.46. A scaling of 0 leaves
// the result undivided.
double Divisor(double scaling, int total) {
  if (scaling < 0) return scaling < -1 ? std::sqrt(total) : total;
  return scaling == 0 ? 1 : scaling;
}

// Limits before rounding, so that the cast cannot wrap: 1.5 becomes 192, and 300 becomes 32767
// rather than 38400.
int16_t ToQ7(double value) {
  return static_cast<int16_t>(std::lrint(std::clamp(128 * value, -32768.0, 32767.0)));
}

}  // namespace

int VrtcIsac_Fftns(int dimensions, const int* sizes, double* re, double* im, int sign, double scaling) {
  int total = 1;
  for (int d = 0; d < dimensions; ++d) {
    // The sizes are checked before the data is touched, so a refusal leaves both arrays as they
    // were.
    if (sizes[d] <= 0 || sizes[d] > kMaxFftLength) return -1;
    total *= sizes[d];
  }
  // Only the local pointers change places, so the results still land in the caller's own arrays.
  if (sign < 0) std::swap(re, im);  // which turns the direction
  for (int d = 0, stride = 1; d < dimensions; stride *= sizes[d++])
    TransformLines(sizes[d], stride, total, re, im);
  const double factor = 1 / Divisor(scaling, total);
  for (int i = 0; i < total; ++i) {
    re[i] *= factor;
    im[i] *= factor;
  }
  return 0;
}

Spectrum VrtcIsac_Time2Spec(const BandSignal& x1, const BandSignal& x2) {
  const Tables& tables = VrtcIsac_InitTransform();
  // The 0.5 makes up for the sums and differences below, which give twice the value of each
  // signal's bin.
  const double scale = 0.5 / std::sqrt(kBandLength);
  BandSignal re, im;
  for (int k = 0; k < kBandLength; ++k) {
    // This rotation shifts the frequencies by half a bin. Bins k and 239 - k of a real signal are
    // then conjugates, which the separation below relies on.
    re[k] = (x1[k] * tables.costab1[k] + x2[k] * tables.sintab1[k]) * scale;
    im[k] = (x2[k] * tables.costab1[k] - x1[k] * tables.sintab1[k]) * scale;
  }
  VrtcIsac_Fftns(1, &kBandLength, re.data(), im.data(), -1, 1);

  Spectrum spectrum;
  for (int k = 0; k < kBandLength / 2; ++k) {
    const double cosine = tables.costab2[k], sine = tables.sintab2[k];
    const double xr = re[k] + re[kLast - k], xi = im[k] - im[kLast - k];
    const double yr = im[k] + im[kLast - k], yi = re[kLast - k] - re[k];
    // The second rotation moves the time origin to the middle of the band, between samples 119 and
    // 120.
    spectrum.re[k] = ToQ7(xr * cosine - xi * sine);
    spectrum.im[k] = ToQ7(xr * sine + xi * cosine);
    spectrum.re[kLast - k] = ToQ7(-yr * sine - yi * cosine);
    spectrum.im[kLast - k] = ToQ7(-yr * cosine + yi * sine);
  }
  return spectrum;
}

// Takes the steps of VrtcIsac_Time2Spec backwards: rotate, merge the two spectra, transform,
// rotate. It does not undo the Q7 scale, so values taken straight from a Spectrum come out 128
// times too large.
void VrtcIsac_Spec2time(const BandSignal& re, const BandSignal& im, BandSignal& y1, BandSignal& y2) {
  const Tables& tables = VrtcIsac_InitTransform();
  BandSignal a, b;
  for (int k = 0; k < kBandLength / 2; ++k) {
    const double cosine = tables.costab2[k], sine = tables.sintab2[k];
    const double xr = re[k] * cosine + im[k] * sine, xi = im[k] * cosine - re[k] * sine;
    const double yr = -im[kLast - k] * cosine - re[kLast - k] * sine;
    const double yi = -re[kLast - k] * cosine + im[kLast - k] * sine;
    a[k] = xr - yi;
    a[kLast - k] = xr + yi;
    b[k] = xi + yr;
    b[kLast - k] = yr - xi;
  }
  VrtcIsac_Fftns(1, &kBandLength, a.data(), b.data(), 1, kBandLength);

  const double scale = std::sqrt(kBandLength);
  for (int k = 0; k < kBandLength; ++k) {
    y1[k] = (a[k] * tables.costab1[k] - b[k] * tables.sintab1[k]) * scale;
    y2[k] = (b[k] * tables.costab1[k] + a[k] * tables.sintab1[k]) * scale;
  }
}
