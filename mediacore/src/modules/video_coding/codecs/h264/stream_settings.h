#pragma once

#include <cstdint>

#include "common_video/video_codec.h"
#include "modules/video_coding/codecs/h264/core/avc_config.h"

namespace VoctaRTC {

// The low stream's part of the bitrate: it weighs 0.1 beside the main stream's 1.
inline constexpr float kLowStreamShare = 0.1f / 1.1f;

// How the software encoder runs its two streams, for a codec's settings and the process's mode.
struct StreamSettings {
  // The codec's size must not be 0.
  explicit StreamSettings(const VideoCodec& codec);

  config_t main;
  config_t low;
  int32_t low_start_kbps = 0;
};

}  // namespace VoctaRTC
