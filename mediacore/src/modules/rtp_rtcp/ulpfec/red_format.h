#pragma once

#include <cstddef>
#include <cstdint>

// RED (RFC 2198). The last block has a header of one byte, its payload type. A block before it has this bit
// in that byte, and then 14 bits of timestamp offset and 10 bits of length.
namespace VoctaRTC::Red {

inline constexpr uint8_t kMoreBlocksBit = 0x80;
inline constexpr size_t kHeaderSize = 1;
inline constexpr size_t kTwoBlocksHeaderSize = 5;
inline constexpr int kLengthBits = 10;
inline constexpr uint32_t kMaxBlockLength = 0x3FF;
inline constexpr uint32_t kMaxTimestampOffset = 0x3FFF;

}  // namespace VoctaRTC::Red
