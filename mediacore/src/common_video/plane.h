#pragma once

#include <cstdint>

#include "system_wrappers/containers/aligned_malloc.h"

namespace VoctaRTC {

// One colour plane of a picture: rows of `stride` bytes in an aligned buffer that grows but never shrinks.
// Results are 0, or -1 for a size that isn't positive or when memory is short; the plane is unchanged then.
class Plane {
 public:
  int CreateEmptyPlane(int32_t allocated_size, int32_t stride, int32_t plane_size);
  // Grows the buffer to `new_size` bytes, keeping the picture.
  int MaybeResize(int32_t new_size);

  int Copy(int32_t size, int32_t stride, const uint8_t* buffer);
  int Copy(const Plane& other);
  void Swap(Plane& other);

  // Marks the plane as empty and keeps its buffer.
  void ResetSize() { plane_size_ = 0; }
  bool IsZeroSize() const { return plane_size_ == 0; }

  uint8_t* buffer() { return buffer_.get(); }
  const uint8_t* buffer() const { return buffer_.get(); }
  int32_t allocated_size() const { return allocated_size_; }
  int32_t plane_size() const { return plane_size_; }
  int32_t stride() const { return stride_; }

 private:
  AlignedPtr<uint8_t> buffer_;
  int32_t allocated_size_ = 0;
  int32_t plane_size_ = 0;  // what the picture uses of it
  int32_t stride_ = 0;
};

}  // namespace VoctaRTC
