#pragma once

#include <cstdint>
#include <span>

#include "codecs/g7221c/categories.h"
#include "codecs/g7221c/transform.h"

namespace g7221c {

// What the encoder decided for a frame.
struct Allocation {
  PerRegion powers{};
  PerRegion categories{};
  int control = 0;
};

// Fills `frame`, whose length follows from the bit rate, with the first `regions` of the spectrum.
Allocation encoder(const Spectrum& spectrum, int regions, std::span<uint8_t> frame);

using Magnitudes = std::array<uint8_t, kRegionLength>;
Magnitudes QuantiseRegion(const Spectrum& spectrum, int region, int power, int category);

}  // namespace g7221c
