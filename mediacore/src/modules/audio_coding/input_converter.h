#pragma once

#include <cstdint>

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/acm_resampler.h"

namespace VoctaRTC::acm2 {

// Brings captured blocks to the rate of the send codec, and keeps its timestamps running.
class InputConverter {
 public:
  static constexpr int32_t kMaxSamplesPerChannel = 480;  // 10 ms at 48 kHz

  // Returns `frame` itself when it's right as it is, one of its own that stays until the next call, or null
  // when the resampler fails.
  const AudioFrame* Convert(const AudioFrame& frame, int32_t codec_hz, bool to_mono);

 private:
  void FollowTimestamp(const AudioFrame& frame, int32_t codec_hz);

  ACMResampler resampler_;
  AudioFrame converted_;
  bool started_ = false;
  uint32_t expected_in_ts_ = 0;
  uint32_t expected_codec_ts_ = 0;
};

}  // namespace VoctaRTC::acm2
