#pragma once

#include <array>
#include <optional>
#include <span>

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/audio_processing.h"

namespace VoctaRTC {

// An equaliser of octave bands from 31 Hz up: 8, 9 or 10 of them at 8, 16 or 32 kHz. At any other rate it
// leaves the sound alone. Each band is split from the rest by two warped all-passes.
class GraphicEQ {
 public:
  static constexpr int kMaxBands = 10;

  explicit GraphicEQ(int sample_rate_hz);

  void ResetSampleRate(int sample_rate_hz);
  // Lowers the band by 3 dB. The five lowest are too narrow to be lowered alone: those below go with them.
  void IncreaseSuppression(int band);
  void ProcessEqualization(std::span<float> samples);

 private:
  // Two first-order all-passes in a row.
  class AllPassPair {
   public:
    float Next(float in, float warp);

   private:
    float in_ = 0;
    float middle_ = 0;
    float out_ = 0;
  };
  struct Band {
    float user_gain = 1;
    float gain = 0;
    AllPassPair split;
    AllPassPair join;
  };

  void UpdateInternalBandGains();

  std::span<const float> warps_;
  std::span<const float> gain_modifiers_;
  std::array<Band, kMaxBands> bands_;
};

// The equaliser as a stage for the captured sound of a speakerphone, which gives way where it howls.
class Equalization {
 public:
  explicit Equalization(const AudioProcessing& apm) : apm_(apm) {}

  // The number of bands follows the rate.
  void Initialize(int sample_rate_hz) { sample_rate_hz_ = sample_rate_hz; }
  void ReInitialize(int sample_rate_hz);
  void Enable(bool enable);

  // Returns the first band whose frequency is higher.
  static int MapFrequencySubband(float hz);
  void IncreaseSubbandSuppression(int band);
  // Changes the first channel.
  void ProcessStream(AudioBuffer& audio, bool howling, bool active, float howling_hz);

 private:
  const AudioProcessing& apm_;
  std::optional<GraphicEQ> equalizer_;
  bool enabled_ = false;
  int sample_rate_hz_ = 16000;
};

}  // namespace VoctaRTC
