#pragma once

#include <cstdint>
#include <span>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/processing_component.h"

namespace VoctaRTC {

// A high-pass of second order, for one channel at 8 or 16 kHz.
class HighPassSection {
 public:
  void Reset(int sample_rate_hz);
  void Filter(std::span<int16_t> samples);

 private:
  // All are in Q12. The feedback coefficients have their sign turned.
  struct Coefficients {
    int32_t b0, b1, b2, a1, a2;
  };
  // Half of an earlier output: its whole part, and its fraction in Q15.
  struct Output {
    int16_t high = 0;
    int16_t low = 0;
  };

  Coefficients coefficients_ = {};
  int16_t x_[2] = {};
  Output y_[2];
};

class HighPassFilterImpl : public Component<HighPassFilter, HighPassSection> {
 public:
  using Component::Component;

  void ProcessCaptureAudio(AudioBuffer& audio);

 private:
  int InitializeHandle(HighPassSection* section) const override;
  int num_handles_required() const override { return apm_.num_output_channels(); }
};

}  // namespace VoctaRTC
