/*
 * Reads and writes runs of bits at any position in a heap buffer. A stream holds only a pointer to
 * its buffer, a direction and a position, so the buffer must outlive it and stay in place. Reads
 * pass through BsGetBit, which stops at the buffer's bit_count, and writes to a stream through
 * BsPutBit, which stops at its size and moves bit_count along.
 */
#include "codecs/hvxc/bitstream.h"

#include <algorithm>
#include <span>

#include "codecs/hvxc/messages.h"
#include "system_wrappers/containers/bit_buffer.h"
#include "system_wrappers/containers/bit_writer.h"

namespace hvxc {
namespace {

std::span<uint8_t> Bytes(const BsBitBuffer& buffer) { return {buffer.data.get(), (buffer.size + 7) / 8}; }

// Reads `count` bits and hands them to put(value, bits), a byte at a time.
int CopyBits(BsBitStream& from, size_t count, const auto& put) {
  // 20 bits go as 8, 8 and 4. A failure ends the copy, but what was already put stays.
  while (count > 0) {
    const int bits = static_cast<int>(std::min<size_t>(count, 8));
    uint32_t value;
    if (BsGetBit(from, &value, bits) || !put(value, bits)) return 1;
    count -= bits;
  }
  return 0;
}

template <typename T>
int GetInto(BsBitStream& stream, T* value, int count) {
  uint32_t bits;
  // On failure the caller's value is left as it was.
  if (BsGetBit(stream, &bits, count)) return 1;
  *value = static_cast<T>(bits);
  return 0;
}

}  // namespace

BsBitBuffer BsAllocBuffer(size_t bits) {
  BsBitBuffer buffer;
  if (CommonFreeAlloc(buffer.data, (bits + 7) / 8)) {
    buffer.size = bits;
  } else {
    CommonExit(1, "BsAllocBuffer: memory allocation error (buffer)");
  }
  return buffer;
}

void BsSetBufferBit(BsBitBuffer& buffer, size_t bit_count) {
  buffer.bit_count = std::min(bit_count, buffer.size);
}

BsBitStream BsOpenBufferWrite(BsBitBuffer& buffer) {
  buffer.bit_count = 0;
  return {.buffer = &buffer, .writing = true};
}

void BsCloseRemove(BsBitStream& stream, bool remove) {
  // Moves the unread bits to the front: with 80 bits held and 40 read, the last 40 become the
  // whole contents. Copying onto itself works because each byte is read before it is written, and
  // the writer stays behind the reader.
  if (remove && !stream.writing && stream.current_bit > 0) {
    BsGetBuffer(stream, *stream.buffer, stream.buffer->bit_count - stream.current_bit);
  }
  stream = {};
}

int BsGetBit(BsBitStream& stream, uint32_t* value, int count) {
  if (stream.writing) return CommonExit(1, "BsGetBit: stream not in read mode");
  // Has to come before the sum below, where a negative count would wrap around in the unsigned
  // position.
  if (count < 0 || count > 32) return CommonExit(1, "BsGetBit: number of bits out of range (%d)", count);
  if (stream.current_bit + count > stream.buffer->bit_count) {
    CommonWarning("BsReadByte: not enough bits left in stream");
    CommonWarning("BsGetBit: error reading bit stream");
    return 1;
  }
  VoctaRTC::BitBuffer reader(Bytes(*stream.buffer));
  reader.ConsumeBits(stream.current_bit);
  reader.ReadBits(value, count);
  stream.current_bit += count;
  return 0;
}

int BsGetBitChar(BsBitStream& stream, uint8_t* value, int count) {
  // Keeps the narrowing to a byte in GetInto from losing bits.
  if (count > 8) return CommonExit(1, "BsGetBitChar: number of bits out of range (%d)", count);
  return GetInto(stream, value, count);
}

int BsGetBitInt(BsBitStream& stream, int* value, int count) {
  if (count > 16) return CommonExit(1, "BsGetBitInt: number of bits out of range (%d)", count);
  return GetInto(stream, value, count);
}

int BsGetBuffer(BsBitStream& stream, BsBitBuffer& buffer, size_t count) {
  VoctaRTC::BitWriter writer(Bytes(buffer));
  if (CopyBits(stream, count, [&](uint32_t value, int bits) { return writer.WriteBits(value, bits); }))
    return 1;
  // Set last, because a copy within one buffer still checks its reads against the old count.
  buffer.bit_count = count;
  return 0;
}

int BsPutBit(BsBitStream& stream, uint32_t value, int count) {
  if (!stream.writing) return CommonExit(1, "BsPutBit: stream not in write mode");
  if (count < 0 || count > 32) return CommonExit(1, "BsPutBit: number of bits out of range (%d)", count);
  // Widened because a 32-bit value can't be shifted by 32. The value 5 fails with 2 bits, as 5 >>
  // 2 is 1, and passes with 3.
  if (uint64_t{value} >> count) {
    return CommonExit(1, "BsPutBit: data requires more than %d bits (0x%lx)", count,
                      static_cast<unsigned long>(value));
  }
  if (stream.current_bit + count > stream.buffer->size) {
    CommonWarning("BsWriteByte: not enough bits left in buffer");
    CommonWarning("BsPutBit: error writing bit stream");
    return 1;
  }
  VoctaRTC::BitWriter(Bytes(*stream.buffer), stream.current_bit).WriteBits(value, count);
  stream.current_bit += count;
  stream.buffer->bit_count = stream.current_bit;
  return 0;
}

int BsPutBuffer(BsBitStream& stream, BsBitBuffer& buffer) {
  if (stream.buffer == &buffer) return CommonExit(1, "BsPutBuffer: can not put a buffer into its own stream");
  BsBitStream source = BsOpenBufferRead(buffer);
  return CopyBits(source, buffer.bit_count,
                  [&](uint32_t value, int bits) { return BsPutBit(stream, value, bits) == 0; });
}

}  // namespace hvxc
