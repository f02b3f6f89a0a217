#pragma once

#include <atomic>

#include "common_video/i420_video_frame.h"
#include "mediacore/i_video_frame_observer.h"

namespace vocta::media {

// The application's observer, or null.
inline std::atomic<IVideoFrameObserver*> ExternalVideoFrameObserver = nullptr;

inline ExternalVideoFrame describeFrame(VoctaRTC::I420VideoFrame& frame, int rotation) {
  using enum VoctaRTC::PlaneType;
  return {.width = frame.width(),
          .height = frame.height(),
          .yStride = frame.stride(kYPlane),
          .uStride = frame.stride(kUPlane),
          .vStride = frame.stride(kVPlane),
          .yBuffer = frame.buffer(kYPlane),
          .uBuffer = frame.buffer(kUPlane),
          .vBuffer = frame.buffer(kVPlane),
          .rotation = rotation};
}

}  // namespace vocta::media
