#include "common_video/plane.h"

#include <algorithm>
#include <utility>

namespace VoctaRTC {

constexpr size_t kBufferAlignment = 64;

int Plane::CreateEmptyPlane(int32_t allocated_size, int32_t stride, int32_t plane_size) {
  if (allocated_size <= 0 || stride <= 0 || plane_size <= 0) return -1;
  if (MaybeResize(std::max(allocated_size, plane_size)) != 0) return -1;
  stride_ = stride;
  plane_size_ = plane_size;
  return 0;
}

int Plane::MaybeResize(int32_t new_size) {
  if (new_size <= 0) return -1;
  if (new_size <= allocated_size_) return 0;

  auto buffer = MakeAligned<uint8_t>(new_size, kBufferAlignment);
  if (!buffer) return -1;
  std::copy_n(buffer_.get(), plane_size_, buffer.get());
  buffer_ = std::move(buffer);
  allocated_size_ = new_size;
  return 0;
}

int Plane::Copy(int32_t size, int32_t stride, const uint8_t* buffer) {
  if (MaybeResize(size) != 0) return -1;
  std::copy_n(buffer, size, buffer_.get());
  plane_size_ = size;
  stride_ = stride;
  return 0;
}

int Plane::Copy(const Plane& other) {
  if (MaybeResize(other.allocated_size_) != 0) return -1;
  std::copy_n(other.buffer_.get(), other.plane_size_, buffer_.get());
  plane_size_ = other.plane_size_;
  stride_ = other.stride_;
  return 0;
}

void Plane::Swap(Plane& other) { std::swap(*this, other); }

}  // namespace VoctaRTC
