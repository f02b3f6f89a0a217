#pragma once

#include <algorithm>
#include <array>

#include "common_audio/signal_processing/trigonometry.h"

namespace VoctaRTC {

// A window that rises as a sine over `ramp` points, stays at 1 and falls likewise: w[length - i] = w[i]. Used
// before and after a transform, with blocks that overlap by `ramp`, it gives the signal back.
constexpr double SineWindowAt(int i, int length, int ramp) {
  return spl::SineOfTurn(std::min({i, length - i, ramp}) / (4.0 * ramp));
}

template <int kLength, int kRamp>
inline constexpr auto kSineWindow = [] {
  std::array<float, kLength> window{};
  for (int i = 0; i < kLength; ++i) window[i] = static_cast<float>(SineWindowAt(i, kLength, kRamp));
  return window;
}();

// The window for blocks of 128 that overlap by half.
inline constexpr const std::array<float, 128>& kSqrtHanning = kSineWindow<128, 64>;

}  // namespace VoctaRTC
