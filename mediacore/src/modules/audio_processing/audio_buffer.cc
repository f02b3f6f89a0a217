#include "modules/audio_processing/audio_buffer.h"

#include <algorithm>

#include "common_audio/audio_util.h"

namespace VoctaRTC {
namespace {

void Average(AudioBuffer::Samples left, AudioBuffer::Samples right, AudioBuffer::Samples mix) {
  std::ranges::transform(left, right, mix.begin(),
                         [](int a, int b) { return static_cast<int16_t>((a + b) >> 1); });
}

}  // namespace

AudioBuffer::AudioBuffer(int max_num_channels, int samples_per_channel)
    : frame_length_(samples_per_channel),
      band_length_(std::min(samples_per_channel, kBandLength)),
      channels_(max_num_channels) {}

void AudioBuffer::DeinterleaveFrom(AudioFrame& frame) {
  num_channels_ = frame.num_channels_;
  has_reference_ = false;
  activity_ = frame.vad_activity_;
  muted_ = frame.energy_ == 0;
  mono_frame_ = num_channels_ == 1 ? frame.data_ : nullptr;
  if (mono_frame_ != nullptr) return;
  int16_t* const planes[] = {data(0).data(), data(1).data()};
  Deinterleave(frame.data_, frame_length_, num_channels_, planes);
}

void AudioBuffer::InterleaveTo(AudioFrame& frame, bool data_changed) {
  frame.vad_activity_ = activity_;
  if (!data_changed || mono_frame_ != nullptr) return;
  const int16_t* const planes[] = {data(0).data(), data(1).data()};
  Interleave(planes, frame_length_, num_channels_, frame.data_);
}

void AudioBuffer::Mix(int num_mixed_channels) {
  Average(data(0), data(1), data(0));
  num_channels_ = num_mixed_channels;
}

void AudioBuffer::CopyAndMix() { Average(data(0), data(1), mixed_data()); }

void AudioBuffer::CopyAndMixLowPass() {
  Average(low_pass_split_data(0), low_pass_split_data(1), mixed_low_pass_data());
}

AudioBuffer::Samples AudioBuffer::MonoData() {
  if (num_channels_ == 1) return data(0);
  CopyAndMix();
  return mixed_data();
}

AudioBuffer::Samples AudioBuffer::MonoLowPassData() {
  if (num_channels_ == 1) return low_pass_split_data(0);
  CopyAndMixLowPass();
  return mixed_low_pass_data();
}

void AudioBuffer::CopyLowPassToReference() {
  has_reference_ = true;
  for (int channel = 0; channel < num_channels_; ++channel) {
    std::ranges::copy(low_pass_split_data(channel), channels_[channel].reference.begin());
  }
}

void AudioBuffer::SetHighPassToZero() {
  for (int channel = 0; channel < num_channels_; ++channel)
    std::ranges::fill(high_pass_split_data(channel), 0);
}

AudioBuffer::Samples AudioBuffer::data(int channel) {
  return {mono_frame_ != nullptr ? mono_frame_ : channels_[channel].samples.data(),
          static_cast<size_t>(frame_length_)};
}

AudioBuffer::Samples AudioBuffer::low_pass_reference(int channel) {
  return has_reference_ ? Samples(channels_[channel].reference).first(band_length_) : Samples();
}

}  // namespace VoctaRTC
