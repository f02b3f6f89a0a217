#pragma once

#include <cstdint>
#include <span>

#include "codecs/ilbc/arithmetic.h"

namespace ilbc {

// Returns the samples of a frame; -1 for another length than 20 or 30 ms, and leaves the record alone.
int VrtcIlbcfix_InitDecode(IlbcDecoderRecord& record, int frame_ms, bool enhancer_on);

// An empty `frame` is a lost one. That and a frame that no encoder can have made are concealed.
void VrtcIlbcfix_DecodeImpl(IlbcDecoderRecord& record, std::span<const uint8_t> frame, Samples speech);

}  // namespace ilbc
