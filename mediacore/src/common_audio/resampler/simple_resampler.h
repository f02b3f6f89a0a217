#pragma once

#include <cstdint>

namespace VoctaRTC {

class PushResampler;

class Simple_Resampler {
 public:
  // Resamples 10 ms and converts between mono and stereo. `dst` must hold 3840 samples, whatever `dst_size`
  // says. Returns the samples per channel written; from mono to stereo, the samples of both channels
  // together. Errors: -2 and -3 for a bad source or destination rate, -4 for rates that can't be resampled,
  // -5 when resampling failed.
  static int ProcessResample(const int16_t* src, int src_samples_per_channel, int8_t src_channels, int src_hz,
                             int16_t* dst, int dst_size, int8_t dst_channels, int dst_hz,
                             PushResampler& resampler);
};

}  // namespace VoctaRTC
