#pragma once

// Conversions between test pictures and the media engine's frames. Whoever includes this links common_video.

#include "common_video/i420_video_frame.h"
#include "testing/pictures/picture.h"

namespace pictures {

inline void ToFrame(const Picture& picture, VoctaRTC::I420VideoFrame* frame) {
  const int chroma_width = picture.plane_width(1);
  const int chroma_size = chroma_width * picture.plane_height(1);
  frame->CreateFrame(picture.width * picture.height, picture.plane(0), chroma_size, picture.plane(1),
                     chroma_size, picture.plane(2), picture.width, picture.height, picture.width,
                     chroma_width, chroma_width);
}

inline Picture FromFrame(const VoctaRTC::I420VideoFrame& frame) {
  using VoctaRTC::kYPlane, VoctaRTC::kUPlane, VoctaRTC::kVPlane;
  const uint8_t* planes[] = {frame.buffer(kYPlane), frame.buffer(kUPlane), frame.buffer(kVPlane)};
  const int strides[] = {frame.stride(kYPlane), frame.stride(kUPlane), frame.stride(kVPlane)};
  return Picture(frame.width(), frame.height(), planes, strides);
}

}  // namespace pictures
