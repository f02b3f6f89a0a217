// Sound for the mixer's tests.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <span>
#include <vector>

#include "common_audio/audio_frame.h"

namespace VoctaRTC {

// The `block`-th 10 ms of a tone, with a whole number of periods when `hz` is a multiple of 100.
inline std::vector<int16_t> Tone(double hz, double amplitude, int sample_rate_hz, int block = 0) {
  std::vector<int16_t> samples(sample_rate_hz / 100);
  for (size_t i = 0; i < samples.size(); ++i) {
    const double time = block / 100.0 + static_cast<double>(i) / sample_rate_hz;
    samples[i] = static_cast<int16_t>(std::lround(amplitude * std::sin(2 * std::numbers::pi * hz * time)));
  }
  return samples;
}

inline AudioFrame ToneFrame(double hz, double amplitude, int sample_rate_hz = 16000) {
  AudioFrame frame;
  const std::vector<int16_t> samples = Tone(hz, amplitude, sample_rate_hz);
  std::copy(samples.begin(), samples.end(), frame.data_);
  frame.samples_per_channel_ = sample_rate_hz / 100;
  frame.sample_rate_hz_ = sample_rate_hz;
  frame.vad_activity_ = AudioFrame::kVadActive;
  return frame;
}

// How loud a tone is in a signal, as its amplitude. `channels` are interleaved; takes the one that `samples`
// begins with.
inline double Amplitude(std::span<const int16_t> samples, double hz, int sample_rate_hz, int channels = 1) {
  double sine = 0;
  double cosine = 0;
  for (size_t i = 0; i < samples.size(); i += channels) {
    const double phase = 2 * std::numbers::pi * hz * static_cast<double>(i / channels) / sample_rate_hz;
    sine += samples[i] * std::sin(phase);
    cosine += samples[i] * std::cos(phase);
  }
  return 2 * std::hypot(sine, cosine) * channels / static_cast<double>(samples.size());
}

inline double Amplitude(const AudioFrame& frame, double hz) {
  return Amplitude({frame.data_, static_cast<size_t>(frame.samples_per_channel_ * frame.num_channels_)}, hz,
                   frame.sample_rate_hz_, frame.num_channels_);
}

}  // namespace VoctaRTC
