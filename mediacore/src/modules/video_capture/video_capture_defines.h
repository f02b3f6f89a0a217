#pragma once

#include <cstdint>

#include "common_video/frame_utils.h"
#include "common_video/i420_video_frame.h"
#include "common_video/video_codec.h"

namespace VoctaRTC {

inline constexpr uint32_t kVideoCaptureDeviceNameLength = 256;
inline constexpr uint32_t kVideoCaptureUniqueNameLength = 1024;

// As a capability's codec type: the frame has no pixels, only a texture's identifier.
inline constexpr auto kVideoCodecTexture = static_cast<VideoCodecType>(7);

// A format that is asked for, or that of one frame.
struct VideoCaptureCapability {
  int32_t width = 0;
  int32_t height = 0;  // negative: the rows run from the bottom up
  int32_t maxFrameRate = 0;
  int32_t expectedCaptureDelay = 0;  // ms
  RawVideoType rawType = RawVideoType::kUnknown;
  VideoCodecType codecType = kVideoCodecUnknown;  // unknown: raw pixels
  bool interlaced = false;
  // For padded buffers; 0 stands for the width or the height.
  int32_t strideY = 0;
  int32_t strideUV = 0;
  int32_t paddedHeightY = 0;

  bool operator==(const VideoCaptureCapability&) const = default;
};

struct VideoFrameI420 {
  const uint8_t* y_plane = nullptr;
  const uint8_t* u_plane = nullptr;
  const uint8_t* v_plane = nullptr;
  int32_t y_pitch = 0;  // bytes of a row
  int32_t u_pitch = 0;
  int32_t v_pitch = 0;
  uint16_t width = 0;
  uint16_t height = 0;
};

enum VideoCaptureRotation : int32_t {
  kCameraRotate0 = 0,
  kCameraRotate90 = 5,
  kCameraRotate180 = 10,
  kCameraRotate270 = 15,
};

enum VideoCaptureAlarm : int32_t { kAlarmRaised = 0, kAlarmCleared = 1 };

// Called on the source's thread, under the module's callback lock.
class VideoCaptureDataCallback {
 public:
  // May swap the picture out of `frame`.
  virtual void OnIncomingCapturedFrame(int32_t id, I420VideoFrame& frame) = 0;
  virtual void OnCaptureDelayChanged(int32_t id, int32_t delay_ms) = 0;

 protected:
  ~VideoCaptureDataCallback() = default;
};

// Called on the process thread, under the module's callback lock.
class VideoCaptureFeedBack {
 public:
  virtual void OnCaptureFrameRate(int32_t id, uint32_t frame_rate) = 0;
  virtual void OnNoPictureAlarm(int32_t id, VideoCaptureAlarm alarm) = 0;

 protected:
  ~VideoCaptureFeedBack() = default;
};

}  // namespace VoctaRTC
