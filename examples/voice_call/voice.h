#pragma once

#include <chrono>
#include <mutex>
#include <span>

#include "mediacore/i_audio_frame_observer.h"
#include "wav_file.h"

// Microphone and loudspeaker of one party: says a recording over and over, at its sample rate, and keeps what
// is heard.
class Voice : public vocta::media::IAudioFrameObserver {
 public:
  using Clock = std::chrono::steady_clock;

  Voice(Sound speech, int hearingRate) : m_speech(std::move(speech)), m_heard{.sampleRate = hearingRate} {}

  int speakingRate() const { return m_speech.sampleRate; }
  int hearingRate() const { return m_heard.sampleRate; }

  void startToSpeak();
  // When the first sample left, and when the first was heard.
  Clock::time_point speakingSince();
  Clock::time_point hearingSince();
  Sound heard();
  // In dB below the loudest possible.
  double levelOfLastSecond();

  void speak(std::span<int16_t> sound);
  void hear(std::span<const int16_t> sound);

  bool onCapturedAudioFrame(AudioFrame& frame) override {
    speak({frame.buffer, static_cast<size_t>(frame.samples)});
    return true;
  }
  bool onPlayedAudioFrame(AudioFrame& frame) override {
    hear({frame.buffer, static_cast<size_t>(frame.samples)});
    return true;
  }
  void onRemoteUserAudioFrame(uint32_t, AudioFrame&) override {}

 private:
  const Sound m_speech;
  std::mutex m_lock;
  bool m_isSpeaking = false;
  size_t m_position = 0;
  Clock::time_point m_speakingSince;
  Clock::time_point m_hearingSince;
  Sound m_heard;
};

// How well a speech arrived.
struct Reception {
  double delayMs = 0;       // from mouth to ear, in the middle
  double arrivedShare = 0;  // of what was said
};

// Looks for each piece of the speech in what was heard. `headStartMs` is how long the speaker had spoken when
// the listener began to hear.
Reception compare(const Sound& speech, const Sound& heard, double headStartMs);
