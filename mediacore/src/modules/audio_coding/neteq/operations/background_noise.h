#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"

namespace VoctaRTC {

class PostDecodeVad;

// Learns the level and colour of the background noise from what is played between the speech.
class BackgroundNoise {
 public:
  // What long concealment ends in: the noise, the noise fading away, or nothing.
  enum Mode : int32_t { kOn = 0, kFade = 1, kOff = 2 };
  static constexpr int kMaxLpcOrder = 8;
  static constexpr size_t kMaxSamples = 720;  // one pitch period at 48 kHz

  BackgroundNoise(size_t channels, Mode mode) : channels_(channels), mode_(mode) {}

  void Reset();
  void Update(const AudioMultiVector& sync_buffer, const PostDecodeVad& vad);

  // Shapes white noise, of unit variance in Q13, into the channel's background noise: at most kMaxSamples.
  // Writes silence until there is an estimate.
  void Generate(size_t channel, std::span<const int16_t> white_noise, std::span<int16_t> noise);

  // Returns true once there is an estimate.
  bool initialized() const { return initialized_; }
  Mode mode() const { return mode_; }
  void set_mode(Mode mode) { mode_ = mode; }
  // The mean energy of a sample.
  int32_t Energy(size_t channel) const { return channels_[channel].energy; }
  // How much of the noise is heard, in Q14.
  int16_t MuteFactor(size_t channel) const { return channels_[channel].mute_factor; }
  void SetMuteFactor(size_t channel, int16_t factor) { channels_[channel].mute_factor = factor; }

 private:
  struct Channel {
    int32_t energy = 2500;
    int32_t max_energy = 0;
    int32_t energy_update_threshold = 500000;
    int32_t low_energy_update_threshold = 0;  // its fraction, in Q16
    std::array<int16_t, kMaxLpcOrder> filter_state{};
    std::array<int16_t, kMaxLpcOrder + 1> filter = {4096};  // Q12
    int16_t mute_factor = 0;
    int16_t scale = 20000;
    int16_t scale_shift = 24;

    void SetThreshold(int32_t energy_now);
    // The threshold rises to four times in 4 s, so that noise that grew louder is learnt again.
    void RaiseThreshold(int32_t energy_now);
  };
  // Returns false when the noise can't be modelled.
  bool Update(Channel& channel, std::span<const int16_t> played, bool vad_running);

  std::vector<Channel> channels_;
  Mode mode_;
  bool initialized_ = false;
};

}  // namespace VoctaRTC
