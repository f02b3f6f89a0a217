#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "modules/audio_coding/neteq/buffers/audio_multi_vector.h"
#include "modules/audio_coding/neteq/buffers/sync_buffer.h"
#include "modules/audio_coding/neteq/operations/accelerate.h"
#include "modules/audio_coding/neteq/operations/background_noise.h"
#include "modules/audio_coding/neteq/operations/comfort_noise.h"
#include "modules/audio_coding/neteq/operations/expand.h"
#include "modules/audio_coding/neteq/operations/merge.h"
#include "modules/audio_coding/neteq/operations/normal.h"
#include "modules/audio_coding/neteq/operations/preemptive_expand.h"
#include "modules/audio_coding/neteq/operations/random_vector.h"

namespace VoctaRTC {

// What turns decoded samples into played ones. It's made anew for each sample rate and number of channels.
struct SignalPath {
  SignalPath(int sample_rate_hz, size_t channels, BackgroundNoise::Mode noise_mode, DecoderDatabase& decoders,
             RandomVector& random_vector)
      : output(channels),
        sync_buffer(channels, 1440 * (sample_rate_hz / 1000)),
        background_noise(channels, noise_mode),
        expand(background_noise, sync_buffer, random_vector, sample_rate_hz, channels),
        merge(sample_rate_hz, channels, expand, sync_buffer),
        normal(sample_rate_hz, channels, decoders, background_noise, expand),
        accelerate(sample_rate_hz, channels, background_noise),
        preemptive_expand(sample_rate_hz, channels, background_noise, expand.overlap_length()),
        comfort_noise(sample_rate_hz, decoders, sync_buffer),
        mute_factors(channels, 1 << 14) {
    sync_buffer.SetFutureLength(expand.overlap_length());
  }
  // The operations refer to each other.
  SignalPath(const SignalPath&) = delete;
  SignalPath& operator=(const SignalPath&) = delete;

  size_t channels() const { return output.Channels(); }

  AudioMultiVector output;  // of the operation that makes the present block
  SyncBuffer sync_buffer;
  BackgroundNoise background_noise;
  Expand expand;
  Merge merge;
  Normal normal;
  Accelerate accelerate;
  PreemptiveExpand preemptive_expand;
  ComfortNoise comfort_noise;
  std::vector<int16_t> mute_factors;  // Q14, of each channel after concealment
};

}  // namespace VoctaRTC
