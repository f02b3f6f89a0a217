#pragma once

#include <cstdint>
#include <span>

#include "common_audio/resampler/push_resampler.h"

namespace VoctaRTC::acm2 {

// Resamples interleaved blocks of 10 ms; blocks whose rate is right are copied.
class ACMResampler {
 public:
  // Returns the samples written of each channel, or -1.
  int32_t Resample10Msec(std::span<const int16_t> in, int32_t in_hz, int32_t out_hz, int32_t channels,
                         std::span<int16_t> out);

 private:
  PushResampler resampler_;
};

}  // namespace VoctaRTC::acm2
