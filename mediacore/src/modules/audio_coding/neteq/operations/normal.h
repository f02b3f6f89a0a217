#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"
#include "modules/audio_coding/neteq/neteq.h"

namespace VoctaRTC {

class BackgroundNoise;
class DecoderDatabase;
class Expand;

// Plays decoded sound as it is, and smooths its start after concealment or comfort noise.
class Normal {
 public:
  Normal(int sample_rate_hz, size_t channels, DecoderDatabase& decoders,
         const BackgroundNoise& background_noise, Expand& expand);

  // Appends the interleaved input to an empty output. The mute factors (Q14) are each channel's level after
  // concealment, and rise back to 1. Returns the input's length.
  size_t Process(std::span<const int16_t> input, Modes last_mode, std::span<int16_t> external_mute_factors,
                 AudioMultiVector* output);

 private:
  void AfterExpand(std::span<int16_t> external_mute_factors, AudioMultiVector& output);
  void AfterComfortNoise(std::span<int16_t> external_mute_factors, AudioMultiVector& output);
  // The factor that brings the samples down to the background noise; 1 when they aren't louder.
  int FactorToNoiseLevel(std::span<const int16_t> samples, int32_t noise_energy) const;
  // Multiplies by the factor, which rises towards 1.
  void Unmute(std::span<int16_t> samples, int16_t* factor) const;
  // Fades into the start of the samples from others, as many as 1 ms of sound.
  void FadeIn(std::span<int16_t> samples, const int16_t* from) const;

  const int fs_mult_;
  DecoderDatabase& decoders_;
  const BackgroundNoise& background_noise_;
  Expand& expand_;
  AudioMultiVector expanded_;
};

}  // namespace VoctaRTC
