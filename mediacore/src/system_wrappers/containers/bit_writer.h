#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

namespace VoctaRTC {

// Writes bit fields, most significant bit first, as BitBuffer reads them. The rest of a byte that has been
// begun is zero; later bytes aren't touched.
class BitWriter {
 public:
  // `position` continues after so many bits of an earlier writer.
  explicit BitWriter(std::span<uint8_t> bytes, size_t position = 0) : bytes_(bytes), position_(position) {}

  // Writes the `count` low bits of `value`, at most 32, or nothing if they don't fit.
  bool WriteBits(uint32_t value, size_t count) {
    if (count > 32 || count > RemainingBits()) return false;
    while (count > 0) {
      const size_t room = 8 - position_ % 8;
      const size_t taken = std::min(room, count);
      count -= taken;
      const uint32_t bits = (value >> count) & ((1u << taken) - 1);
      uint8_t& byte = bytes_[position_ / 8];
      byte = static_cast<uint8_t>((room == 8 ? 0 : byte) | bits << (room - taken));
      position_ += taken;
    }
    return true;
  }

  size_t WrittenBits() const { return position_; }
  size_t RemainingBits() const { return bytes_.size() * 8 - position_; }

 private:
  std::span<uint8_t> bytes_;
  size_t position_;  // in bits
};

}  // namespace VoctaRTC
