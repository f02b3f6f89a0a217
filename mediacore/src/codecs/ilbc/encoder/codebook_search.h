#pragma once

#include "codecs/ilbc/excitation.h"

namespace ilbc {

// Sets the three codebook and gain indices that bring the block's vector nearest to its samples.
void VrtcIlbcfix_CbSearch(const Block& block, const Filter& weighting, IlbcFrameParameters& parameters);

}  // namespace ilbc
