#pragma once

#include <array>
#include <atomic>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/band_delay.h"
#include "modules/audio_processing/detectors/vrtc_bss.h"
#include "modules/audio_processing/processing_component.h"

namespace VoctaRTC {

class BssImpl : public Component<BSS, BssCore, VrtcBss_Create, VrtcBss_Free> {
 public:
  using Component::Component;

  int set_level(int level) override { return level == -1 ? kApmBadParameter : Reconfigure(level_, level); }
  int level() const override { return level_; }
  bool is_interference_signal() const override;
  int set_target_angle(float degrees) override { return Set(VrtcBss_Set_TargetDirection, degrees); }
  int set_microphone_spacing(float cm) override { return Set(VrtcBss_Set_MicSpacing, cm); }
  int set_doa_tracking(bool enable) override { return Set(VrtcBss_Set_DoaTracking, enable); }

  int Initialize() override;
  // Both channels get the result. Frames at 8 kHz pass.
  int ProcessCaptureAudio(AudioBuffer& audio);

 private:
  int InitializeHandle(BssCore* bss) const override { return VrtcBss_Init(bss, apm_.sample_rate_hz()); }
  int num_handles_required() const override { return 1; }

  template <typename T>
  int Set(int (*setter)(BssCore*, T), T value) {
    const auto hold = Lock();
    return is_enabled() ? setter(handle(0), value) : 0;
  }

  std::atomic<int> level_ = 1;
  // For the high band and the top one, which aren't separated but must wait for the low one.
  std::array<BandDelay<VrtcBss_kDelay>, 2> delays_;
};

}  // namespace VoctaRTC
