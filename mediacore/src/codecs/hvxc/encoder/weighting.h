#pragma once

#include <array>

#include "codecs/hvxc/filters.h"

namespace hvxc {

// The start of the impulse response of A(z / 0.9) / A(z / 0.4): errors under a formant are masked.
template <size_t kLength>
std::array<float, kLength> SpectralWeightingFilter(const Polynomial& a) {
  std::array<float, kLength> response{};
  std::ranges::copy(Expanded(a, 0.9f), response.begin());
  AllPole().Run(Expanded(a, 0.4f), response);
  return response;
}

}  // namespace hvxc
