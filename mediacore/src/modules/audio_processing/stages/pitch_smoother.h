#pragma once

#include "modules/audio_processing/audio_buffer.h"
#include "modules/audio_processing/audio_processing.h"

namespace VoctaRTC {

// On a speakerphone, lowers the captured sound by up to 20 dB where it is unlikely to be a voice: what is
// left of the echo. The gain rises at once and falls slowly.
class PitchSmoother {
 public:
  explicit PitchSmoother(const AudioProcessing& apm) : apm_(apm) {}

  void set_enabled(bool enabled) { enabled_ = enabled; }
  // Changes the first channel.
  void ProcessStream(AudioBuffer& audio, float voice_probability, bool echo_cancellation_enabled,
                     bool nearend_signal_on);

 private:
  float NextTarget(AudioBuffer::Samples samples, float voice_probability, bool nearend_signal_on);

  const AudioProcessing& apm_;
  bool enabled_ = false;
  float gain_ = 0;
  float last_probability_ = 0;
  bool was_nearend_on_ = false;
  int hang_frames_ = 0;
};

}  // namespace VoctaRTC
