// How both echo controllers turn coherence into suppression.
#pragma once

#include <span>

#include "modules/audio_processing/echo_canceller/block_spectrum.h"

namespace VoctaRTC::aec {

// The gains of a band, in their order.
class SortedBand {
 public:
  explicit SortedBand(std::span<const float> gains);

  float lower_quartile() const { return values_[last_ / 4]; }
  float median() const { return values_[last_ / 2]; }
  float upper_quartile() const { return values_[3 * last_ / 4]; }

 private:
  Bins values_;
  size_t last_;
};

// The power to which the gains are raised, so that the lowest of late comes down to a target.
class Overdrive {
 public:
  // The target is the natural logarithm of a gain.
  void Update(float low_gain, float target, float minimum, int rate_factor);
  void Set(float overdrive) { wanted_ = overdrive; }
  float value() const { return smoothed_; }

 private:
  float lowest_gain_ = 1;
  float recent_minimum_ = 1;
  int blocks_until_change_ = 0;
  float wanted_ = 2;
  float smoothed_ = 2;
};

// Deepens the gains: each is drawn down towards `feedback_gain` and raised to a power, both more so at high
// frequencies.
extern void (*VoctaRtcAec_OverdriveAndSuppress)(Bins& gains, float feedback_gain, float overdrive);

}  // namespace VoctaRTC::aec
