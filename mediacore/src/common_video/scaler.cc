#include "common_video/scaler.h"

#include <libyuv/scale.h>

#include <algorithm>

#include "common_video/i420_video_frame.h"

namespace VoctaRTC {

bool Scaler::SupportedVideoType(VideoType src_type, VideoType dst_type) {
  return src_type == dst_type &&
         (src_type == VideoType::kI420 || src_type == VideoType::kIYUV || src_type == VideoType::kYV12);
}

int Scaler::Set(int src_width, int src_height, int dst_width, int dst_height, VideoType src_type,
                VideoType dst_type, ScaleMethod method) {
  set_ = false;
  if (std::min({src_width, src_height, dst_width, dst_height}) < 1 ||
      !SupportedVideoType(src_type, dst_type)) {
    return -1;
  }
  src_width_ = src_width;
  src_height_ = src_height;
  dst_width_ = dst_width;
  dst_height_ = dst_height;
  method_ = method;
  set_ = true;
  return 0;
}

int Scaler::Scale(const I420VideoFrame& src, I420VideoFrame* dst) {
  if (src.IsZeroSize()) return -1;
  if (!set_) return -2;
  if (src.width() < src_width_ || src.height() < src_height_) return -1;

  const int half_width = (dst_width_ + 1) / 2;
  if (dst->CreateEmptyFrame(dst_width_, dst_height_, dst_width_, half_width, half_width) != 0) return -1;
  return libyuv::I420Scale(src.buffer(kYPlane), src.stride(kYPlane), src.buffer(kUPlane), src.stride(kUPlane),
                           src.buffer(kVPlane), src.stride(kVPlane), src_width_, src_height_,
                           dst->buffer(kYPlane), dst->stride(kYPlane), dst->buffer(kUPlane),
                           dst->stride(kUPlane), dst->buffer(kVPlane), dst->stride(kVPlane), dst_width_,
                           dst_height_, static_cast<libyuv::FilterMode>(method_));
}

}  // namespace VoctaRTC
