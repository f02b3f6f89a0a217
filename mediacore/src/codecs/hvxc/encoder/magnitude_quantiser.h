// Quantises the harmonics of a voiced frame.
#pragma once

#include <cstddef>

#include "codecs/hvxc/dimensions.h"
#include "codecs/hvxc/params.h"

namespace hvxc {

// How audible an error of the residual's spectrum is, by bin.
using BinWeights = std::array<float, kBins>;
BinWeights percep_weight_alpha(const Polynomial& alpha);

// What a search was given. The weights are those of squared errors.
template <size_t kLength>
struct Target {
  std::array<float, kLength> values{};
  std::array<float, kLength> weights{};
};

struct QuantisedHarmonics {
  float pitch = 0;  // to half a sample
  EnvelopeIndices indices = {};
  Target<kEnvelopePoints> envelope = {};
  Target<kEnhancedHarmonics> remainder = {};  // what the envelope leaves of the first harmonics
};

QuantisedHarmonics harm_quant(const Harmonics& harmonics, float pitch, const BinWeights& weights,
                              bool enhanced);

}  // namespace hvxc
