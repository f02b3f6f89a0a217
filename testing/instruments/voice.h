#pragma once

#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "mediacore/i_audio_frame_observer.h"
#include "platform/simulated_audio.h"
#include "testing/instruments/voice_judge.h"
#include "testing/sounds/room.h"

// Mouth and ear of one party: says a recording over and over, at its sample rate, and keeps what is heard.
// The engine reaches it as the application's frame observer, or through simulated hardware.
class Voice : public vocta::media::IAudioFrameObserver {
 public:
  Voice(Sound speech, int hearingRate);
  ~Voice();

  // The engine finds a microphone, which speaks, and a loudspeaker, which hears.
  void plugInDevices();
  void unplugDevices();

  // What is heard comes back into the microphone, so many dB quieter; the noise is there always.
  void enterRoom(std::optional<double> echoLossDb, std::optional<double> noiseDbfs);

  int speakingRate() const { return m_speech.sampleRate; }
  int hearingRate() const { return m_heard.sound.sampleRate; }

  void startToSpeak();
  void stopSpeaking();
  // Called after a turn of speaking, and a second in which nobody spoke.
  OwnEcho ownEcho(double roundTripMs);
  // Returns when the pieces began that were said since the last call.
  std::vector<CallClock::time_point> takeTimesOfPieces();
  Recording heard();
  // Returns the level in dB below the loudest possible.
  double levelOfLastSecond();
  // For long calls, of which only that level is wanted.
  void forgetAllButLastSecond();

  bool onCapturedAudioFrame(AudioFrame& frame) override;
  bool onPlayedAudioFrame(AudioFrame& frame) override;
  void onRemoteUserAudioFrame(uint32_t, AudioFrame&) override {}

 private:
  // Simulated hardware says at which second the first sample sounds.
  void speak(std::span<int16_t> sound, std::optional<double> start = {});
  void say(std::span<int16_t> sound);
  void hear(std::span<const int16_t> sound, std::optional<double> start = {});
  size_t sampleAt(double seconds) const;
  std::vector<int16_t> takeSoundBetween(double start, double end);

  const Sound m_speech;
  std::vector<AudioDeviceID> m_devices;
  std::mutex m_lock;
  bool m_isSpeaking = false;
  size_t m_position = 0;
  std::vector<CallClock::time_point> m_timesOfPieces;
  Recording m_heard;
  size_t m_turnStart = 0;  // in what was heard
  size_t m_turnEnd = 0;
  std::optional<sounds::Room> m_room;
  std::vector<int16_t> m_soundOnItsWay;  // from a simulated loudspeaker into the room, by `sampleAt`
};
