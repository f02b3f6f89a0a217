#pragma once

#include <complex>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/audio_processing.h"
#include "modules/audio_processing/transient/transient_detector.h"

namespace VoctaRTC {

// Replaces short bursts by the spectrum that was there before them, while keys are being pressed. The sound
// is late by the part of a transform that exceeds 10 ms.
class TransientSuppressor {
 public:
  explicit TransientSuppressor(const AudioProcessing& apm) : apm_(apm) {}

  // Both rates are 8, 16, 32 or 48 kHz. Returns 0 or -1.
  int Initialize(int sample_rate_hz, int detection_rate_hz, int num_channels);
  void set_enabled(bool enabled) { enabled_ = enabled; }
  bool enabled() const { return enabled_; }

  // For bursts of echo on a speakerphone: the far end's activity without a near voice counts as a key.
  // Changes the first channel.
  void ProcessStream(AudioBuffer& audio, float voice_probability, bool aec_enabled, bool far_end_active);

  // Takes 10 ms of each channel, one after the other, and works in place. Bursts are looked for in
  // `detection_data`, or else in the first channel. The reference may be empty. Returns 0 or -1.
  int Suppress(float* data, size_t data_length, int num_channels, const float* detection_data,
               size_t detection_length, std::span<const float> reference, float voice_probability,
               bool key_pressed);

 private:
  struct Channel {
    std::vector<float> input;
    std::vector<float> output;
    std::vector<float> spectral_mean;
  };
  // All that a new start forgets.
  struct State {
    int key_counter = 0;
    int frames_since_key = 0;
    bool detects = false;
    bool suppresses = false;
    bool restores_hard = false;
    int frames_since_voice_change = 0;
    float burst = 0;  // the detector's result, falling slowly
    uint32_t seed = 182;
  };

  void UpdateKeypress(bool key_pressed);
  void UpdateRestoration(float voice_probability);
  void Restore(Channel& channel);
  void HardRestoration(std::span<const float> mean);
  void SoftRestoration(std::span<const float> mean);

  const AudioProcessing& apm_;
  bool enabled_ = false;
  size_t data_length_ = 0;
  size_t detection_length_ = 0;
  std::optional<TransientDetector> detector_;
  std::vector<float> window_;
  std::vector<float> mean_factors_;
  std::vector<Channel> channels_;
  std::vector<std::complex<float>> spectrum_;
  std::vector<float> magnitudes_;
  State state_;
};

}  // namespace VoctaRTC
