#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"

namespace VoctaRTC {

class Expand;
class SyncBuffer;

// Joins decoded sound to concealment of which some is still to be played: finds where both fit, and fades
// over at the same level.
class Merge {
 public:
  Merge(int sample_rate_hz, size_t channels, Expand& expand, SyncBuffer& sync_buffer);

  // `input` is interleaved. The mute factors (Q14) are each channel's level after concealment, and rise back
  // to full. Rewrites the sync buffer's future, and writes into an empty output what follows it. Returns the
  // output's length in samples of each channel.
  size_t Process(std::span<const int16_t> input, std::span<int16_t> external_mute_factors,
                 AudioMultiVector* output);

  // Decoded samples that it needs, all channels together.
  size_t RequiredFutureSamples() const { return samples_per_call_ * channels_; }

 private:
  struct Level {
    int16_t expanded_peak;
    int16_t input_peak;
    int mute_factor;  // brings the input down to the concealment's level
  };

  // Fills expanded_ with what would be played if nothing came. Returns how much of it the sync buffer holds.
  size_t GetExpandedSignal();
  Level SignalScaling(std::span<const int16_t> input, std::span<const int16_t> expanded) const;
  // The sample of the concealment at which the input fits best.
  size_t FindJoint(std::span<const int16_t> input, size_t old_length, const Level& level) const;
  void Join(std::span<int16_t> input, std::span<const int16_t> expanded, size_t joint, int16_t* mute_factor,
            std::span<int16_t> output) const;

  const int sample_rate_hz_;
  const size_t channels_;
  const int fs_mult_;
  const size_t samples_per_call_;  // 10 ms
  Expand& expand_;
  SyncBuffer& sync_buffer_;
  AudioMultiVector expanded_;
  AudioMultiVector period_;
  AudioMultiVector input_;
};

}  // namespace VoctaRTC
