#pragma once

#include <cstddef>
#include <cstdint>

// The generic video format: one byte with these bits, then a slice of the frame.
namespace VoctaRTC::RtpFormatGeneric {

inline constexpr size_t kHeaderSize = 1;
inline constexpr uint8_t kKeyFrameBit = 0x01;
inline constexpr uint8_t kFirstPacketBit = 0x02;

}  // namespace VoctaRTC::RtpFormatGeneric
