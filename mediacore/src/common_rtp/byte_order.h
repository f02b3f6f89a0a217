#pragma once

#include <cstdint>

// Big-endian fields of packets.
namespace VoctaRTC::RtpUtility {

inline void AssignUWord16ToBuffer(uint8_t* buffer, uint16_t value) {
  buffer[0] = static_cast<uint8_t>(value >> 8);
  buffer[1] = static_cast<uint8_t>(value);
}
inline void AssignUWord24ToBuffer(uint8_t* buffer, uint32_t value) {
  buffer[0] = static_cast<uint8_t>(value >> 16);
  AssignUWord16ToBuffer(buffer + 1, static_cast<uint16_t>(value));
}
inline void AssignUWord32ToBuffer(uint8_t* buffer, uint32_t value) {
  buffer[0] = static_cast<uint8_t>(value >> 24);
  AssignUWord24ToBuffer(buffer + 1, value);
}

inline uint16_t BufferToUWord16(const uint8_t* buffer) {
  return static_cast<uint16_t>(buffer[0] << 8 | buffer[1]);
}
inline uint32_t BufferToUWord24(const uint8_t* buffer) {
  return uint32_t{buffer[0]} << 16 | BufferToUWord16(buffer + 1);
}
inline uint32_t BufferToUWord32(const uint8_t* buffer) {
  return uint32_t{buffer[0]} << 24 | BufferToUWord24(buffer + 1);
}

// Bit 0 is the most significant bit of the first byte.
inline bool BufferBit(const uint8_t* buffer, uint64_t bit) { return buffer[bit / 8] & 0x80 >> bit % 8; }
inline void SetBufferBit(uint8_t* buffer, uint64_t bit) { buffer[bit / 8] |= 0x80 >> bit % 8; }

}  // namespace VoctaRTC::RtpUtility
