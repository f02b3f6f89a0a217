// The start state: the strongest part of the residual, coded sample by sample.
#pragma once

#include "codecs/ilbc/encoder/lpc_encode.h"

namespace ilbc {

// Sets start_block and state_at_start.
void PlaceStartState(const Mode& mode, ConstSamples residual, IlbcFrameParameters& parameters);

// Sets state_scale_index and state_levels for the residual of the place chosen.
void VrtcIlbcfix_StateSearch(ConstSamples state, const EncoderFilters& filters,
                             IlbcFrameParameters& parameters);

}  // namespace ilbc
