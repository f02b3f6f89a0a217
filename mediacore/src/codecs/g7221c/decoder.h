#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/g7221c/transform.h"

namespace g7221c {

// The signs of the noise that fills what wasn't sent.
class NoiseGenerator {
 public:
  int16_t Next() {
    auto sum = static_cast<int16_t>(seeds_[0] + seeds_[3]);  // wraps: saturated, it would stick at the top
    if (sum < 0) ++sum;
    seeds_ = {sum, seeds_[0], seeds_[1], seeds_[2]};
    return sum;
  }

 private:
  std::array<int16_t, 4> seeds_ = {1, 1, 1, 1};
};

// Turns frames into spectra. A bad frame repeats the one before; a second in a row is silence.
class Decoder {
 public:
  Spectrum decoder(std::span<const uint8_t> frame, int regions);

 private:
  NoiseGenerator noise_;
  Spectrum previous_;
};

}  // namespace g7221c
