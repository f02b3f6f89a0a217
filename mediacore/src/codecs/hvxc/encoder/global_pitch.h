#pragma once

#include "codecs/hvxc/encoder/frequency_balance.h"
#include "codecs/hvxc/encoder/pitch_band.h"

namespace hvxc {

// The speaker's pitch: a lag that two clear frames in a row have shown. It lapses unless it is seen again.
class GlobalPitch {
 public:
  void CheckGlobalPitch(const PitchRecord& current, float previous_pitch, const Balance& balance);

  // Returns 0 while there is no global pitch.
  float global_pitch() const { return pitch_; }
  float prevGp() const { return pitch_before_; }
  float gpMax() const { return largest_; }

 private:
  void Consider(const PitchRecord& current, float previous_pitch);
  void Replace(float pitch);
  void Age();

  float pitch_ = 0;
  float pitch_before_ = 0;
  float largest_ = 0;
  float last_candidate_ = 0;
  bool candidate_in_last_frame_ = false;
  int frames_held_ = 0;
  int noise_frames_ = 0;
};

}  // namespace hvxc
