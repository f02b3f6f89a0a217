// A frame's bits, in three classes of falling importance. The last bit marks a frame as empty.
#pragma once

#include <cstdint>
#include <span>

#include "codecs/ilbc/records.h"

namespace ilbc {

// `frame` has the mode's frame_bytes.
void VrtcIlbcfix_PackBits(const Mode& mode, const IlbcFrameParameters& parameters, std::span<uint8_t> frame);
// Returns whether the frame is marked as empty.
bool VrtcIlbcfix_UnpackBits(const Mode& mode, std::span<const uint8_t> frame,
                            IlbcFrameParameters& parameters);

// Converts in place between a frame and its 16-bit words on this host. The two above work on bytes and don't
// need it.
void VrtcIlbcfix_SwapBytes(std::span<uint8_t> frame);

// The second and third stage of the first whole subframe search half of the vectors, and number them in 7
// bits.
void VrtcIlbcfix_IndexConvEnc(IlbcFrameParameters& parameters);
void VrtcIlbcfix_IndexConvDec(IlbcFrameParameters& parameters);

}  // namespace ilbc
