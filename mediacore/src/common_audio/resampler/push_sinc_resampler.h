#pragma once

#include <cstdint>
#include <vector>

#include "common_audio/resampler/sinc_resampler.h"

namespace VoctaRTC {

// Turns the pulling SincResampler around: each block that goes in brings one block out.
class PushSincResampler : public SincResamplerCallback {
 public:
  PushSincResampler(int source_frames, int destination_frames);

  // `source_length` must be the constructor's `source_frames`. Returns `destination_frames`.
  int Resample(const int16_t* source, int source_length, int16_t* destination, int destination_capacity);

  void Run(int frames, float* destination) override;

 private:
  SincResampler resampler_;
  std::vector<float> float_buffer_;
  const int16_t* source_ = nullptr;  // of the call in progress
  const int destination_frames_;
  bool first_pass_ = true;
};

}  // namespace VoctaRTC
