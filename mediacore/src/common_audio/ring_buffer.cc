#include "common_audio/ring_buffer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

struct RingBuffer {
  char* At(size_t position) const { return data + position * element_size; }

  size_t read_position = 0;
  size_t write_position = 0;
  size_t element_count;
  size_t element_size;
  // The writer is a lap ahead: when the positions are equal, this tells full from empty.
  bool wrapped = false;
  char* data;
};

RingBuffer* Vrtc_CreateBuffer(size_t element_count, size_t element_size) {
  if (element_count == 0 || element_size == 0) return nullptr;
  auto* data = static_cast<char*>(calloc(element_count, element_size));
  if (data == nullptr) return nullptr;
  auto* self = new (std::nothrow)
      RingBuffer{.element_count = element_count, .element_size = element_size, .data = data};
  if (self == nullptr) free(data);
  return self;
}

int Vrtc_InitBuffer(RingBuffer* self) {
  if (self == nullptr) return -1;
  self->read_position = 0;
  self->write_position = 0;
  self->wrapped = false;
  memset(self->data, 0, self->element_count * self->element_size);
  return 0;
}

void Vrtc_FreeBuffer(RingBuffer* self) {
  if (self == nullptr) return;
  free(self->data);
  delete self;
}

size_t Vrtc_WriteBuffer(RingBuffer* self, const void* data, size_t element_count) {
  if (self == nullptr || data == nullptr) return 0;

  const size_t count = std::min(element_count, Vrtc_available_write(self));
  const size_t until_end = self->element_count - self->write_position;
  const auto* source = static_cast<const char*>(data);
  size_t rest = count;
  if (rest > until_end) {
    memcpy(self->At(self->write_position), source, until_end * self->element_size);
    source += until_end * self->element_size;
    rest -= until_end;
    self->write_position = 0;
    self->wrapped = true;
  }
  memcpy(self->At(self->write_position), source, rest * self->element_size);
  self->write_position += rest;
  return count;
}

size_t Vrtc_ReadBuffer(RingBuffer* self, void** data_ptr, void* data, size_t element_count) {
  if (self == nullptr || data == nullptr) return 0;

  const size_t count = std::min(element_count, Vrtc_available_read(self));
  const size_t first_part = std::min(count, self->element_count - self->read_position);
  char* const start = self->At(self->read_position);
  if (data_ptr != nullptr && first_part == count) {
    *data_ptr = start;
  } else {
    memcpy(data, start, first_part * self->element_size);
    memcpy(static_cast<char*>(data) + first_part * self->element_size, self->data,
           (count - first_part) * self->element_size);
    if (data_ptr != nullptr) *data_ptr = data;
  }
  Vrtc_MoveReadPtr(self, static_cast<int>(count));
  return count;
}

int Vrtc_MoveReadPtr(RingBuffer* self, int element_count) {
  if (self == nullptr) return 0;

  const auto readable = static_cast<ptrdiff_t>(Vrtc_available_read(self));
  const auto free_space = static_cast<ptrdiff_t>(Vrtc_available_write(self));
  const auto capacity = static_cast<ptrdiff_t>(self->element_count);
  const ptrdiff_t moved = std::clamp<ptrdiff_t>(element_count, -free_space, readable);

  ptrdiff_t position = static_cast<ptrdiff_t>(self->read_position) + moved;
  if (position > capacity) {
    position -= capacity;
    self->wrapped = false;
  } else if (position < 0) {
    position += capacity;
    self->wrapped = true;
  }
  self->read_position = static_cast<size_t>(position);
  return static_cast<int>(moved);
}

size_t Vrtc_available_read(const RingBuffer* self) {
  if (self == nullptr) return 0;
  const size_t ahead = self->wrapped ? self->element_count : 0;
  return ahead + self->write_position - self->read_position;
}

size_t Vrtc_available_write(const RingBuffer* self) {
  return self == nullptr ? 0 : self->element_count - Vrtc_available_read(self);
}
