#pragma once

#include "modules/audio_coding/neteq/operations/time_stretch.h"

namespace VoctaRTC {

// Repeats one pitch period, so that the delay grows.
class PreemptiveExpand : public TimeStretch {
 public:
  PreemptiveExpand(int sample_rate_hz, size_t channels, const BackgroundNoise& background_noise,
                   size_t overlap_samples)
      : TimeStretch(sample_rate_hz, channels, background_noise), overlap_samples_(overlap_samples) {}

  // Appends the interleaved input to the output. `old_data_length` samples of each channel at its start have
  // been played already and stay as they are.
  Result Process(std::span<const int16_t> input, size_t old_data_length, AudioMultiVector* output);

 private:
  size_t MaxPeriodForPassiveSpeech(size_t length) const override { return length - old_data_length_; }
  bool CanStretch(const Analysis& analysis) const override;
  Splice FindSplice(size_t pitch_period) const override;

  const size_t overlap_samples_;
  size_t old_data_length_ = 0;
};

}  // namespace VoctaRTC
