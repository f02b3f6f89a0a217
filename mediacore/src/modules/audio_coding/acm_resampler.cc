#include "modules/audio_coding/acm_resampler.h"

#include <algorithm>

#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC::acm2 {

int32_t ACMResampler::Resample10Msec(std::span<const int16_t> in, int32_t in_hz, int32_t out_hz,
                                     int32_t channels, std::span<int16_t> out) {
  const int32_t in_length = in_hz * channels / 100;
  if (in.size() < static_cast<size_t>(in_length)) return -1;
  if (in_hz == out_hz) {
    if (out.size() < static_cast<size_t>(in_length)) return -1;
    std::ranges::copy(in.first(in_length), out.begin());
    return in_length / channels;
  }
  if (resampler_.InitializeIfNeeded(in_hz, out_hz, channels) != 0) {
    VRTC_LOG(kLogError) << "InitializeIfNeeded failed: in_freq_hz=" << in_hz << ", out_freq_hz=" << out_hz
                        << ", num_audio_channels=" << channels;
    return -1;
  }
  const int out_length = resampler_.Resample(in.data(), in_length, out.data(), static_cast<int>(out.size()));
  if (out_length < 0) {
    VRTC_LOG(kLogError) << "Resample failed: in_audio=" << in.data() << ", in_length=" << in_length
                        << ", out_audio=" << out.data() << ", out_capacity_samples=" << out.size();
    return -1;
  }
  return out_length / channels;
}

}  // namespace VoctaRTC::acm2
