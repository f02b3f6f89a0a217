#pragma once

#include <cstddef>

// First-in first-out buffer of equal-sized elements. Not thread-safe.
struct RingBuffer;

// Returns null when a size is 0 or memory is short. Call Vrtc_InitBuffer before use.
RingBuffer* Vrtc_CreateBuffer(size_t element_count, size_t element_size);
// Empties and zeroes the buffer. Returns 0, or -1 for null.
int Vrtc_InitBuffer(RingBuffer* self);
void Vrtc_FreeBuffer(RingBuffer* self);

// Writes as many elements as there is room for and returns their number.
size_t Vrtc_WriteBuffer(RingBuffer* self, const void* data, size_t element_count);

// Reads up to `element_count` elements and returns their number. Without `data_ptr` they are copied to
// `data`. With it, they are copied only when they wrap, and *data_ptr tells where they are: in `data`, or
// inside the buffer, valid until the next write.
size_t Vrtc_ReadBuffer(RingBuffer* self, void** data_ptr, void* data, size_t element_count);

// Skips elements, or with a negative count takes back what was read, as far as it is there. Returns the
// signed number of elements moved.
int Vrtc_MoveReadPtr(RingBuffer* self, int element_count);

size_t Vrtc_available_read(const RingBuffer* self);
size_t Vrtc_available_write(const RingBuffer* self);
