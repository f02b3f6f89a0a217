#pragma once

#include <cstdint>
#include <vector>

#include "common_audio/audio_file/audio_file_pcm_buffer.h"
#include "common_audio/audio_frame.h"
#include "common_audio/resampler/push_resampler.h"
#include "mediacore/i_audio_frame_observer.h"

namespace VoctaRTC {

// What the application does with the sound. When it reads and writes, the engine hears it one of the
// application's blocks later, and silence until then.
enum RawAudioUseMode : int32_t { kRawAudioRead = 0, kRawAudioWrite = 1, kRawAudioReadWrite = 2 };

// Stands between the engine's 10 ms frames and the format and block size that the application's observer
// wants.
class RawAudioHandler {
 public:
  using Observer = vocta::media::IAudioFrameObserver;
  using Callback = bool (Observer::*)(Observer::AudioFrame&);

  static constexpr int kMaxRequiredSamples = AudioFrame::kMaxSamples;

  // A value of -1 takes the rate or the channel count of the first frame.
  void SetFormat(int sample_rate_hz, int channels, RawAudioUseMode mode);
  // Sets how many samples, over all channels, the observer gets at once; -1 is 10 ms.
  void SetRequiredSamples(int samples) { required_samples_ = samples; }
  int required_samples() const { return required_samples_; }
  RawAudioUseMode mode() const { return mode_; }
  int channels() const { return channels_; }

  // Returns false when the observer's blocks are shorter than 10 ms.
  bool CheckRawAudioDataFormat(const AudioFrame& frame);
  // Shows the frame to the observer and takes what comes back. Check the format first.
  void Exchange(Observer& observer, Callback callback, AudioFrame& frame);

 private:
  int BlockSamples() const { return channels_ * (sample_rate_hz_ / 100); }
  int ObserverSamples() const { return required_samples_ < 0 ? BlockSamples() : required_samples_; }
  bool HasFormatOf(const AudioFrame& frame) const;

  void Collect(const AudioFrame& frame);
  // Calls the observer with what scratch_ holds.
  bool Call(Observer& observer, Callback callback);
  // Puts into the frame what the observer gave back.
  void Refill(AudioFrame& frame);

  int sample_rate_hz_ = -1;
  int channels_ = -1;
  int required_samples_ = -1;
  RawAudioUseMode mode_ = kRawAudioRead;
  PushResampler to_observer_resampler_;
  PushResampler from_observer_resampler_;
  AudioFilePCMBuffer to_observer_{2048};
  AudioFilePCMBuffer from_observer_{2048};
  std::vector<int16_t> scratch_ = std::vector<int16_t>(kMaxRequiredSamples);
};

}  // namespace VoctaRTC
