/*
 * Picks the transform's implementation and derives lengths and aligned buffers for its callers.
 */
#include "common_audio/real_fourier.h"

#include <bit>

#include "common_audio/real_fourier_ooura.h"
#include "system_wrappers/logging/checks.h"

namespace VoctaRTC {

std::unique_ptr<RealFourier> RealFourier::Create(int order) {
  return std::make_unique<RealFourierOoura>(order);
}

int RealFourier::FftOrder(size_t length) {
  VRTC_CHECK_GT(length, 0U);
  // Taking 1 off first keeps exact powers from rounding up: 128 gives the width of 127, 7, and 129
  // gives 8. Length 1 gives order 0.
  return static_cast<int>(std::bit_width(length - 1));
}

size_t RealFourier::FftLength(int order) {
  VRTC_CHECK_GE(order, 0);
  return size_t{1} << order;
}

// Both end bins count: order 7 has bins 0 to 64.
size_t RealFourier::ComplexLength(int order) { return FftLength(order) / 2 + 1; }

AlignedPtr<float> RealFourier::AllocRealBuffer(int count) {
  return MakeAligned<float>(count, kFftBufferAlignment);
}

AlignedPtr<std::complex<float>> RealFourier::AllocCplxBuffer(int count) {
  return MakeAligned<std::complex<float>>(count, kFftBufferAlignment);
}

}  // namespace VoctaRTC
