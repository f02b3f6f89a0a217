#pragma once

#include <cstdint>

#include "common_video/i420_video_frame.h"
#include "common_video/scaler.h"
#include "modules/video_processing/video_processing_defines.h"

namespace VoctaRTC {

// Scales frames to one size.
class VPMSimpleSpatialResampler {
 public:
  // Has no effect while the mode is kNoRescaling.
  int32_t SetTargetFrameSize(int32_t width, int32_t height);
  void SetInputFrameResampleMode(VideoFrameResampling mode) { mode_ = mode; }
  void Reset() { *this = {}; }
  // Leaves `out` alone where ApplyResample says no.
  int32_t ResampleFrame(const I420VideoFrame& in, I420VideoFrame* out);
  int32_t TargetWidth() const { return width_; }
  int32_t TargetHeight() const { return height_; }
  // Whether a frame of this size is to be scaled.
  bool ApplyResample(int32_t width, int32_t height) const {
    return mode_ != kNoRescaling && (width != width_ || height != height_);
  }

 private:
  VideoFrameResampling mode_ = kFastRescaling;
  int32_t width_ = 0;
  int32_t height_ = 0;
  Scaler scaler_;
};

}  // namespace VoctaRTC
