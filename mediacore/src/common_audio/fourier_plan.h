#pragma once

#include <cstddef>
#include <vector>

namespace VoctaRTC {

// The tables and steps of a Fourier transform of one length, made once and shared by all who use that length.
//
// Spectra are packed into as many floats as there are samples: R[0], R[length / 2], then the real and
// imaginary parts of bins 1 to length / 2 - 1. `sign` is that of the exponent: -1 is the usual definition.
// All transforms may work in place.
class FourierPlan {
 public:
  // `length` is a power of two, at least 2.
  static const FourierPlan& OfLength(size_t length);

  void Forward(const float* samples, float* spectrum, float sign) const;

  // The samples times `scale` * length / 2. The first two values of the packed spectrum are given apart and
  // not read from it.
  void Inverse(const float* spectrum, float first, float middle, float sign, float scale,
               float* samples) const;

 private:
  // One step of the complex transform of points() values: `groups` * `stride` transforms of `radix` values
  // each.
  struct Pass {
    int radix;
    size_t groups;
    size_t stride;
    std::vector<float> twiddles;
  };
  struct Kernel;

  explicit FourierPlan(size_t length);
  size_t points() const { return length_ / 2; }

  const size_t length_;
  std::vector<Pass> passes_;
  // -i/2 * e^(-2 pi i k / length) for k up to length / 4: joins the transforms of the even and the odd
  // samples.
  std::vector<float> join_re_;
  std::vector<float> join_im_;
};

}  // namespace VoctaRTC
