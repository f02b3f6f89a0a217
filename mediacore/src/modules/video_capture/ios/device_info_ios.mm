#include "modules/video_capture/ios/device_info_ios.h"

#include <cstdio>

#import "modules/video_capture/ios/device_info_ios_objc.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

uint32_t DeviceInfoIos::NumberOfDevices() {
  @autoreleasepool {
    return static_cast<uint32_t>([VoctaDeviceInfoIosObjC captureDeviceCount]);
  }
}

int32_t DeviceInfoIos::GetDeviceName(uint32_t number, char* name, uint32_t name_length, char* unique_id,
                                     uint32_t unique_id_length, char* product_id,
                                     uint32_t product_id_length) {
  @autoreleasepool {
    NSString* const device_name = [VoctaDeviceInfoIosObjC deviceNameForIndex:number];
    NSString* const device_id = [VoctaDeviceInfoIosObjC deviceUniqueIdForIndex:number];
    if (!device_name || !device_id) return 0;
    std::snprintf(name, name_length, "%s", [device_name UTF8String]);
    std::snprintf(unique_id, unique_id_length, "%s", [device_id UTF8String]);
    if (product_id && product_id_length > 0) product_id[0] = '\0';
    return 0;
  }
}

int32_t DeviceInfoIos::GetOrientation(const char* unique_id, VideoCaptureRotation& orientation) {
  orientation = kCameraRotate90;
  return 0;
}

int32_t DeviceInfoIos::CaptureDeviceAccessible() {
  return [VoctaDeviceInfoIosObjC isCaptureDeviceAccessible] ? 1 : 0;
}

int32_t DeviceInfoIos::NotSupported(const char* operation) const {
  Trace::Add(kTraceError, kTraceVideoCapture, id_, "%s is not supported on the iOS platform.", operation);
  return -1;
}

}  // namespace VoctaRTC
