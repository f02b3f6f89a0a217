#pragma once

#include <array>

#include "modules/audio_processing/echo_canceller/block_spectrum.h"

namespace VoctaRTC::aec {

// The linear model of the room: partitions of 64 taps each, run and adapted in the frequency domain.
struct AdaptiveFilter {
  // Takes the newest far spectrum; the oldest leaves.
  void Insert(const PackedSpectrum& far, const Bins& far_power);
  // Returns the power of all stored far spectra together.
  Bins StoredPower() const;
  // Returns the partition with the most energy, where the direct sound lies.
  int PeakPartition() const;

  // These look at the first partition alone: what is wrong anywhere soon is wrong there.
  bool HasBadValues() const;
  bool HasWeightThatIsNoNumber() const;
  void ClearWeights() { weights = {}; }
  void Clear();

  // The far spectrum that a partition works on.
  const PackedSpectrum& FarOf(int partition) const {
    const int slot = position + partition;
    return history[slot < partitions ? slot : slot - partitions];
  }

  std::array<PackedSpectrum, kMaxPartitions> weights = {};
  std::array<PackedSpectrum, kMaxPartitions> history = {};
  std::array<Bins, kMaxPartitions> history_power = {};
  int position = 0;  // of the newest far spectrum in the history
  int partitions = kMaxPartitions;
  float mu = 0;
  float error_threshold = 0;
};

// These are the heavy steps of a block.

// Returns the spectrum of the echo.
extern PackedSpectrum (*VoctaRtcAec_FilterFar)(const AdaptiveFilter& filter);
// Makes the error a step of adaptation: relative to the far power, and limited.
extern void (*VoctaRtcAec_ScaleErrorSignal)(const AdaptiveFilter& filter, const Bins& far_power,
                                            PackedSpectrum& error);
extern void (*VoctaRtcAec_FilterAdaptation)(AdaptiveFilter& filter, const PackedSpectrum& step);

}  // namespace VoctaRTC::aec
