#include "common_audio/audio_frame_operations.h"

#include <algorithm>
#include <utility>

#include "common_audio/audio_frame.h"

namespace VoctaRTC {
namespace {

int16_t ScaleAndWrap(int16_t sample, float gain) {
  return static_cast<int16_t>(static_cast<int64_t>(static_cast<float>(sample) * gain));
}

}  // namespace

void AudioFrameOperations::MonoToStereo(const int16_t* src, int samples_per_channel, int16_t* dst) {
  for (int i = 0; i < samples_per_channel; ++i) dst[2 * i] = dst[2 * i + 1] = src[i];
}

int AudioFrameOperations::MonoToStereo(AudioFrame* frame) {
  if (frame->num_channels_ != 1 || 2 * frame->samples_per_channel_ >= AudioFrame::kMaxSamples) return -1;
  int16_t mono[AudioFrame::kMaxSamples / 2];
  std::copy_n(frame->data_, frame->samples_per_channel_, mono);
  MonoToStereo(mono, frame->samples_per_channel_, frame->data_);
  frame->num_channels_ = 2;
  return 0;
}

void AudioFrameOperations::StereoToMono(const int16_t* src, int samples_per_channel, int16_t* dst) {
  for (int i = 0; i < samples_per_channel; ++i)
    dst[i] = static_cast<int16_t>((src[2 * i] + src[2 * i + 1]) >> 1);
}

int AudioFrameOperations::StereoToMono(AudioFrame* frame) {
  if (frame->num_channels_ != 2) return -1;
  StereoToMono(frame->data_, frame->samples_per_channel_, frame->data_);
  frame->num_channels_ = 1;
  return 0;
}

void AudioFrameOperations::StereoToMono2(const int16_t* src, int samples_per_channel, int16_t* dst) {
  for (int i = 0; i < samples_per_channel; ++i) dst[i] = src[2 * i];
}

void AudioFrameOperations::SwapStereoChannels(AudioFrame* frame) {
  if (frame->num_channels_ != 2) return;
  for (int i = 0; i < frame->samples_per_channel_; ++i)
    std::swap(frame->data_[2 * i], frame->data_[2 * i + 1]);
}

void AudioFrameOperations::Mute(AudioFrame& frame) {
  std::ranges::fill(Samples(frame), 0);
  frame.energy_ = 0;
}

int AudioFrameOperations::Scale(float left, float right, AudioFrame& frame) {
  if (frame.num_channels_ != 2) return -1;
  for (int i = 0; i < frame.samples_per_channel_; ++i) {
    frame.data_[2 * i] = ScaleAndWrap(frame.data_[2 * i], left);
    frame.data_[2 * i + 1] = ScaleAndWrap(frame.data_[2 * i + 1], right);
  }
  return 0;
}

int AudioFrameOperations::ScaleWithSat(float scale, AudioFrame& frame) {
  for (int16_t& sample : Samples(frame)) {
    sample = static_cast<int16_t>(std::clamp(static_cast<float>(sample) * scale, -32768.0f, 32767.0f));
  }
  return 0;
}

}  // namespace VoctaRTC
