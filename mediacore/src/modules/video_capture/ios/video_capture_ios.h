#pragma once

#include <memory>
#include <string>

#include "modules/video_capture/video_capture_impl.h"

namespace VoctaRTC {

// The module of an AVFoundation camera, on macOS too. Its frames come on the capture queue, where it must not
// be started or released.
class VideoCaptureIos final : public VideoCaptureImpl {
 public:
  static VideoCaptureRef Create(int32_t id, const std::string& device_unique_id);
  ~VideoCaptureIos() override;

  int32_t StartCapture(const VideoCaptureCapability& capability) override;
  int32_t StopCapture() override;
  bool CaptureStarted() override;
  int32_t CaptureSettings(VideoCaptureCapability& settings) override;

 private:
  struct CaptureObject;

  VideoCaptureIos(int32_t id, const std::string& device_unique_id);

  const std::unique_ptr<CaptureObject> capture_;
};

}  // namespace VoctaRTC
