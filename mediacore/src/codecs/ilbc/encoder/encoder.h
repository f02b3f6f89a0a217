#pragma once

#include <cstdint>
#include <span>

#include "codecs/ilbc/arithmetic.h"

namespace ilbc {

// Returns the bytes of a frame; -1 for another length than 20 or 30 ms, and leaves the record alone.
int VrtcIlbcfix_InitEncode(IlbcEncoderRecord& record, int frame_ms);

// Returns the excitation that a decoder will make of the frame.
FrameSamples VrtcIlbcfix_EncodeImpl(IlbcEncoderRecord& record, ConstSamples speech, std::span<uint8_t> frame);

}  // namespace ilbc
