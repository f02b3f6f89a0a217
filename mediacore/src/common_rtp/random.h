#pragma once

#include <cstdint>
#include <random>

namespace VoctaRTC {

// Draws numbers for SSRCs, first sequence numbers and padding. The C library's generator belongs to the
// application.
inline uint32_t random_32() {
  thread_local std::mt19937 generator{std::random_device{}()};
  return static_cast<uint32_t>(generator());
}

}  // namespace VoctaRTC
