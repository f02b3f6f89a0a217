#pragma once

#include "codecs/ilbc/arithmetic.h"

namespace ilbc {

struct EncoderFilters {
  Filters synthesis;  // as the decoder will have them
  Filters weighting;  // errors are weighted by 1 / A(z) of these
};

// Analyses a frame after the high-pass, and sets the parameters' lsf_indices.
EncoderFilters VrtcIlbcfix_LpcEncode(ConstSamples frame, IlbcEncoderRecord& record,
                                     IlbcFrameParameters& parameters);

}  // namespace ilbc
