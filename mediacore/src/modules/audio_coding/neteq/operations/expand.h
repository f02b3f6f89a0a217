#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"

namespace VoctaRTC {

class BackgroundNoise;
class RandomVector;
class SyncBuffer;

// Conceals missing sound: goes on with the last pitch periods, mixed with noise of the same colour, which
// fade into the background noise.
class Expand {
 public:
  static constexpr int kNoPacket = -1;

  Expand(BackgroundNoise& background_noise, SyncBuffer& sync_buffer, RandomVector& random_vector,
         int sample_rate_hz, size_t channels);

  // The next Process starts a new period of concealment.
  void Reset();
  // Writes one pitch period into an empty output. It also blends into what the sync buffer ends with.
  void Process(AudioMultiVector* output);
  // Let the next Process go on at the present level, for sound that returns to be joined with.
  void SetParametersForNormalAfterExpand();
  void SetParametersForMergeAfterExpand();

  // Samples to the next packet in the buffer, or kNoPacket. The voice fades sooner when there is long to go.
  void set_distance_to_next_packet(int samples) { distance_to_next_packet_ = samples; }

  // How many samples of the future it needs to start from.
  size_t overlap_length() const { return overlap_length_; }
  size_t max_lag() const { return max_lag_; }
  // What is left of the voice, in Q14.
  int16_t MuteFactor(size_t channel) const { return channels_[channel].mute_factor; }
  bool TooManyExpands() const { return consecutive_expands_ >= kMaxConsecutiveExpands; }

 private:
  static constexpr int kLpcOrder = 6;
  static constexpr int kMaxConsecutiveExpands = 200;
  static constexpr int kMaxFsMult = 6;
  static constexpr int kMaxLag = 120 * kMaxFsMult;
  static constexpr int kMaxOverlap = 5 * kMaxFsMult;

  struct Channel {
    int16_t mute_factor = 16384;                            // Q14
    std::array<int16_t, kLpcOrder + 1> ar_filter = {4096};  // Q12
    std::array<int16_t, kLpcOrder> ar_filter_state{};
    int16_t ar_gain = 0;
    int16_t ar_gain_scale = 0;
    int voice_mix_factor = 0;          // share of the voice, in Q14
    int current_voice_mix_factor = 0;  // on its way there
    // The last pitch period, and the one before it at the same level, each with the overlap before it.
    AudioVector expand_vector0;
    AudioVector expand_vector1;
    bool onset = false;  // the voice was growing louder
    int mute_slope = 0;  // Q20
  };
  // The pitch period by least difference and by correlation.
  struct PitchLags {
    int distortion;
    int correlation;
  };
  // Two neighbouring pitch periods compared.
  struct Likeness {
    int correlation;      // Q14
    int amplitude_ratio;  // Q13
  };

  void AnalyzeSignal();
  PitchLags FindPitch(std::span<const int16_t> history) const;
  Likeness AnalyzeVoiced(Channel& channel, std::span<const int16_t> history, PitchLags lags) const;
  void AnalyzeUnvoiced(Channel& channel, std::span<const int16_t> history) const;
  void SetMuteSlope(Channel& channel, int amplitude_ratio, int lag) const;
  void MakeFirstNoise(int lag);
  void MakeNoise(std::span<int16_t> noise);

  void MoveLagIndex();
  void ExpandChannel(size_t index, std::span<int16_t> output);
  void MakeVoiced(const Channel& channel, std::span<int16_t> voiced) const;
  void MakeUnvoiced(Channel& channel, std::span<int16_t> unvoiced) const;
  void Mix(Channel& channel, const int16_t* voiced, const int16_t* unvoiced, std::span<int16_t> output) const;
  void RaiseMuteSlope(Channel& channel) const;
  void Mute(Channel& channel, std::span<int16_t> output) const;
  void AddBackgroundNoise(size_t index, std::span<int16_t> output);

  BackgroundNoise& background_noise_;
  SyncBuffer& sync_buffer_;
  RandomVector& random_vector_;
  const int sample_rate_hz_;
  const int fs_mult_;
  const size_t overlap_length_;
  bool first_expand_ = true;
  int consecutive_expands_ = 0;
  size_t max_lag_ = 0;
  std::array<size_t, 3> lags_{};  // each period takes the next of them, to and fro
  int lag_index_direction_ = 0;
  int lag_index_ = 0;
  bool stop_muting_ = false;
  int distance_to_next_packet_ = 0;
  std::array<int16_t, kMaxLag + 30> noise_{};
  std::vector<Channel> channels_;
};

}  // namespace VoctaRTC
