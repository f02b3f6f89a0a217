#pragma once

#include "codecs/ilbc/arithmetic.h"

namespace ilbc {

using EnhancerBlock = std::array<int16_t, kEnhancerBlockLength>;
using Periods = std::array<int16_t, kEnhancerBlocks>;  // Q2, one for each block of the buffer

// The samples of the buffer from `start` on, enhanced. Their energy stays, and at most 5 % of it is change.
EnhancerBlock VrtcIlbcfix_Enhancer(ConstSamples buffer, int start, const Periods& periods);

}  // namespace ilbc
