#pragma once

#include <cstdint>

#include "common_video/i420_video_frame.h"

// The small copy of a stream that receivers with little bandwidth or a small view get.
namespace VoctaRTC {

struct LowStreamFormat {
  int32_t width;
  int32_t height;
  int32_t kbps;
};

inline constexpr int32_t kLowStreamFrameRate = 5;

// Chooses the format for a main stream of that size, outside the evp mode.
LowStreamFormat ChooseLowStreamFormat(int32_t width, int32_t height);

// `low` gets the picture at this size, its times and its rotation. Returns false when it can't be scaled.
bool ScaleToLowStream(const I420VideoFrame& frame, int32_t width, int32_t height, I420VideoFrame* low);

}  // namespace VoctaRTC
