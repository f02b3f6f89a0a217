// Makes samples of a payload, or of the lack of one.
#pragma once

#include "codecs/isac/fixed/concealment.h"
#include "codecs/isac/fixed/signal/filterbank.h"
#include "codecs/isac/fixed/signal/lattice.h"
#include "codecs/isac/fixed/signal/pitch_filter.h"

namespace isacfix {

struct IsacFixDecoderState {
  SynthesisLatticeState low_lattice = {};
  SynthesisLatticeState high_lattice = {};
  PostFilterbank filterbank;
  IsacFixPitchFilterState pitch_filter;
  IsacFixPlcState concealment;
};

// Writes `count` samples, 480 or 960. Returns the length of the stream or a negated error.
int DecodeStream(IsacBitStream& stream, IsacFixDecoderState& decoder, int16_t* out, int16_t& count);

// Writes 480 samples.
void VrtcIsacfix_DecodePlcImpl(IsacFixDecoderState& decoder, int16_t* out);

}  // namespace isacfix
