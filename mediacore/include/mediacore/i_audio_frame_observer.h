#pragma once

#include <cstdint>

namespace vocta::media {

// Lets the application hear, and change, the sound of a call. Called on the audio threads, which wait for it:
// it must return within a few milliseconds and not call the engine.
//
// Two parameters choose the frames' format, for what is captured and for what is played:
//   "che.audio.set_capture_raw_audio_format": {"sampleRate": 16000, "channelCnt": 1, "mode": 1}
//   "che.audio.set_render_raw_audio_format": {"sampleRate": 16000, "channelCnt": 1, "mode": 0}
// In mode 0 the observer reads the sound, in mode 1 it writes it, in mode 2 it does both.
//
// An application that brings and takes all sound itself also sets "che.audio.external_device". All three are
// set before each call, even if they were for the last one: without the device, and with none in the machine,
// the call has no sound and the error is "media engine failed to start call". A file played with
// "che.audio.start_file_as_playout" then reaches the others only if "che.audio.external.to.apm" is set too.
//
// Without a new interface version only fields are added, at the end of AudioFrame.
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
  // Called with the captured sound before it's encoded. False gives no sound back; see the modes.
  virtual bool onCapturedAudioFrame(AudioFrame& frame) = 0;
  // Called with the sound of all remote users together, before it's played.
  virtual bool onPlayedAudioFrame(AudioFrame& frame) = 0;
  // Called with the sound of one remote user. Changes aren't heard. The rate is the highest that any user
  // sends, so it changes during a call: a recording has to follow `samplesPerSec`, or it plays at the wrong
  // speed.
  virtual void onRemoteUserAudioFrame(uint32_t uid, AudioFrame& frame) = 0;
};

}  // namespace vocta::media
