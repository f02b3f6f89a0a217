#pragma once

#include "modules/audio_coding/neteq/operations/time_stretch.h"

namespace VoctaRTC {

// Removes one pitch period, so that the delay shrinks.
class Accelerate : public TimeStretch {
 public:
  Accelerate(int sample_rate_hz, size_t channels, const BackgroundNoise& background_noise)
      : TimeStretch(sample_rate_hz, channels, background_noise) {}

  // Appends the interleaved input to the output.
  Result Process(std::span<const int16_t> input, AudioMultiVector* output);

  // How alike two periods of speech must be, in Q14: 0 to 14746 (0.9). Returns 0, or -1 for another value.
  int SetCorrelationThreshold(int threshold);

 private:
  static constexpr int kMaxCorrelationThreshold = 14746;

  size_t MaxPeriodForPassiveSpeech(size_t length) const override { return length; }
  bool CanStretch(const Analysis& analysis) const override;
  Splice FindSplice(size_t pitch_period) const override;

  int correlation_threshold_ = kMaxCorrelationThreshold;
};

}  // namespace VoctaRTC
