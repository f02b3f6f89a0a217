#pragma once

#include <cmath>
#include <cstdint>

namespace hvxc {

// The decoder's random numbers.
class Random {
 public:
  static constexpr int32_t kMax = 0x7FFFFFFF;

  // With a positive `period`, the sequence begins again after so many draws.
  void random1init(uint64_t seed, int period) {
    state_ = start_ = seed + 1;
    period_ = period;
    draws_ = 0;
  }

  // Returns 0 to kMax.
  int32_t random1() {
    if (period_ > 0 && draws_++ == period_) {
      state_ = start_;
      draws_ = 1;
    }
    state_ = state_ * 1103515245 + 12345;
    return static_cast<int32_t>(state_ & kMax);
  }

  // Returns a normally distributed number of variance 1, made by the polar method.
  float get_gaussian() {
    for (;;) {
      const double u = Uniform();
      const double v = Uniform();
      const float square = static_cast<float>(u * u + v * v);
      if (square <= 1) return static_cast<float>(u) * std::sqrt(-2 * std::log(square) / square);
    }
  }

 private:
  // Returns -1 to 1, and never 0, as kMax is odd.
  double Uniform() { return random1() * (2.0 / kMax) - 1; }

  uint64_t start_ = 1;
  uint64_t state_ = 1;
  int period_ = 0;
  int draws_ = 0;
};

}  // namespace hvxc
