#pragma once

#include <cstdint>

namespace vocta::media {

// What the video engine tells IChatEngineObserver::onStatus. The top byte is 1 for rendering, 2 for capture.
enum class VideoStatus : uint32_t {
  kNoLocalRendererToStop = 0x1000001,
  kNoProviderOfLocalRenderer = 0x1000002,
  kLocalRendererRuns = 0x1000003,
  kLocalRenderRefusedToAudience = 0x1000004,
  kLocalRenderBeforeCapture = 0x1000005,
  kLocalRenderWithoutCapturer = 0x1000006,
  kLocalRenderWithoutView = 0x1000007,
  kLocalStreamNotAdded = 0x1000008,
  kLocalRendererNotStarted = 0x1000009,
  kLocalRendererNotRegistered = 0x100000a,
  kSendingOn = 0x100000b,
  kSendingOff = 0x100000c,
  kNoRemoteRenderingToStop = 0x100000d,
  kNoRemoteRendererToStop = 0x100000e,
  kRemoteUserUnknown = 0x100000f,
  kRemoteUserDisabled = 0x1000010,
  kRemoteRenderWithoutView = 0x1000011,
  kRemoteStreamNotAdded = 0x1000012,
  kRemoteRendererNotStarted = 0x1000013,
  kRemoteRendererNotRegistered = 0x1000014,
  kViewSwitchWithItself = 0x1000015,
  kViewSwitchWithUnknownUser = 0x1000017,

  kCaptureEnabled = 0x2000001,
  kCaptureDisabled = 0x2000002,
  kCaptureRefusedToAudience = 0x2000003,
  kCaptureRuns = 0x2000004,
  kCaptureDeviceNotCreated = 0x2000005,  // external, screen or window
  kNoCamera = 0x2000006,
  kCameraNotAccessible = 0x2000007,
  kCameraNotCreated = 0x2000008,
  kNoCapturerToStart = 0x2000009,
  kEncoderFeedNotRegistered = 0x200000a,
  kCapturerNotStarted = 0x200000b,
  kNoCaptureToStop = 0x200000c,
  kNoCapturerToStop = 0x200000d,
  kCapturerNotStopped = 0x200000e,
};

// What it tells IChatEngineObserver::onError: this, plus the encoder's own status where that is 1 to 3.
inline constexpr int kErrorVideoEncoder = 1600;

}  // namespace vocta::media
