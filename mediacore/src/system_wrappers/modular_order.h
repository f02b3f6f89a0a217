#pragma once

#include <concepts>
#include <limits>

namespace VoctaRTC {

// Sequence numbers and timestamps wrap around: the one less than half the range ahead is the newer.
template <std::unsigned_integral T>
constexpr bool IsNewer(T a, T b) {
  return a != b && static_cast<T>(a - b) <= std::numeric_limits<T>::max() / 2;
}

}  // namespace VoctaRTC
