#pragma once

#include <memory>

#include "common_video/frame_utils.h"
#include "common_video/i420_video_frame.h"
#include "mediacore/i_video_render.h"

namespace VoctaRTC {

// An I420VideoFrame as the application sees it.
class VideoFrameHelper final : public vocta::media::IVideoFrame {
 public:
  // Lends `frame`.
  explicit VideoFrameHelper(I420VideoFrame& frame) : frame_(frame) {}

  void release() override {
    if (owned_frame_) delete this;
  }
  int32_t copyFrame(IVideoFrame** destination) const override {
    if (!destination) return -1;
    if (!*destination) *destination = new VideoFrameHelper();
    if (*destination == this) return 0;
    return static_cast<VideoFrameHelper*>(*destination)->frame_.CopyFrame(frame_);
  }
  int32_t convertFrame(VIDEO_TYPE type, int32_t stride, uint8_t* buffer) const override {
    return ConvertFromI420(frame_, static_cast<VideoType>(type), stride, buffer);
  }

  const uint8_t* buffer(PLANE_TYPE plane) const override { return frame_.buffer(Plane(plane)); }
  int32_t allocated_size(PLANE_TYPE plane) const override { return frame_.allocated_size(Plane(plane)); }
  int32_t stride(PLANE_TYPE plane) const override { return frame_.stride(Plane(plane)); }
  int32_t width() const override { return frame_.width(); }
  int32_t height() const override { return frame_.height(); }
  uint32_t timestamp() const override { return frame_.timestamp(); }
  int64_t render_time_ms() const override { return frame_.render_time_ms(); }
  bool IsZeroSize() const override { return frame_.IsZeroSize(); }

 private:
  VideoFrameHelper() : owned_frame_(std::make_unique<I420VideoFrame>()), frame_(*owned_frame_) {}

  static PlaneType Plane(PLANE_TYPE plane) { return static_cast<PlaneType>(plane); }

  const std::unique_ptr<I420VideoFrame> owned_frame_;  // of a copy
  I420VideoFrame& frame_;
};

}  // namespace VoctaRTC
