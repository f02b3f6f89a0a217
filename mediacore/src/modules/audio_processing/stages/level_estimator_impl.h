/*
 * Ties a single Level and a gain for the captured sound into one stage, which measures the first
 * channel only.
 */
#pragma once

#include <atomic>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/processing_component.h"
#include "modules/audio_processing/stages/level.h"
#include "modules/audio_processing/stages/universal_gain_processor.h"

namespace VoctaRTC {

class LevelEstimatorImpl : public Component<LevelEstimator, Level> {
 public:
  using Component::Component;

  int RMS() override;
  // No saturation is counted: an enabled stage reports 0.
  int SaturateCount() const override { return is_enabled() ? 0 : kApmNotEnabled; }
  // Read without the lock, hence the atomic. While the stage is off it keeps the value of the last
  // block.
  uint8_t Energy() const override { return energy_; }
  int setRecordSignalMultiplier(int percent) override;

  void ProcessStream(AudioBuffer& audio, bool is_voice);

 private:
  int InitializeHandle(Level* level) const override;
  int num_handles_required() const override { return 1; }

  std::atomic<uint8_t> energy_ = 0;
  UniversalGainProcessor capture_gain_;
};

}  // namespace VoctaRTC
