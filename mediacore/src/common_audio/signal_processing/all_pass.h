// The all-pass sections from which the half-band filters and the two-band split are built.
#pragma once

#include <array>
#include <cstdint>

#include "common_audio/signal_processing/fixed_point.h"

namespace spl {

// Three first-order all-pass sections in a row, each y[n] = x[n-1] + c (x[n] - y[n-1]). A section's last
// output is the next one's last input, so four words hold the memory: the last input and the last outputs.
//
// kMultiply(section, difference, c) is the rounding product. Values take 64 bits on the way: a clipped signal
// swings further than 32 bits reach.
template <auto kMultiply, typename Coefficients>
class AllPassCascade {
 public:
  AllPassCascade(const Coefficients& coefficients, const std::array<int32_t, 4>& memory)
      : coefficients_(coefficients), memory_{memory[0], memory[1], memory[2], memory[3]} {}

  int64_t Next(int64_t x) {
    for (int section = 0; section < 3; ++section) {
      const int64_t difference = x - memory_[section + 1];
      const int64_t y = memory_[section] + kMultiply(section, difference, coefficients_[section]);
      memory_[section] = x;
      x = y;
    }
    return memory_[3] = x;
  }

  int64_t last_input() const { return memory_[0]; }
  int32_t memory(int i) const { return Sat32(memory_[i]); }

 private:
  const Coefficients coefficients_;
  std::array<int64_t, 4> memory_;
};

}  // namespace spl
