#pragma once

#include <cstdint>
#include <span>

#include "codecs/oqta/format/range_coder.h"

namespace oqta {

// The quantised excitation of a frame, in blocks of 16: how many pulses each block has, how they are spread
// (by halving the block again and again), and their signs. A block with too many pulses is coded without its
// lowest bits, which follow.
void OQTA_encode_pulses(RangeCoder& coder, int signal_type, int offset_type, std::span<const int8_t> pulses);
void OQTA_decode_pulses(RangeCoder& coder, int signal_type, int offset_type, std::span<int16_t> pulses);

}  // namespace oqta
