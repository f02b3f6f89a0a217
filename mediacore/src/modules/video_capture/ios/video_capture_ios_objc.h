// Objective-C++ only.
#pragma once

#import <AVFoundation/AVFoundation.h>

#include "modules/video_capture/video_capture_impl.h"

// Runs one capture session, from one camera to its owner. Changes to the session and all frames go through
// one serial queue, so they keep their order and never overlap. One such object of the process captures at a
// time, and each only once.
@interface VoctaVideoCaptureIosObjC : NSObject <AVCaptureVideoDataOutputSampleBufferDelegate> {
 @private
  VoctaRTC::VideoCaptureImpl* _owner;
  int _captureId;
  AVCaptureSession* _captureSession;
  AVCaptureConnection* _connection;
  VoctaRTC::VideoCaptureCapability _capability;
  int _framRotation;
  BOOL _hasFailed;
}
// The session is nil once it has stopped.
@property(retain) AVCaptureSession* captureSession;
// A VideoCaptureRotation.
@property int frameRotation;
// The session has ended by itself, as when its camera was unplugged.
@property BOOL hasFailed;

+ (dispatch_queue_t)captureQueue;

// Gives nil while another one captures. The owner must outlive the last frame: stop, and wait for the queue.
- (instancetype)initWithOwner:(VoctaRTC::VideoCaptureImpl*)owner captureId:(int)captureId;
- (BOOL)setCaptureDeviceByUniqueId:(NSString*)uniqueId;
- (BOOL)startCaptureWithCapability:(const VoctaRTC::VideoCaptureCapability*)capability;
- (BOOL)stopCapture;
// Returns when all that was queued so far has run.
- (void)waitForCaptureQueue;

@end
