// Makes the excitation more periodic: each block is drawn a little towards the mean of the three pitch
// periods before it and the three after.
#pragma once

#include "codecs/ilbc/arithmetic.h"

namespace ilbc {

// Returns by how many samples the enhanced excitation lags.
constexpr int EnhancerDelay(const Mode& mode) {
  return mode.frame_ms == 20 ? kSubframeLength : 2 * kSubframeLength;
}

// Replaces a frame's excitation by the enhanced one. Returns its pitch lag, for a concealment to come.
int VrtcIlbcfix_EnhancerInterface(IlbcDecoderRecord& record, Samples excitation);

}  // namespace ilbc
