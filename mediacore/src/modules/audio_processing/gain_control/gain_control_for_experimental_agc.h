/*
 * Passes the gain control's settings through to a wrapped stage while keeping the microphone's
 * level in volume_. The engine's level goes both there and to the wrapped stage, but
 * stream_analog_level reads volume_ alone, so what the wrapped stage works out for itself doesn't
 * reach the engine. The level manager uses the same field through VolumeCallbacks.
 */
#pragma once

#include <atomic>

#include "modules/audio_processing/audio_processing_stages.h"

namespace VoctaRTC {

// The microphone's level, 0 to 255, as the level manager reaches it.
class VolumeCallbacks {
 public:
  virtual ~VolumeCallbacks() = default;
  virtual void SetMicVolume(int volume) = 0;
  virtual int GetMicVolume() = 0;
};

// Stands between the voice engine and the gain control, and hands on everything but the new level of the
// microphone: that is the level manager's.
class GainControlForExperimentalAgc : public GainControl, public VolumeCallbacks {
 public:
  explicit GainControlForExperimentalAgc(GainControl& wrapped) : wrapped_(wrapped) {}

  void SetMicVolume(int volume) override { volume_ = volume; }
  int GetMicVolume() override { return volume_; }

  int set_stream_analog_level(int level) override {
    // Stored before the wrapped stage checks it, so volume_ takes the engine's level even when the
    // call returns an error.
    volume_ = level;
    return wrapped_.set_stream_analog_level(level);
  }
  int stream_analog_level() override { return volume_; }
  int set_mode(AgcModes mode) override {
    const int result = wrapped_.set_mode(mode);
    // A refused mode leaves mode_ as it was; after any other result mode() reports the new one.
    if (result != kApmBadParameter) mode_ = mode;
    return result;
  }
  AgcModes mode() const override { return mode_; }

  int Enable(bool enable) override { return wrapped_.Enable(enable); }
  bool is_enabled() const override { return wrapped_.is_enabled(); }
  int set_target_level_dbfs(int level) override { return wrapped_.set_target_level_dbfs(level); }
  int target_level_dbfs() const override { return wrapped_.target_level_dbfs(); }
  int set_compression_gain_db(int gain) override { return wrapped_.set_compression_gain_db(gain); }
  int compression_gain_db() const override { return wrapped_.compression_gain_db(); }
  int enable_limiter(bool enable) override { return wrapped_.enable_limiter(enable); }
  bool is_limiter_enabled() const override { return wrapped_.is_limiter_enabled(); }
  int set_analog_level_limits(int minimum, int maximum) override {
    return wrapped_.set_analog_level_limits(minimum, maximum);
  }
  int analog_level_minimum() const override { return wrapped_.analog_level_minimum(); }
  int analog_level_maximum() const override { return wrapped_.analog_level_maximum(); }
  bool stream_is_saturated() const override { return wrapped_.stream_is_saturated(); }

 private:
  // Not owned: it has to outlive this object.
  GainControl& wrapped_;
  // Atomic because the engine and the level manager may be on different threads; the last writer
  // wins.
  std::atomic<int> volume_ = 0;
  std::atomic<AgcModes> mode_ = kAgcFixedDigital;
};

}  // namespace VoctaRTC
