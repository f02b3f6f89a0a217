#include "system_wrappers/containers/bit_buffer.h"

namespace VoctaRTC {

bool BitBuffer::PeekBits(uint32_t* value, size_t count) const {
  if (!value || count > 32 || count > RemainingBits()) return false;
  // 32 bits at any offset lie in 5 bytes.
  const size_t end = position_ + count;
  const size_t end_byte = (end + 7) / 8;
  uint64_t bits = 0;
  for (size_t i = position_ / 8; i < end_byte; ++i) bits = bits << 8 | bytes_[i];
  bits >>= end_byte * 8 - end;
  *value = static_cast<uint32_t>(bits & ((uint64_t{1} << count) - 1));
  return true;
}

bool BitBuffer::ReadBits(uint32_t* value, size_t count) {
  return PeekBits(value, count) && ConsumeBits(count);
}

bool BitBuffer::ReadUInt8(uint8_t* value) {
  uint32_t bits;
  if (!value || !ReadBits(&bits, 8)) return false;
  *value = static_cast<uint8_t>(bits);
  return true;
}

bool BitBuffer::ConsumeBits(size_t count) {
  if (count > RemainingBits()) return false;
  position_ += count;
  return true;
}

bool BitBuffer::ConsumeBytes(size_t count) { return count <= RemainingBits() / 8 && ConsumeBits(count * 8); }

bool BitBuffer::ReadExponentialGolomb(uint32_t* value) {
  if (!value) return false;
  const size_t start = position_;
  size_t zeros = 0;
  for (uint32_t bit; PeekBits(&bit, 1) && bit == 0; ++zeros) ConsumeBits(1);
  // The code itself is as many bits again as there were zeros, after a 1.
  if (ReadBits(value, zeros + 1)) {
    --*value;
    return true;
  }
  position_ = start;
  return false;
}

}  // namespace VoctaRTC
