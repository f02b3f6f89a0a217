// Buffers of bits and streams over them, most significant bit first. Only BsAllocBuffer allocates. Results
// are 0, or 1 after a message.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace hvxc {

struct BsBitBuffer {
  std::unique_ptr<uint8_t[]> data;
  size_t bit_count = 0;
  size_t size = 0;  // in bits
};

struct BsBitStream {
  BsBitBuffer* buffer = nullptr;
  bool writing = false;
  size_t current_bit = 0;
};

// If there is no memory, the buffer has size 0.
BsBitBuffer BsAllocBuffer(size_t bits);
inline void BsFreeBuffer(BsBitBuffer& buffer) { buffer = {}; }
inline size_t BsBufferNumBit(const BsBitBuffer& buffer) { return buffer.bit_count; }
inline uint8_t* BsGetBufferAddr(BsBitBuffer& buffer) { return buffer.data.get(); }
// Says how many bits the buffer holds. More than its size count as its size.
void BsSetBufferBit(BsBitBuffer& buffer, size_t bit_count);

inline BsBitStream BsOpenBufferRead(BsBitBuffer& buffer) { return {.buffer = &buffer}; }
// Empties the buffer.
BsBitStream BsOpenBufferWrite(BsBitBuffer& buffer);
// With `remove`, the bits that have been read leave the buffer.
void BsCloseRemove(BsBitStream& stream, bool remove);
inline void BsClose(BsBitStream& stream) { BsCloseRemove(stream, false); }
inline size_t BsCurrentBit(const BsBitStream& stream) { return stream.current_bit; }

// These read at most 32, 8 and 16 bits.
int BsGetBit(BsBitStream& stream, uint32_t* value, int count);
int BsGetBitChar(BsBitStream& stream, uint8_t* value, int count);
int BsGetBitInt(BsBitStream& stream, int* value, int count);
// Replaces the contents of `buffer`, which may be the stream's own.
int BsGetBuffer(BsBitStream& stream, BsBitBuffer& buffer, size_t count);

int BsPutBit(BsBitStream& stream, uint32_t value, int count);
int BsPutBuffer(BsBitStream& stream, BsBitBuffer& buffer);

}  // namespace hvxc
