#pragma once

#include <cstdint>

#include "modules/audio_processing/echo_canceller/activity.h"
#include "modules/audio_processing/echo_canceller/block_spectrum.h"
#include "modules/audio_processing/echo_canceller/coherence.h"
#include "modules/audio_processing/echo_canceller/overdrive.h"

namespace VoctaRTC::aec {

// The non-linear processor: takes away the echo that the filter leaves, by a gain for each bin, and fills the
// holes with noise like the room's.
class EchoSuppressor {
 public:
  // What the rest of the canceller knows of the block.
  struct Situation {
    const Coherence& coherence;
    const Activity& activity;
    const NoiseFloor& noise;
    BandLevels levels;
    Smoothing smoothing;
    int rate_factor;
    int nlp_level;
    bool extended_filter;
    bool on_headset;
    bool starting_on_speakerphone;
    float erl_db;
  };

  // Changes the windowed spectrum of the filter's error.
  void Process(const Situation& situation, PackedSpectrum& spectrum);

  bool has_echo() const { return has_echo_; }
  // Returns the gain for the band above: the mean of the upper half of the last gains.
  float high_band_gain() const { return Mean(std::span(gains_).subspan(kBlockLength / 2, kBlockLength / 2)); }
  // Returns the average over the last whole 1250 blocks.
  float average_gain() const { return average_gain_; }

 private:
  // Two gains that stand for the preferred band.
  struct Feedback {
    float gain;
    float low;
  };
  // Where echo is nearly sure, all bins get one low gain.
  enum class Floor { kNone, kQuartile, kDeep };

  Feedback DecideGains(const Situation& situation);
  Floor RequestFloor(const Situation& situation, float low_gain) const;
  void ApplyFloor(const Situation& situation, Floor request);
  bool IsOnlyResidualEcho(const Situation& situation) const;
  void Override(PackedSpectrum& spectrum);
  void AddComfortNoise(const Bins& noise_power, PackedSpectrum& spectrum);
  void UpdateAverageGain();

  Bins gains_ = {};
  float low_band_gain_ = 0;
  bool near_end_alone_ = false;
  bool has_echo_ = false;

  float coherence_minimum_ = 1;  // 1 while no echo has been seen for long
  Overdrive overdrive_;

  Bins output_psd_ = {};
  uint32_t seed_ = 777;
  float gain_sum_ = 0;
  int gain_blocks_ = 0;
  float average_gain_ = 0;
};

}  // namespace VoctaRTC::aec
