#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace VoctaRTC {

// Reads bit fields, most significant bit first. An operation that fails leaves the cursor where it was.
class BitBuffer {
 public:
  explicit BitBuffer(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  // Both read at most 32 bits.
  bool PeekBits(uint32_t* value, size_t count) const;
  bool ReadBits(uint32_t* value, size_t count);
  bool ReadUInt8(uint8_t* value);

  bool ConsumeBits(size_t count);
  // Keeps the offset within the byte.
  bool ConsumeBytes(size_t count);

  // The bits 1, 010, 011 and 00100 stand for 0, 1, 2 and 3.
  bool ReadExponentialGolomb(uint32_t* value);

  size_t RemainingBits() const { return bytes_.size() * 8 - position_; }

 private:
  std::span<const uint8_t> bytes_;
  size_t position_ = 0;  // in bits
};

}  // namespace VoctaRTC
