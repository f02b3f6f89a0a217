#pragma once

#include <cstdint>

// Without a new interface version only fields are added here, at the end of ExternalVideoFrame.
namespace vocta::media {

// A picture in planar YUV 4:2:0. The planes are lent for the call; their pixels may be changed.
struct ExternalVideoFrame {
  int32_t type = 0;  // I420
  int32_t width = 0;
  int32_t height = 0;
  int32_t yStride = 0;
  int32_t uStride = 0;
  int32_t vStride = 0;
  uint8_t* yBuffer = nullptr;
  uint8_t* uBuffer = nullptr;
  uint8_t* vBuffer = nullptr;
  int32_t rotation = 0;  // degrees, clockwise, that the picture has to be turned by
};

// Lets the application see, change or drop the pictures of a call: false drops one. Called on the capturing
// and decoding threads, which wait for it.
class IVideoFrameObserver {
 public:
  // Called with a captured picture before it's encoded and previewed. Pictures of a VideoSource don't come
  // here.
  virtual bool deliverCapturedFrame(ExternalVideoFrame& frame) = 0;
  // Called with a remote user's picture before it's rendered. Users without a view come too: a recorder needs
  // nothing else.
  virtual bool deliverRemoteFrame(uint32_t uid, ExternalVideoFrame& frame) = 0;

 protected:
  ~IVideoFrameObserver() = default;
};

}  // namespace vocta::media
