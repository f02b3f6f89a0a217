// Objective-C++ only.
#pragma once

#import <AVFoundation/AVFoundation.h>

#include "modules/video_capture/video_capture_defines.h"

// Asks AVFoundation for the cameras, each time anew. What names no camera gives nil.
@interface VoctaDeviceInfoIosObjC : NSObject

+ (BOOL)isCaptureDeviceAccessible;
+ (NSUInteger)captureDeviceCount;
// Where there is only one camera, every index names it.
+ (AVCaptureDevice*)captureDeviceForIndex:(NSUInteger)index;
+ (AVCaptureDevice*)captureDeviceForUniqueId:(NSString*)uniqueId;
+ (NSString*)deviceNameForIndex:(NSUInteger)index;
+ (NSString*)deviceUniqueIdForIndex:(NSUInteger)index;
+ (NSString*)deviceNameForUniqueId:(NSString*)uniqueId;

// The rotation is that of the camera that was started last.
+ (void)setCaptureRotation:(VoctaRTC::VideoCaptureRotation)rotation;
+ (VoctaRTC::VideoCaptureRotation)getCaptureRotation;

@end
