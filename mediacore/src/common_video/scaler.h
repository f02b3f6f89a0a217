#pragma once

#include <cstdint>

#include "common_video/frame_utils.h"

namespace VoctaRTC {

class I420VideoFrame;

enum ScaleMethod : int32_t { kScalePoint = 0, kScaleLinear = 1, kScaleBilinear = 2, kScaleBox = 3 };

// Scales planar 4:2:0 pictures.
class Scaler {
 public:
  // Returns 0, or -1 for a size below 1, two different types, or one that isn't planar 4:2:0.
  int Set(int src_width, int src_height, int dst_width, int dst_height, VideoType src_type,
          VideoType dst_type, ScaleMethod method);

  // Gives `dst` its size and the picture. Returns a negative value on failure: -1 for an empty frame or one
  // smaller than the size that was set, -2 before a successful Set.
  int Scale(const I420VideoFrame& src, I420VideoFrame* dst);

  static bool SupportedVideoType(VideoType src_type, VideoType dst_type);

 private:
  ScaleMethod method_ = kScaleBilinear;
  int src_width_ = 0;
  int src_height_ = 0;
  int dst_width_ = 0;
  int dst_height_ = 0;
  bool set_ = false;
};

}  // namespace VoctaRTC
