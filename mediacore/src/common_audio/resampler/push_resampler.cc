#include "common_audio/resampler/push_resampler.h"

#include <algorithm>

#include "common_audio/audio_util.h"
#include "common_audio/resampler/push_sinc_resampler.h"

namespace VoctaRTC {

PushResampler::PushResampler() = default;
PushResampler::~PushResampler() = default;

int PushResampler::InitializeIfNeeded(int src_hz, int dst_hz, int channels) {
  if (src_hz == src_hz_ && dst_hz == dst_hz_ && channels == channels_) return 0;
  const int src_frames = src_hz / 100;
  const int dst_frames = dst_hz / 100;
  if (src_frames < SincResampler::kKernelSize || dst_frames < 1 || channels < 1 || channels > 2) return -1;

  src_hz_ = src_hz;
  dst_hz_ = dst_hz;
  channels_ = channels;
  if (src_hz == dst_hz) return 0;
  left_ = std::make_unique<PushSincResampler>(src_frames, dst_frames);
  if (channels == 2) {
    right_ = std::make_unique<PushSincResampler>(src_frames, dst_frames);
    src_left_.resize(src_frames);
    src_right_.resize(src_frames);
    dst_left_.resize(dst_frames);
    dst_right_.resize(dst_frames);
  }
  return 0;
}

int PushResampler::Resample(const int16_t* src, int src_length, int16_t* dst, int dst_capacity) {
  if (src_length != channels_ * (src_hz_ / 100) || dst_capacity < channels_ * (dst_hz_ / 100)) return -1;
  if (src_hz_ == dst_hz_) {
    std::copy_n(src, src_length, dst);
    return src_length;
  }
  if (channels_ == 2) return ResampleStereo(src, dst, dst_capacity);
  return left_->Resample(src, src_length, dst, dst_capacity);
}

int PushResampler::ResampleStereo(const int16_t* src, int16_t* dst, int dst_capacity) {
  const int src_frames = src_hz_ / 100;
  int16_t* const src_channels[] = {src_left_.data(), src_right_.data()};
  const int16_t* const dst_channels[] = {dst_left_.data(), dst_right_.data()};
  Deinterleave(src, src_frames, 2, src_channels);
  const int frames = left_->Resample(src_left_.data(), src_frames, dst_left_.data(), dst_capacity / 2);
  right_->Resample(src_right_.data(), src_frames, dst_right_.data(), dst_capacity / 2);
  Interleave(dst_channels, frames, 2, dst);
  return 2 * frames;
}

}  // namespace VoctaRTC
