#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "common_audio/vad/vrtc_vad.h"
#include "modules/audio_coding/codecs/audio_decoder.h"

namespace VoctaRTC {

// Tells speech from silence in decoded audio.
class PostDecodeVad {
 public:
  enum SilenceMode : int { kSound = 0, kFaint = 1, kNoSpeech = 2 };

  void Enable();
  // From now on everything is taken for sound.
  void Disable();
  // Forgets what it learnt, as after a change of the output rate.
  void Restart();

  // `sid_frame`: the samples are comfort noise that the sender described.
  void Update(std::span<const int16_t> signal, AudioDecoder::SpeechType speech_type, bool sid_frame,
              int sample_rate_hz);

  bool running() const { return running_; }
  // Returns true also as long as there is nothing to tell by.
  bool active_speech() const { return active_speech_; }
  SilenceMode silence_mode() const { return silence_mode_; }

 private:
  bool ContainsSpeech(std::span<const int16_t> signal, int sample_rate_hz) const;

  struct Free {
    void operator()(VrtcVadInst* vad) const { VrtcVad_Free(vad); }
  };
  std::unique_ptr<VrtcVadInst, Free> vad_;
  bool running_ = false;
  bool active_speech_ = true;
  SilenceMode silence_mode_ = kSound;
};

}  // namespace VoctaRTC
