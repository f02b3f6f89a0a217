#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace VoctaRTC {

// The samples of one channel. Memory is kept for reuse, and taking samples from the front moves none.
// Positions beyond the end mean the end. Samples that are passed in must not be the vector's own.
class AudioVector {
 public:
  explicit AudioVector(size_t size = 0) : storage_(size), end_(size) {}

  size_t Size() const { return end_ - begin_; }
  bool Empty() const { return end_ == begin_; }
  int16_t& operator[](size_t index) { return storage_[begin_ + index]; }
  const int16_t& operator[](size_t index) const { return storage_[begin_ + index]; }
  std::span<int16_t> Samples() { return {storage_.data() + begin_, Size()}; }
  std::span<const int16_t> Samples() const { return {storage_.data() + begin_, Size()}; }

  void Clear() { begin_ = end_ = 0; }
  void PushFront(std::span<const int16_t> samples) { InsertAt(samples, 0); }
  void PushBack(std::span<const int16_t> samples);
  void PopFront(size_t length);
  void PopBack(size_t length);
  // Appends zeros.
  void Extend(size_t length);
  void InsertAt(std::span<const int16_t> samples, size_t position);
  void InsertZerosAt(size_t length, size_t position);
  // Grows when the samples reach past the end.
  void OverwriteAt(std::span<const int16_t> samples, size_t position);
  // Appends the samples, of which the first `fade_length` are mixed into the end of this vector.
  void CrossFade(std::span<const int16_t> samples, size_t fade_length);

 private:
  // Makes room for `length` samples of any value behind the end, and returns them.
  std::span<int16_t> Grow(size_t length);
  // Does the same at a position.
  std::span<int16_t> Open(size_t length, size_t position);

  std::vector<int16_t> storage_;
  size_t begin_ = 0;
  size_t end_ = 0;
};

}  // namespace VoctaRTC
