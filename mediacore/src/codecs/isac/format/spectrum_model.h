// An all-pole model of how a quantised spectrum's power varies with frequency. It is sent before the values
// and gives each its distribution, so every step is exact to the bit; sums wrap.
#pragma once

#include <array>
#include <cstdint>

#include "codecs/isac/format/range_coder.h"

namespace isac {

struct ModelSymbols {
  std::array<int, kArOrder> reflections = {};
  int gain = 0;
};

using Powers = std::array<uint32_t, kEnvelopeLength>;        // Q14
using InversePowers = std::array<int32_t, kEnvelopeLength>;  // Q16
using Envelope = std::array<uint16_t, kEnvelopeLength>;      // Q8

// The model's gain (Q10) from the energy of its residual, which has been shifted left by `shift`. The two
// encoders differ in this.
using GainRule = int32_t (*)(int32_t energy, int shift);

ModelSymbols FitModel(const Powers& powers, GainRule gain_rule);

// The reflections and the gain can be written and read apart, or one after the other as the whole model. A
// negative result is a failure.
int WriteReflections(const ModelSymbols& model, IsacBitStream& stream);
int ReadReflections(IsacBitStream& stream, ModelSymbols& model);
int WriteModelGain(const ModelSymbols& model, IsacBitStream& stream);
int ReadModelGain(IsacBitStream& stream, ModelSymbols& model);
int WriteModel(const ModelSymbols& model, IsacBitStream& stream);
int ReadModel(IsacBitStream& stream, ModelSymbols& model);

InversePowers FindInvArSpec(const ModelSymbols& model);
// The square roots, of which none is 0.
Envelope EnvelopeOf(const InversePowers& inverse_powers);

}  // namespace isac
