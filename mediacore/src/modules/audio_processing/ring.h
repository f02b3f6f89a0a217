#pragma once

#include <memory>
#include <span>

#include "common_audio/ring_buffer.h"

namespace VoctaRTC {

// A RingBuffer with its type and its owner.
template <typename T>
class Ring {
 public:
  explicit Ring(size_t capacity) : buffer_(Vrtc_CreateBuffer(capacity, sizeof(T)), Vrtc_FreeBuffer) {}

  // Empties the ring; what Move can take back then is zeros. Returns false if there was no memory for it.
  bool Clear() { return Vrtc_InitBuffer(buffer_.get()) == 0; }
  // Both move as many values as there are, or as there is room for.
  void Write(std::span<const T> values) { Vrtc_WriteBuffer(buffer_.get(), values.data(), values.size()); }
  void Read(std::span<T> values) { Vrtc_ReadBuffer(buffer_.get(), nullptr, values.data(), values.size()); }
  // Skips, or with a negative count takes back. Returns how far it got.
  int Move(int count) { return Vrtc_MoveReadPtr(buffer_.get(), count); }

  int size() const { return static_cast<int>(Vrtc_available_read(buffer_.get())); }
  bool full() const { return Vrtc_available_write(buffer_.get()) == 0; }

 private:
  std::unique_ptr<RingBuffer, void (*)(RingBuffer*)> buffer_;
};

}  // namespace VoctaRTC
