#include "common_audio/real_fourier_ooura.h"

#include "system_wrappers/logging/checks.h"

namespace VoctaRTC {
namespace {

int CheckedOrder(int fft_order) {
  VRTC_CHECK_GE(fft_order, 1);
  return fft_order;
}

}  // namespace

RealFourierOoura::RealFourierOoura(int fft_order)
    : order_(CheckedOrder(fft_order)), length_(FftLength(order_)), plan_(FourierPlan::OfLength(length_)) {}

void RealFourierOoura::Forward(const float* src, std::complex<float>* dest) const {
  plan_.Forward(src, reinterpret_cast<float*>(dest), -1);
  dest[length_ / 2] = dest[0].imag();  // where the packed form keeps it
  dest[0] = dest[0].real();
}

void RealFourierOoura::Inverse(const std::complex<float>* src, float* dest) const {
  const float scale = 2 / static_cast<float>(length_);
  plan_.Inverse(reinterpret_cast<const float*>(src), src[0].real(), src[length_ / 2].real(), -1, scale, dest);
}

}  // namespace VoctaRTC
