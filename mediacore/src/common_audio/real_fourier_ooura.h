#pragma once

#include <complex>
#include <cstddef>

#include "common_audio/fourier_plan.h"
#include "common_audio/real_fourier.h"

namespace VoctaRTC {

// The transform of Vrtc_rdft with unpacked spectra and the usual sign.
class RealFourierOoura : public RealFourier {
 public:
  explicit RealFourierOoura(int fft_order);

  void Forward(const float* src, std::complex<float>* dest) const override;
  void Inverse(const std::complex<float>* src, float* dest) const override;
  int order() const override { return order_; }

 private:
  const int order_;
  const size_t length_;
  const FourierPlan& plan_;
};

}  // namespace VoctaRTC
