#pragma once

#include <cstdint>

#include "codecs/oqta/signal/fixed_point.h"

namespace oqta {

// One step of the first-order all-pass (c + z^-1) / (1 + c z^-1). Two of them with different coefficients,
// each fed every other sample, delay alike in the lower half band and opposite in the upper one: their sum
// and difference split the band.
inline int32_t AllPass(int32_t& state, int32_t input, int32_t coefficient_Q16) {
  const int32_t step = mulww(input - state, coefficient_Q16);
  const int32_t output = state + step;
  state = input + step;
  return output;
}

}  // namespace oqta
