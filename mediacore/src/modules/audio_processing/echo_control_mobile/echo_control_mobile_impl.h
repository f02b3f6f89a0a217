#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <vector>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/band_delay.h"
#include "modules/audio_processing/echo_control_mobile/vrtc_aecm.h"
#include "modules/audio_processing/processing_component.h"

namespace VoctaRTC {

// One controller for each pair of a captured and a played channel.
class EchoControlMobileImpl
    : public Component<EchoControlMobile, MobileEchoInstance, VrtcAecm_Create, VrtcAecm_Free> {
 public:
  using Component::Component;

  int Enable(bool enable) override;
  int set_routing_mode(RoutingMode mode) override;
  int enable_comfort_noise(bool enable) override { return Reconfigure(comfort_noise_, enable); }
  bool is_comfort_noise_enabled() const override { return comfort_noise_; }
  int set_magic_id(int magic_id) override { return Reconfigure(magic_id_, magic_id); }
  int echo_state() const override { return echo_state_; }
  int db_suppressed() const override;
  int SetEchoPath(const void* echo_path, size_t size) override;
  int GetEchoPath(void* echo_path, size_t size) const override;

  int Initialize() override;
  int ProcessRenderAudio(AudioBuffer& audio, bool dump);
  int ProcessCaptureAudio(AudioBuffer& audio, bool dump);
  // Unlike the gain control, this stage leaves what is played alone.
  int ProcessRenderFrame(AudioFrame& frame) const { return 0; }

 private:
  int InitializeHandle(MobileEchoInstance* aecm) const override;
  int ConfigureHandle(MobileEchoInstance* aecm) const override;
  int num_handles_required() const override { return num_channel_pairs(); }
  int GetHandleError(MobileEchoInstance* aecm) const override;

  std::atomic<RoutingMode> routing_ = kRoutingSpeakerphone;
  std::atomic<int> magic_id_ = 0;
  std::atomic<bool> comfort_noise_ = true;
  std::atomic<int> echo_state_ = 0;
  std::optional<std::array<uint8_t, echo_path_size_bytes()>> given_echo_path_;
  // One for each controller. It delays the top band at 48 kHz, which the controller doesn't take.
  std::vector<BandDelay<VrtcAecm_kDelay>> delays_;
};

}  // namespace VoctaRTC
