#pragma once

#include <complex>
#include <cstdint>
#include <span>
#include <vector>

#include "common_audio/lapped_transform.h"
#include "modules/audio_processing/stages/compressor.h"
#include "modules/audio_processing/vad/voice_activity_detector.h"
#include "system_wrappers/containers/swap_queue.h"

namespace VoctaRTC {
namespace intelligibility {

// The average power of each bin.
class PowerEstimator {
 public:
  PowerEstimator(size_t bins, float decay) : power_(bins), decay_(decay) {}

  // The values are real or complex.
  template <typename T>
  void Step(const T* values) {
    const float decay = steps_ < kInitialSteps ? kInitialDecay : decay_;
    steps_ += steps_ < kInitialSteps;
    for (size_t i = 0; i < power_.size(); ++i) {
      const float re = std::real(values[i]), im = std::imag(values[i]);
      power_[i] = decay * power_[i] + (1 - decay) * (re * re + im * im);
    }
  }
  std::span<const float> power() const { return power_; }

 private:
  static constexpr int kInitialSteps = 100;
  static constexpr float kInitialDecay = 0.99f;

  std::vector<float> power_;
  const float decay_;
  int steps_ = 0;
};

}  // namespace intelligibility

// Raises the quiet parts of the played speech in a loud room: compares the speech's power with the noise's,
// and sets the ratio of a compressor by that. Not thread-safe.
class IntelligibilityEnhancer : public LappedTransform::Callback {
 public:
  // It begins inactive.
  IntelligibilityEnhancer(int sample_rate_hz, size_t num_render_channels, size_t num_noise_bins);

  void set_active(bool active) { active_ = active; }
  bool active() const { return active_; }
  // The compressor's ratio, 1 to 8.
  float intensity() const { return compression_ratio_; }

  // Takes the magnitudes of the room's noise, as many as the constructor was told.
  void SetCaptureNoiseEstimate(std::span<const float> noise);
  // Analyses 10 ms of the first channel, on the scale of 16 bits. Changes nothing.
  void ProcessRenderAudio(float* const* audio, int sample_rate_hz, size_t num_channels);
  // Compresses 10 ms of one channel at any rate, in place and 10 ms late.
  void CompressRenderAudio(std::span<int16_t> samples) { compressor_.ProcessBlock(samples); }

  void ProcessAudioBlock(const std::complex<float>* const* in, size_t num_in_channels, size_t frames,
                         size_t num_out_channels, std::complex<float>* const* out) override;

 private:
  static constexpr int kSpeechHangChunks = 10;

  void ReportMismatch(int sample_rate_hz, size_t num_channels);
  void DetectSpeech(const float* audio);
  void SnrBasedEffectActivation();

  const int sample_rate_hz_;
  const size_t num_render_channels_;
  const size_t block_length_;
  bool active_ = false;
  bool has_reported_mismatch_ = false;

  intelligibility::PowerEstimator clear_power_;
  intelligibility::PowerEstimator noise_power_;
  std::vector<float> noise_buffer_;
  SwapQueue<std::vector<float>> noise_queue_;
  LappedTransform render_mangler_;

  VoiceActivityDetector vad_;
  std::vector<int16_t> chunk_;
  int chunks_since_voice_ = kSpeechHangChunks;

  float snr_ = 128;
  float compression_ratio_ = 1;
  Compressor compressor_{2, Compressor::kWide};
};

}  // namespace VoctaRTC
