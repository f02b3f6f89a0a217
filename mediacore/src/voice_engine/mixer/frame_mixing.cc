#include "voice_engine/mixer/frame_mixing.h"

#include <algorithm>

#include "common_audio/audio_frame_operations.h"
#include "common_audio/audio_util.h"

namespace VoctaRTC {
namespace {

AudioFrame::VADActivity Together(AudioFrame::VADActivity a, AudioFrame::VADActivity b) {
  for (const auto activity : {AudioFrame::kVadActive, AudioFrame::kVadUnknown}) {
    if (a == activity || b == activity) return activity;
  }
  return AudioFrame::kVadPassive;
}

}  // namespace

void SetSilence(AudioFrame& frame, int sample_rate_hz, int channels) {
  frame.sample_rate_hz_ = sample_rate_hz;
  frame.samples_per_channel_ = sample_rate_hz / 100;
  frame.num_channels_ = channels;
  AudioFrameOperations::Mute(frame);
}

void ScaleFrame(AudioFrame& frame, float gain) {
  for (int16_t& sample : Samples(frame)) sample = static_cast<int16_t>(static_cast<float>(sample) * gain);
}

void MixFramesSum(AudioFrame& target, AudioFrame& source) {
  if (source.num_channels_ < target.num_channels_) AudioFrameOperations::MonoToStereo(&source);
  if (target.num_channels_ < source.num_channels_) AudioFrameOperations::MonoToStereo(&target);
  const std::span<const int16_t> samples = Samples(source);

  if (target.samples_per_channel_ == 0) {
    target.samples_per_channel_ = source.samples_per_channel_;
    std::ranges::copy(samples, target.data_);
  } else if (target.samples_per_channel_ == source.samples_per_channel_) {
    SaturateAddS16(target.data_, samples.data(), samples.size());
  } else {
    return;
  }
  target.vad_activity_ = Together(target.vad_activity_, source.vad_activity_);
  if (target.speech_type_ != source.speech_type_) target.speech_type_ = AudioFrame::kUndefined;
  target.energy_ = AudioFrame::kUnknownEnergy;
}

}  // namespace VoctaRTC
