#pragma once

#include "common_video/i420_video_frame.h"
#include "mediacore/i_video_frame_observer.h"
#include "system_wrappers/threads/application_hook.h"

namespace vocta::media {

[[clang::no_destroy]] inline VoctaRTC::ApplicationHook<IVideoFrameObserver> ExternalVideoFrameObserver;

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
