#import "modules/video_capture/ios/device_info_ios_objc.h"

#include <atomic>

namespace {

std::atomic<VoctaRTC::VideoCaptureRotation> frameRotation = VoctaRTC::kCameraRotate90;

NSArray* Cameras() { return [AVCaptureDevice devicesWithMediaType:AVMediaTypeVideo]; }

}  // namespace

@implementation VoctaDeviceInfoIosObjC

+ (BOOL)isCaptureDeviceAccessible {
  return YES;
}

+ (NSUInteger)captureDeviceCount {
  return [Cameras() count];
}

+ (AVCaptureDevice*)captureDeviceForIndex:(NSUInteger)index {
  NSArray* const cameras = Cameras();
  if ([cameras count] == 1) index = 0;
  return index < [cameras count] ? [cameras objectAtIndex:index] : nil;
}

+ (AVCaptureDevice*)captureDeviceForUniqueId:(NSString*)uniqueId {
  for (AVCaptureDevice* camera in Cameras()) {
    if ([uniqueId isEqual:camera.uniqueID]) return camera;
  }
  return nil;
}

+ (NSString*)deviceNameForIndex:(NSUInteger)index {
  return [self captureDeviceForIndex:index].localizedName;
}

+ (NSString*)deviceUniqueIdForIndex:(NSUInteger)index {
  return [self captureDeviceForIndex:index].uniqueID;
}

+ (NSString*)deviceNameForUniqueId:(NSString*)uniqueId {
  return [AVCaptureDevice deviceWithUniqueID:uniqueId].localizedName;
}

+ (void)setCaptureRotation:(VoctaRTC::VideoCaptureRotation)rotation {
  frameRotation = rotation;
}

+ (VoctaRTC::VideoCaptureRotation)getCaptureRotation {
  return frameRotation;
}

@end
