#include "modules/video_processing/spatial_resampler.h"

namespace VoctaRTC {

int32_t VPMSimpleSpatialResampler::SetTargetFrameSize(int32_t width, int32_t height) {
  if (mode_ == kNoRescaling) return kVpmOk;
  if (width < 1 || height < 1) return kVpmParameterError;
  width_ = width;
  height_ = height;
  return kVpmOk;
}

int32_t VPMSimpleSpatialResampler::ResampleFrame(const I420VideoFrame& in, I420VideoFrame* out) {
  if (!ApplyResample(in.width(), in.height())) return kVpmOk;
  const int result =
      scaler_.Set(in.width(), in.height(), width_, height_, VideoType::kI420, VideoType::kI420, kScaleBox);
  if (result < 0) return result;
  if (scaler_.Scale(in, out) != 0) return kVpmScaleError;
  out->set_timestamp(in.timestamp());
  out->set_render_time_ms(in.render_time_ms());
  return kVpmOk;
}

}  // namespace VoctaRTC
