/*
 * Offers the exception detector as a stage of the audio module. Audio passes through an instance
 * for each channel pair, while queries and howling control go through OnFirst to the first
 * instance alone. Settings live in atomics, so their getters need no lock and the values outlast
 * the instances.
 */
#pragma once

#include <atomic>
#include <memory>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/detectors/vrtc_ed.h"
#include "modules/audio_processing/processing_component.h"

namespace VoctaRTC {

// One detector for each pair of a captured and a played channel; only the first controls howling, and
// reports.
class ExceptionDetectionImpl : public Component<ExceptionDetection, EdInstance, VrtcEd_Create, VrtcEd_Free> {
 public:
  using Component::Component;

  // A new rate goes through Reinitialize, as InitializeHandle passes it on; the switches below
  // need only Reconfigure.
  int set_device_sample_rate_hz(int rate) override;
  int device_sample_rate_hz() const override { return device_sample_rate_hz_; }
  int enable_delay_logging(bool enable) override { return Reconfigure(delay_logging_, enable); }
  bool is_delay_logging_enabled() const override { return delay_logging_; }
  int enable_auto_delay(bool enable) override;
  bool auto_delay_enabled() const override { return auto_delay_; }
  int SetEDSpecialConfig(int magic_id, int routing) override;
  // It is 0 while the stage is off, whereas a running detector starts at 1.
  int large_echo_probability() const override { return OnFirst(VrtcEd_large_echo_probability); }
  int GetDelayMetrics(int* median, int* deviation, int* quality) override;
  int set_howling_control(bool enable) override { return OnFirst(VrtcEd_set_howling_control, enable); }
  int howling_state() override { return OnFirst(VrtcEd_howling_state); }
  // OnFirst also returns error codes, which would convert to true. Only 1 means that there is a
  // new frequency.
  bool howling_frequency(float* hz) override { return OnFirst(VrtcEd_howling_frequency, hz) == 1; }
  int set_farend_howling_state(bool howling) override { return OnFirst(VrtcEd_set_farend_howling, howling); }
  int instant_howling_state() const override { return OnFirst(VrtcEd_instant_howling_state); }
  EdCore* ed_core() const override;

  // Both processing calls return 0 at once while the stage is off. The capture call also needs the
  // stream delay to have been set.
  int ProcessRenderAudio(AudioBuffer& audio);
  int ProcessCaptureAudio(AudioBuffer& audio, float voice_probability);

 private:
  int InitializeHandle(EdInstance* ed) const override;
  int ConfigureHandle(EdInstance* ed) const override;
  int num_handles_required() const override { return num_channel_pairs(); }
  int GetHandleError(EdInstance* ed) const override;

  // Each received packet comes here: while the stage is off, it doesn't wait for a frame's processing.
  int OnFirst(auto function, auto... arguments) const {
    // This check is made without the lock, so the stage may change before the lock is held. That
    // is why the handles are counted again below.
    if (!is_enabled()) return 0;
    const auto hold = Lock();
    // The braces let a bool or an int through but refuse a type that int might not hold.
    return num_handles() == 0 ? kApmNoHandle : int{function(handle(0), arguments...)};
  }

  // They are atomic because the getters above read them without the lock.
  std::atomic<int> device_sample_rate_hz_ = 48000;
  std::atomic<bool> delay_logging_ = false;
  std::atomic<bool> auto_delay_ = false;
  std::atomic<int> magic_id_ = 0;
};

// The detector that the module owns.
class ExceptionDetectionImplWrapper final : public ExceptionDetectionImpl {
 public:
  static std::unique_ptr<ExceptionDetectionImplWrapper> Create(ComponentHost& apm) {
    return std::make_unique<ExceptionDetectionImplWrapper>(apm);
  }

  using ExceptionDetectionImpl::ExceptionDetectionImpl;
};

}  // namespace VoctaRTC
