#pragma once

#include <atomic>

namespace VoctaRTC {

class AudioBuffer;
class AudioFrame;

// Raises or mutes a signal. What would clip is bent towards full scale.
class UniversalGainProcessor {
 public:
  // Gains between 0 and 2 change nothing. Callable from any thread.
  void set_gain(float gain) { gain_ = gain; }

  void ProcessAudioBuffer(AudioBuffer& audio) const;
  // A tenth louder than ProcessAudioBuffer.
  void ProcessAudioFrame(AudioFrame& frame) const;

 private:
  std::atomic<float> gain_ = 1;
};

}  // namespace VoctaRTC
