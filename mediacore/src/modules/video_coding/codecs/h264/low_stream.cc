/*
 * Picks the size and bitrate of the small copy by the shape of the main picture, and scales single
 * pictures to a size that the caller passes in.
 */
#include "modules/video_coding/codecs/h264/low_stream.h"

#include <algorithm>
#include <cmath>

#include "common_video/scaler.h"

namespace VoctaRTC {
namespace {

struct Shape {
  float height_per_width;
  LowStreamFormat format;
};
constexpr LowStreamFormat kSquareLowStream = {160, 160, 68};
constexpr Shape kShapes[] = {
    {0.5625, {192, 108, 50}}, {0.75, {160, 120, 45}}, {1.0, kSquareLowStream},
    {1.33, {120, 160, 45}},   {1.78, {108, 192, 50}},
};

}  // namespace

LowStreamFormat ChooseLowStreamFormat(int32_t width, int32_t height) {
  const float ratio = static_cast<float>(height) / width;
  for (const Shape& shape : kShapes) {
    // The first match wins: 1280x720 has the ratio 0.5625 and gets 192x108, and 720x1280 has about
    // 1.78 and gets 108x192.
    if (std::abs(ratio - shape.height_per_width) < 0.1) return shape.format;
  }
  // A shared window can have any shape. However thin, it keeps a side.
  LowStreamFormat format = kSquareLowStream;
  // 1600x400 matches no shape: its ratio of 0.25 gives 160x40. Clearing the lowest bit keeps the
  // side even, since I420 has chroma planes of half the size.
  if (ratio < 1) format.height = std::max(static_cast<int32_t>(format.height * ratio) & ~1, 2);
  if (ratio > 1) format.width = std::max(static_cast<int32_t>(format.width / ratio) & ~1, 2);
  return format;
}

bool ScaleToLowStream(const I420VideoFrame& frame, int32_t width, int32_t height, I420VideoFrame* low) {
  Scaler scaler;
  scaler.Set(frame.width(), frame.height(), width, height, VideoType::kI420, VideoType::kI420, kScaleBox);
  if (scaler.Scale(frame, low) < 0) return false;
  low->set_timestamp(frame.timestamp());
  low->set_render_time_ms(frame.render_time_ms());
  low->set_rotation(frame.get_rotation());
  return true;
}

}  // namespace VoctaRTC
