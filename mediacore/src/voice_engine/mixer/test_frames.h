// The test sounds in the form that the mixer takes.
#pragma once

#include "common_audio/audio_frame.h"
#include "testing/sounds/sounds.h"

namespace VoctaRTC {

inline AudioFrame ToneFrame(double hz, double amplitude, int sample_rate_hz = 16000) {
  AudioFrame frame;
  const std::vector<int16_t> samples = sounds::ToneBlock(hz, amplitude, sample_rate_hz);
  std::copy(samples.begin(), samples.end(), frame.data_);
  frame.samples_per_channel_ = sample_rate_hz / 100;
  frame.sample_rate_hz_ = sample_rate_hz;
  frame.vad_activity_ = AudioFrame::kVadActive;
  return frame;
}

using sounds::Amplitude;

inline double Amplitude(const AudioFrame& frame, double hz) {
  return sounds::Amplitude(
      {frame.data_, static_cast<size_t>(frame.samples_per_channel_ * frame.num_channels_)}, hz,
      frame.sample_rate_hz_, frame.num_channels_);
}

}  // namespace VoctaRTC
