#include "voice_engine/mixer/raw_audio_handler.h"

#include <algorithm>

#include "common_audio/audio_frame_operations.h"
#include "common_audio/resampler/simple_resampler.h"

namespace VoctaRTC {
namespace {

int SamplesOf(const AudioFrame& frame) { return frame.samples_per_channel_ * frame.num_channels_; }

}  // namespace

void RawAudioHandler::SetFormat(int sample_rate_hz, int channels, RawAudioUseMode mode) {
  sample_rate_hz_ = sample_rate_hz;
  channels_ = channels;
  mode_ = mode;
}

bool RawAudioHandler::CheckRawAudioDataFormat(const AudioFrame& frame) {
  if (sample_rate_hz_ < 0) sample_rate_hz_ = frame.sample_rate_hz_;
  if (channels_ < 0) channels_ = frame.num_channels_;
  return ObserverSamples() >= BlockSamples();
}

bool RawAudioHandler::HasFormatOf(const AudioFrame& frame) const {
  return frame.sample_rate_hz_ == sample_rate_hz_ && frame.num_channels_ == channels_;
}

void RawAudioHandler::Exchange(Observer& observer, Callback callback, AudioFrame& frame) {
  if (mode_ == kRawAudioWrite) {
    if (!from_observer_.dataAvailable(BlockSamples())) {
      std::copy_n(frame.data_, SamplesOf(frame), scratch_.begin());
      if (!Call(observer, callback)) return;
      from_observer_.Push(scratch_.data(), ObserverSamples());
    }
    Refill(frame);
    return;
  }

  Collect(frame);
  if (to_observer_.dataAvailable(ObserverSamples())) {
    to_observer_.Pop(scratch_.data(), ObserverSamples());
    const bool gives_back = Call(observer, callback) && mode_ == kRawAudioReadWrite;
    if (!gives_back) return;
    from_observer_.Push(scratch_.data(), ObserverSamples());
  }
  if (mode_ == kRawAudioReadWrite) Refill(frame);
}

void RawAudioHandler::Collect(const AudioFrame& frame) {
  if (HasFormatOf(frame)) {
    to_observer_.Push(frame.data_, SamplesOf(frame));
    return;
  }
  Simple_Resampler::ProcessResample(frame.data_, frame.samples_per_channel_,
                                    static_cast<int8_t>(frame.num_channels_), frame.sample_rate_hz_,
                                    scratch_.data(), 0, static_cast<int8_t>(channels_), sample_rate_hz_,
                                    to_observer_resampler_);
  to_observer_.Push(scratch_.data(), BlockSamples());
}

bool RawAudioHandler::Call(Observer& observer, Callback callback) {
  Observer::AudioFrame block{.samples = ObserverSamples() / channels_,
                             .channels = channels_,
                             .samplesPerSec = sample_rate_hz_,
                             .buffer = scratch_.data()};
  return (observer.*callback)(block);
}

void RawAudioHandler::Refill(AudioFrame& frame) {
  if (!from_observer_.dataAvailable(BlockSamples())) {
    AudioFrameOperations::Mute(frame);
    return;
  }
  frame.energy_ = AudioFrame::kUnknownEnergy;
  if (HasFormatOf(frame)) {
    from_observer_.Pop(frame.data_, SamplesOf(frame));
    return;
  }
  from_observer_.Pop(scratch_.data(), BlockSamples());
  Simple_Resampler::ProcessResample(scratch_.data(), sample_rate_hz_ / 100, static_cast<int8_t>(channels_),
                                    sample_rate_hz_, frame.data_, 0, static_cast<int8_t>(frame.num_channels_),
                                    frame.sample_rate_hz_, from_observer_resampler_);
}

}  // namespace VoctaRTC
