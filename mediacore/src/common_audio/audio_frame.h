#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace VoctaRTC {

// 10 ms of interleaved 16-bit audio, with its format and a few tags: what the stages of the media engine hand
// on to each other.
class AudioFrame {
 public:
  // Room for any frame, all channels together.
  static constexpr int kMaxSamples = 3840;

  enum SpeechType : int32_t {
    kNormalSpeech = 0,
    kConcealment = 1,
    kComfortNoise = 2,
    kConcealmentIntoComfortNoise = 3,
    kUndefined = 4,
  };
  enum VADActivity : int32_t { kVadActive = 0, kVadPassive = 1, kVadUnknown = 2 };

  static constexpr uint32_t kUnknownEnergy = 0xFFFFFFFF;

  virtual ~AudioFrame() = default;

  int32_t id_ = -1;         // of the producer
  uint32_t timestamp_ = 0;  // in samples
  int16_t data_[kMaxSamples] = {};
  int32_t samples_per_channel_ = 0;
  int32_t sample_rate_hz_ = 0;
  int32_t num_channels_ = 1;
  SpeechType speech_type_ = kUndefined;
  VADActivity vad_activity_ = kVadUnknown;
  uint32_t energy_ = kUnknownEnergy;
};

// The samples of all channels.
inline std::span<int16_t> Samples(AudioFrame& frame) {
  return {frame.data_, static_cast<size_t>(frame.samples_per_channel_ * frame.num_channels_)};
}

}  // namespace VoctaRTC
