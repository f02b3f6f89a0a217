#pragma once

#include <cstddef>
#include <span>

#include "common_video/i420_video_frame.h"

namespace VoctaRTC {

// One row of the luma plane, without its padding.
template <typename Frame>
auto LumaRow(Frame& frame, int row) {
  return std::span(frame.buffer(kYPlane) + ptrdiff_t{row} * frame.stride(kYPlane), frame.width());
}

// Replaces each luma sample by its entry in a table of 256.
inline void MapLuma(I420VideoFrame& frame, std::span<const uint8_t, 256> table) {
  for (int row = 0; row < frame.height(); ++row) {
    for (uint8_t& sample : LumaRow(frame, row)) sample = table[sample];
  }
}

}  // namespace VoctaRTC
