#pragma once

#include "modules/audio_processing/echo_canceller/overdrive.h"
#include "modules/audio_processing/echo_control_mobile/aecm_detectors.h"

namespace VoctaRTC::aecm {

enum EchoState { kNoEcho = 0, kEchoOnly = 1, kNearEndOnly = 2, kDoubleTalk = 3 };

// The gains of the mobile echo controller: the more a bin is like the far end, the lower; then shaped by who
// talks, and for the device.
class GainDecision {
 public:
  GainDecision();

  // Returns the mean coherence of the bins 4 to 24.
  float UpdateCoherence(const Spectrum& far, const Spectrum& near, float near_unit);
  // `near` is the noisy spectrum, `blocks` the number since the start.
  Bins Decide(const Observation& block, const TalkDetector& talk, const Spectrum& near, int blocks,
              int rate_factor);

  EchoState echo_state() const { return echo_state_; }
  // The high band passes only while the near end talks alone.
  static float HighBandGain(const TalkDetector& talk, int device, int blocks);

 private:
  void UpdateBandStatistics(const Bins& gains, const Spectrum& near);

  aec::Spectrum cross_ = {};
  Bins far_power_;
  Bins near_power_;
  Bins coherence_ = {};
  aec::Overdrive overdrive_;
  // The levels of what the gains leave of the lower and the upper half.
  float lower_level_ = 0;
  float upper_level_ = 0;
  float high_band_ratio_ = 0;
  EchoState echo_state_ = kNoEcho;
};

}  // namespace VoctaRTC::aecm
