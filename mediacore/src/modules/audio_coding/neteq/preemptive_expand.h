#pragma once

#include "modules/audio_coding/neteq/time_stretch.h"

namespace VoctaRTC {

// Repeats one pitch period, so that the delay grows.
class PreemptiveExpand : public TimeStretch {
 public:
  PreemptiveExpand(int sample_rate_hz, size_t channels, const BackgroundNoise& background_noise,
                   size_t overlap_samples)
      : TimeStretch(sample_rate_hz, channels, background_noise), overlap_samples_(overlap_samples) {}

  // Appends the interleaved input to the output. `old_data_length` samples of each channel at its start have
  // been played already. Too little new sound passes unchanged, with kError.
  Result Process(std::span<const int16_t> input, size_t old_data_length, AudioMultiVector* output);

 private:
  size_t PeriodForPassiveSpeech(size_t pitch_period, size_t length) const override;
  bool CanStretch(const Analysis& analysis) const override;
  void Stretch(std::span<const int16_t> input, size_t pitch_period, AudioMultiVector* output) override;

  const size_t overlap_samples_;
  size_t old_data_length_ = 0;
};

}  // namespace VoctaRTC
