#pragma once

#include "codecs/hvxc/encoder/global_pitch.h"
#include "codecs/hvxc/encoder/pitch_band.h"
#include "codecs/hvxc/encoder/window_filter.h"

namespace hvxc {

struct PitchEstimate {
  float lag;                    // whole samples; kUnvoicedLag if there is none
  float correlation;            // normalised, of the frame that the lag belongs to
  float high_band_correlation;  // of the strongest peak above 3000 Hz
};

// Finds the pitch in two bands, and mends errors of an octave with the neighbouring frames.
class PitchEstimator {
 public:
  // With `look_ahead` the result belongs to the window before this one.
  PitchEstimate pitch_estimation(const Window& window, bool previous_voiced, bool look_ahead);

 private:
  void shift_ngbPrm();
  void DecidePitchPrm(const BandResult& high, const BandResult& low);

  float TrackingPitch(bool previous_voiced) const;
  float TrackAroundGlobalPitch() const;
  float TrackingPitch1FA(bool previous_voiced, float global) const;
  float GetStdPch2Elms(const PitchRecord& current, const PitchRecord& other, const Peaks& correlation) const;
  float GetStdPch3Elms() const;
  float p_scan(const Peaks& correlation, float target) const;

  WindowHighPass<float> IPC_hp_filterp_;
  GlobalPitch global_;
  PitchRecord oldest_;  // used only when looking ahead
  PitchRecord middle_;
  PitchRecord newest_;
  Peaks peaks_;         // of the band chosen last
  Peaks peaks_before_;  // the same, a frame earlier
};

}  // namespace hvxc
