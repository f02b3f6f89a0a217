#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "modules/audio_processing/gain_control/agc.h"
#include "modules/audio_processing/gain_control/gain_control_for_experimental_agc.h"

namespace VoctaRTC {

// Brings the voice to its target loudness: with the gain control's compressor as far as that goes, and beyond
// with the microphone's level. Backs off from clipping, and respects a level that the user has set. Not
// thread-safe.
class AgcManagerDirect {
 public:
  // At the start, a level below `startup_min_level` is raised to it.
  AgcManagerDirect(GainControl& gain_control, VolumeCallbacks& volume, int startup_min_level)
      : AgcManagerDirect(std::make_unique<Agc>(), gain_control, volume, startup_min_level) {}
  AgcManagerDirect(std::unique_ptr<Agc> agc, GainControl& gain_control, VolumeCallbacks& volume,
                   int startup_min_level);

  // Sets the gain control up. Only the first success does anything. Returns 0 or -1.
  int Initialize();
  // Looks for clipping in the frame as it was captured.
  void AnalyzePreProcess(const int16_t* const* channels, int num_channels, int samples_per_channel);
  // Takes 10 ms of sound without echo and noise.
  void Process(std::span<const int16_t> audio, int sample_rate_hz);
  void SetCaptureMuted(bool muted);
  // Begins anew for another microphone, but doesn't raise it as at the start.
  void ForgetMicrophone();
  float voice_probability() const { return agc_->voice_probability(); }

 private:
  static constexpr int kMaxLevel = 255;
  static constexpr int kDefaultCompressionGain = 7;
  static constexpr int kMaxCompressionGain = 12;
  static constexpr int kClippedWaitFrames = 300;

  // Returns nothing for a level that can't be worked with.
  std::optional<int> ReadVolume(bool accepts_zero);
  void CheckVolumeAndReset();
  void SetLevel(int new_level);
  void SetMaxLevel(int level);
  void UpdateGain();
  void UpdateCompressor();

  const std::unique_ptr<Agc> agc_;
  GainControl& gain_control_;
  VolumeCallbacks& volume_;
  const int startup_min_level_;

  int frames_after_clipping_ = kClippedWaitFrames;
  int level_ = 0;
  int max_level_ = kMaxLevel;
  int max_compression_gain_ = kMaxCompressionGain;
  int compression_target_ = kDefaultCompressionGain;
  int compression_ = kDefaultCompressionGain;
  float compression_smoothed_ = kDefaultCompressionGain;
  bool muted_ = false;
  bool recheck_volume_ = true;
  bool in_startup_ = true;
  bool initialized_ = false;
};

}  // namespace VoctaRTC
