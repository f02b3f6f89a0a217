#include "common_audio/window_generator.h"

#include <cmath>
#include <numbers>

#include "system_wrappers/logging/checks.h"

namespace VoctaRTC {
namespace {

// The modified Bessel function of order 0, as a polynomial of (x / 3.75)^2.
double BesselI0(double y) {
  return 1 + y * (3.5156229 +
                  y * (3.0899425 + y * (1.2067492 + y * (0.2659732 + y * (0.0360768 + y * 0.0045813)))));
}

}  // namespace

void WindowGenerator::Hanning(int length, float* window) {
  VRTC_CHECK_GT(length, 1);
  VRTC_CHECK(window != NULL);
  for (int i = 0; i < length; ++i) {
    const float phase =
        2 * std::numbers::pi_v<float> * static_cast<float>(i) / static_cast<float>(length - 1);
    window[i] = 0.5f * (1 - std::cos(phase));
  }
}

void WindowGenerator::KaiserBesselDerived(float alpha, size_t length, float* window) {
  VRTC_CHECK_GT(length, 1U);
  VRTC_CHECK(window != NULL);

  const size_t half = (length + 1) / 2;
  const double scale = std::numbers::pi * alpha / 3.75;
  double sum = 0;
  for (size_t i = 0; i <= half; ++i) {
    const double r = 4.0 * static_cast<double>(i) / static_cast<double>(length) - 1;
    // 1 - r^2 may end a little below 0, which the polynomial allows.
    sum += BesselI0(scale * scale * (1 - r * r));
    window[i] = static_cast<float>(sum);
  }
  for (size_t i = 0; i < half; ++i) {
    window[i] = static_cast<float>(std::sqrt(window[i] / sum));
    window[length - 1 - i] = window[i];
  }
}

}  // namespace VoctaRTC
