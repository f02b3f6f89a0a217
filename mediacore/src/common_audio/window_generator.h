#pragma once

#include <cstddef>

namespace VoctaRTC {

class WindowGenerator {
 public:
  static void Hanning(int length, float* window);
  // Power-complementary: w[i]^2 + w[i + length / 2]^2 = 1 for an even length.
  static void KaiserBesselDerived(float alpha, size_t length, float* window);
};

}  // namespace VoctaRTC
