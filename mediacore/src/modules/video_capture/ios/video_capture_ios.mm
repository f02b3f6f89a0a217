#include "modules/video_capture/ios/video_capture_ios.h"

#import "modules/video_capture/ios/video_capture_ios_objc.h"
#include "system_wrappers/scoped_ns_object.h"

namespace VoctaRTC {

struct VideoCaptureIos::CaptureObject : ScopedNSObject<VoctaVideoCaptureIosObjC> {
  using ScopedNSObject::ScopedNSObject;
};

VideoCaptureRef VideoCaptureIos::Create(int32_t id, const std::string& device_unique_id) {
  if (device_unique_id.empty() || device_unique_id.size() > kVideoCaptureUniqueNameLength) return nullptr;
  @autoreleasepool {
    auto* const camera = new VideoCaptureIos(id, device_unique_id);
    VideoCaptureRef module(camera);
    NSString* const unique_id = [NSString stringWithUTF8String:device_unique_id.c_str()];
    if (![camera->capture_->get() setCaptureDeviceByUniqueId:unique_id]) return nullptr;
    return module;
  }
}

VideoCaptureIos::VideoCaptureIos(int32_t id, const std::string& device_unique_id)
    : VideoCaptureImpl(id, device_unique_id),
      capture_(std::make_unique<CaptureObject>([[VoctaVideoCaptureIosObjC alloc] initWithOwner:this
                                                                                     captureId:id])) {}

VideoCaptureIos::~VideoCaptureIos() {
  @autoreleasepool {
    [capture_->get() stopCapture];
    // A frame that is being delivered still uses this module.
    [capture_->get() waitForCaptureQueue];
  }
}

int32_t VideoCaptureIos::StartCapture(const VideoCaptureCapability& capability) {
  SetRequestedCapability(capability);
  @autoreleasepool {
    if (![capture_->get() startCaptureWithCapability:&capability]) return -1;
  }
  started_ = true;
  return 0;
}

int32_t VideoCaptureIos::StopCapture() {
  @autoreleasepool {
    return [capture_->get() stopCapture] ? VideoCaptureImpl::StopCapture() : -1;
  }
}

bool VideoCaptureIos::CaptureStarted() { return started_ && !capture_->get().hasFailed; }

int32_t VideoCaptureIos::CaptureSettings(VideoCaptureCapability& settings) {
  settings = RequestedCapability();
  settings.rawType = RawVideoType::kNV12;
  return 0;
}

}  // namespace VoctaRTC
