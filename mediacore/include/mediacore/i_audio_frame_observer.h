#pragma once

#include <cstdint>

namespace vocta::media {

// Lets the application hear, and change, the sound of a call. Called on the audio threads, which wait for it:
// it must return within a few milliseconds and not call the engine.
class IAudioFrameObserver {
 public:
  struct AudioFrame {
    int type = 0;     // 16-bit PCM
    int samples = 0;  // of each channel
    int bytesPerSample = 2;
    int channels = 0;
    int samplesPerSec = 0;
    int16_t* buffer = nullptr;  // channels interleaved
  };

  virtual ~IAudioFrameObserver() = default;
  // Before it's encoded. False gives no sound back; see the modes of the raw audio format.
  virtual bool onCapturedAudioFrame(AudioFrame& frame) = 0;
  // All remote users together, before it's played.
  virtual bool onPlayedAudioFrame(AudioFrame& frame) = 0;
  // One remote user. Changes aren't heard.
  virtual void onRemoteUserAudioFrame(uint32_t uid, AudioFrame& frame) = 0;
};

}  // namespace vocta::media
