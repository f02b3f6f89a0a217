#pragma once

#include <complex>
#include <cstddef>
#include <memory>

#include "system_wrappers/containers/aligned_malloc.h"

namespace VoctaRTC {

// Fourier transform of 2^order real samples to 2^(order - 1) + 1 complex bins, and back.
class RealFourier {
 public:
  // Best alignment of the buffers, in bytes.
  static constexpr int kFftBufferAlignment = 32;

  static std::unique_ptr<RealFourier> Create(int order);

  // The smallest order whose length is at least `length`.
  static int FftOrder(size_t length);
  static size_t FftLength(int order);
  static size_t ComplexLength(int order);

  // Arrays at the best alignment; their values are not set.
  static AlignedPtr<float> AllocRealBuffer(int count);
  static AlignedPtr<std::complex<float>> AllocCplxBuffer(int count);

  virtual ~RealFourier() = default;

  // dest[k] = sum of src[t] * e^(-2 pi i k t / length). `src` and `dest` must not overlap.
  virtual void Forward(const float* src, std::complex<float>* dest) const = 0;
  // The exact inverse, scaling included.
  virtual void Inverse(const std::complex<float>* src, float* dest) const = 0;
  virtual int order() const = 0;
};

}  // namespace VoctaRTC
