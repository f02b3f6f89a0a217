#include "modules/video_capture/ios/device_info_ios.h"
#include "modules/video_capture/ios/video_capture_ios.h"
#include "modules/video_capture/video_capture.h"

namespace VoctaRTC {

VideoCaptureRef VideoCaptureFactory::Create(int32_t id, const char* device_unique_id) {
  return VideoCaptureIos::Create(id, device_unique_id ? device_unique_id : "");
}

VideoCaptureRef VideoCaptureFactory::Create(int32_t id, VideoCaptureExternal*& external) {
  VideoCaptureRef module(new VideoCaptureImpl(id));
  external = module.get();
  return module;
}

std::unique_ptr<VideoCaptureModule::DeviceInfo> VideoCaptureFactory::CreateDeviceInfo(int32_t id) {
  return std::make_unique<DeviceInfoIos>(id);
}

}  // namespace VoctaRTC
