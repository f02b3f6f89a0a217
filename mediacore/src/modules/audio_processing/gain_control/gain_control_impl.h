#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/gain_control/vrtc_agc.h"
#include "modules/audio_processing/processing_component.h"
#include "modules/audio_processing/stages/compressor.h"

namespace VoctaRTC {

// One gain control for each captured channel; the device gets the mean of their levels.
class GainControlImpl : public Component<GainControl, AnalogAgcState, VrtcAgc_Create, VrtcAgc_Free> {
 public:
  using Component::Component;

  int set_stream_analog_level(int level) override;
  int stream_analog_level() override { return analog_level_; }
  int set_mode(AgcModes mode) override;
  AgcModes mode() const override { return mode_; }
  int set_target_level_dbfs(int level) override;
  int target_level_dbfs() const override { return target_level_dbfs_; }
  int set_compression_gain_db(int gain) override;
  int compression_gain_db() const override { return compression_gain_db_; }
  int enable_limiter(bool enable) override { return Reconfigure(limiter_on_, enable); }
  bool is_limiter_enabled() const override { return limiter_on_; }
  int set_analog_level_limits(int minimum, int maximum) override;
  int analog_level_minimum() const override { return level_min_; }
  int analog_level_maximum() const override { return level_max_; }
  bool stream_is_saturated() const override { return is_saturated_; }

  int Initialize() override;
  int ProcessRenderAudio(AudioBuffer& audio);
  // The first runs before the other stages, the second after them.
  int AnalyzeCaptureAudio(AudioBuffer& audio);
  int ProcessCaptureAudio(AudioBuffer& audio);

  // These are for what is played, and work also while the stage is off.

  // Attenuates a mono frame as the device and its routing need it. Takes no lock.
  void ProcessRenderFrame(AudioFrame& frame) const;
  // A ratio of 1 or less is ignored.
  void SetCompressionParameters(float ratio);
  // Compresses the first channel. Fails before there has been a ratio.
  int ProcessCompressAudio(AudioBuffer& audio);

 private:
  int InitializeHandle(AnalogAgcState* agc) const override;
  int ConfigureHandle(AnalogAgcState* agc) const override;
  int num_handles_required() const override { return apm_.num_output_channels(); }

  // Whether what is in the sound isn't the near talker's voice.
  bool HasEchoOrInterference() const;

  std::atomic<AgcModes> mode_ = kAgcAdaptiveAnalog;
  std::atomic<int> level_min_ = 0;
  std::atomic<int> level_max_ = 255;
  std::atomic<bool> limiter_on_ = true;
  std::atomic<int> target_level_dbfs_ = 3;
  std::atomic<int> compression_gain_db_ = 9;
  std::atomic<int> analog_level_ = 0;
  std::atomic<bool> is_saturated_ = false;
  bool analog_level_given_ = false;
  std::vector<int> channel_levels_;
  std::unique_ptr<Compressor> compressor_;
};

}  // namespace VoctaRTC
