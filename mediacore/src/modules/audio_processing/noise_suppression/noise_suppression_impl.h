#pragma once

#include <atomic>
#include <vector>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/band_delay.h"
#include "modules/audio_processing/noise_suppression/vrtc_nsx.h"
#include "modules/audio_processing/processing_component.h"

namespace VoctaRTC {

// One fixed-point suppressor for each captured channel; the figures are their means.
class NoiseSuppressionImpl : public Component<NoiseSuppression, NsxInstance, VrtcNsx_Create, VrtcNsx_Free> {
 public:
  using Component::Component;

  int set_level(Level level) override;
  Level level() const override { return level_; }
  float speech_probability() const override { return kApmUnsupported; }
  std::span<const float> noise_estimate() override;
  size_t noise_freq_num() const override { return VrtcNsx_num_freq(); }
  uint8_t signal2noise_ratio() const override;
  uint8_t background_noise() const override;

  int Initialize() override;
  // A stage is used for only one of these. Without `keeps_level`, and on the high band, its level becomes
  // moderate.
  int ProcessCaptureAudio(AudioBuffer& audio, bool keeps_level);
  int ProcessHBCaptureAudio(AudioBuffer& audio);

 private:
  int InitializeHandle(NsxInstance* nsx) const override { return VrtcNsx_Init(nsx, apm_.sample_rate_hz()); }
  int ConfigureHandle(NsxInstance* nsx) const override { return VrtcNsx_set_policy(nsx, level_); }
  int num_handles_required() const override { return apm_.num_output_channels(); }

  int ProcessBand(AudioBuffer& audio, bool is_low_band, bool keeps_level);
  float MeanOf(float (*figure)(const NsxInstance*)) const;

  // The bands of a channel that the core leaves alone.
  struct Delays {
    BandDelay<VrtcNsx_kDelay> other;  // the high or the low one
    BandDelay<VrtcNsx_kDelay> top;
  };

  std::atomic<Level> level_ = kModerate;
  std::vector<float> noise_estimate_ = std::vector<float>(VrtcNsx_num_freq());
  std::vector<Delays> delays_;
};

}  // namespace VoctaRTC
