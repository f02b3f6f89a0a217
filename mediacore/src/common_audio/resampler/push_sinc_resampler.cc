#include "common_audio/resampler/push_sinc_resampler.h"

#include <algorithm>

#include "common_audio/audio_util.h"

namespace VoctaRTC {

PushSincResampler::PushSincResampler(int source_frames, int destination_frames)
    : resampler_(static_cast<double>(source_frames) / destination_frames, source_frames, this),
      float_buffer_(destination_frames),
      destination_frames_(destination_frames) {}

int PushSincResampler::Resample(const int16_t* source, int source_length, int16_t* destination,
                                int destination_capacity) {
  source_ = source;
  // Uses up the first load, which is silence. From here on each call needs exactly one more, and the delay is
  // half a kernel.
  if (first_pass_) resampler_.Resample(resampler_.ChunkSize(), float_buffer_.data());
  resampler_.Resample(destination_frames_, float_buffer_.data());
  FloatS16ToS16(float_buffer_.data(), destination_frames_, destination);
  source_ = nullptr;
  return destination_frames_;
}

void PushSincResampler::Run(int frames, float* destination) {
  if (first_pass_) {
    std::fill_n(destination, frames, 0.0f);
    first_pass_ = false;
    return;
  }
  std::copy_n(source_, frames, destination);
}

}  // namespace VoctaRTC
