#include "common_video/i420_video_frame.h"

#include <limits>
#include <utility>

namespace VoctaRTC {
namespace {

// Returns 0, which no plane accepts, when the size leaves 32 bits.
int32_t PlaneSize(int stride, int rows) {
  const int64_t size = int64_t{stride} * rows;
  return size > std::numeric_limits<int32_t>::max() ? 0 : static_cast<int32_t>(size);
}

}  // namespace

int I420VideoFrame::CheckDimensions(int width, int height, int stride_y, int stride_u, int stride_v) const {
  const int half_width = width / 2 + width % 2;
  return width < 1 || height < 1 || stride_y < width || stride_u < half_width || stride_v < half_width ? -1
                                                                                                       : 0;
}

int I420VideoFrame::CreateEmptyFrame(int width, int height, int stride_y, int stride_u, int stride_v) {
  if (CheckDimensions(width, height, stride_y, stride_u, stride_v) != 0) return -1;

  const int half_height = height / 2 + height % 2;
  const std::array<int, 3> strides = {stride_y, stride_u, stride_v};
  const std::array<int32_t, 3> sizes = {PlaneSize(stride_y, height), PlaneSize(stride_u, half_height),
                                        PlaneSize(stride_v, half_height)};
  for (size_t i = 0; i < planes_.size(); ++i) {
    if (planes_[i].MaybeResize(sizes[i]) != 0) return -1;
  }
  for (size_t i = 0; i < planes_.size(); ++i) planes_[i].CreateEmptyPlane(sizes[i], strides[i], sizes[i]);
  width_ = width;
  height_ = height;
  timestamp_ = 0;
  render_time_ms_ = 0;
  source_time_ms_ = 0;
  texture_.context = nullptr;
  return 0;
}

int I420VideoFrame::CreateFrame(int size_y, const uint8_t* buffer_y, int size_u, const uint8_t* buffer_u,
                                int size_v, const uint8_t* buffer_v, int width, int height, int stride_y,
                                int stride_u, int stride_v) {
  if (size_y <= 0 || size_u <= 0 || size_v <= 0 ||
      CheckDimensions(width, height, stride_y, stride_u, stride_v) != 0) {
    return -1;
  }
  if (planes_[kYPlane].Copy(size_y, stride_y, buffer_y) != 0 ||
      planes_[kUPlane].Copy(size_u, stride_u, buffer_u) != 0 ||
      planes_[kVPlane].Copy(size_v, stride_v, buffer_v) != 0) {
    return -1;
  }
  width_ = width;
  height_ = height;
  return 0;
}

int I420VideoFrame::CopyFrame(const I420VideoFrame& other) {
  const auto& [y, u, v] = other.planes_;
  const int result =
      CreateFrame(y.allocated_size(), y.buffer(), u.allocated_size(), u.buffer(), v.allocated_size(),
                  v.buffer(), other.width_, other.height_, y.stride(), u.stride(), v.stride());
  if (result != 0) return result;
  texture_ = other.texture_;
  timestamp_ = other.timestamp_;
  render_time_ms_ = other.render_time_ms_;
  source_time_ms_ = other.source_time_ms_;
  rotation_ = other.rotation_;
  reference_status_ = other.reference_status_;
  return 0;
}

void I420VideoFrame::SwapFrame(I420VideoFrame* other) {
  std::swap(planes_, other->planes_);
  std::swap(texture_, other->texture_);
  std::swap(width_, other->width_);
  std::swap(height_, other->height_);
  std::swap(timestamp_, other->timestamp_);
  std::swap(render_time_ms_, other->render_time_ms_);
  std::swap(source_time_ms_, other->source_time_ms_);
  std::swap(rotation_, other->rotation_);
  std::swap(reference_status_, other->reference_status_);
}

Plane* I420VideoFrame::GetPlane(PlaneType type) {
  return type < kYPlane || type > kVPlane ? nullptr : &planes_[type];
}

const Plane* I420VideoFrame::GetPlane(PlaneType type) const {
  return type < kYPlane || type > kVPlane ? nullptr : &planes_[type];
}

uint8_t* I420VideoFrame::buffer(PlaneType type) {
  Plane* const plane = GetPlane(type);
  return plane == nullptr ? nullptr : plane->buffer();
}

const uint8_t* I420VideoFrame::buffer(PlaneType type) const {
  const Plane* const plane = GetPlane(type);
  return plane == nullptr ? nullptr : plane->buffer();
}

int I420VideoFrame::allocated_size(PlaneType type) const {
  const Plane* const plane = GetPlane(type);
  return plane == nullptr ? -1 : plane->allocated_size();
}

int I420VideoFrame::stride(PlaneType type) const {
  const Plane* const plane = GetPlane(type);
  return plane == nullptr ? -1 : plane->stride();
}

int I420VideoFrame::set_width(int width) {
  const auto& [y, u, v] = planes_;
  if (CheckDimensions(width, height_, y.stride(), u.stride(), v.stride()) != 0) return -1;
  width_ = width;
  return 0;
}

int I420VideoFrame::set_height(int height) {
  const auto& [y, u, v] = planes_;
  if (CheckDimensions(width_, height, y.stride(), u.stride(), v.stride()) != 0) return -1;
  height_ = height;
  return 0;
}

bool I420VideoFrame::IsZeroSize() const {
  const auto& [y, u, v] = planes_;
  return y.IsZeroSize() && u.IsZeroSize() && v.IsZeroSize();
}

void I420VideoFrame::ResetSize() {
  for (Plane& plane : planes_) plane.ResetSize();
}

}  // namespace VoctaRTC
