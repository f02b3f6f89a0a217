// Capture devices and sessions, as far as the code uses them. The devices are simulated:
// platform/simulated_camera.h.
#pragma once

#include <CoreMedia/CoreMedia.h>
#import <Foundation/Foundation.h>
#include <dispatch/dispatch.h>

// A CFString is no NSString here, so Objective-C gets this key as one.
#define kCVPixelBufferPixelFormatTypeKey @"PixelFormatType"

CF_EXPORT NSString* const AVMediaTypeVideo;
CF_EXPORT NSString* const AVMediaTypeAudio;

CF_EXPORT NSString* const AVCaptureSessionPreset352x288;
CF_EXPORT NSString* const AVCaptureSessionPreset640x480;
CF_EXPORT NSString* const AVCaptureSessionPreset1280x720;

// Their object is the device, or the session. They come on the thread that plugs or unplugs.
CF_EXPORT NSString* const AVCaptureDeviceWasConnectedNotification;
CF_EXPORT NSString* const AVCaptureDeviceWasDisconnectedNotification;
CF_EXPORT NSString* const AVCaptureSessionRuntimeErrorNotification;

// Devices

@interface AVFrameRateRange : NSObject {
 @private
  Float64 _maxFrameRate;
}
@property(readonly) Float64 maxFrameRate;
@property(readonly) CMTime minFrameDuration;
@end

@interface AVCaptureDeviceFormat : NSObject {
 @private
  NSArray* _videoSupportedFrameRateRanges;
}
@property(readonly) NSArray* videoSupportedFrameRateRanges;
@end

@interface AVCaptureDevice : NSObject {
 @private
  struct AVCaptureDeviceState* _state;
}
@property(readonly) NSString* localizedName;
@property(readonly) NSString* uniqueID;
@property(readonly) AVCaptureDeviceFormat* activeFormat;

// Lists the devices in the order in which they were plugged in.
+ (NSArray*)devicesWithMediaType:(NSString*)type;
+ (AVCaptureDevice*)deviceWithUniqueID:(NSString*)uniqueID;
- (BOOL)hasMediaType:(NSString*)type;

// The durations can be set only in between. The camera runs at the shorter one.
- (BOOL)lockForConfiguration:(NSError**)error;
- (void)unlockForConfiguration;
- (void)setActiveVideoMinFrameDuration:(CMTime)duration;
- (void)setActiveVideoMaxFrameDuration:(CMTime)duration;
@end

// Inputs and outputs

@interface AVCaptureDeviceInput : NSObject {
 @private
  AVCaptureDevice* _device;
}
@property(readonly) AVCaptureDevice* device;

+ (instancetype)deviceInputWithDevice:(AVCaptureDevice*)device error:(NSError**)error;
@end

typedef NS_ENUM(NSInteger, AVCaptureVideoOrientation) {
  AVCaptureVideoOrientationPortrait = 1,
  AVCaptureVideoOrientationPortraitUpsideDown = 2,
  AVCaptureVideoOrientationLandscapeRight = 3,
  AVCaptureVideoOrientationLandscapeLeft = 4,
};

@interface AVCaptureConnection : NSObject {
 @private
  AVCaptureVideoOrientation _videoOrientation;
}
@property AVCaptureVideoOrientation videoOrientation;
@end

@interface AVCaptureOutput : NSObject {
 @private
  AVCaptureConnection* _connection;
}
- (AVCaptureConnection*)connectionWithMediaType:(NSString*)type;
@end

@protocol AVCaptureVideoDataOutputSampleBufferDelegate <NSObject>
- (void)captureOutput:(AVCaptureOutput*)output
    didOutputSampleBuffer:(CMSampleBufferRef)sampleBuffer
           fromConnection:(AVCaptureConnection*)connection;
@end

// Delivers only when its settings ask for '420f'. A frame is dropped while the one before still waits.
@interface AVCaptureVideoDataOutput : AVCaptureOutput {
 @private
  NSDictionary* _videoSettings;
  id<AVCaptureVideoDataOutputSampleBufferDelegate> _delegate;
  dispatch_queue_t _queue;
  BOOL _hasWaitingFrame;
}
@property(retain) NSDictionary* videoSettings;

// The delegate isn't retained. A call that has begun on the queue goes on after it's taken away.
- (void)setSampleBufferDelegate:(id<AVCaptureVideoDataOutputSampleBufferDelegate>)delegate
                          queue:(dispatch_queue_t)queue;
@end

// Takes one camera to one video output. While it runs, another preset holds from `commitConfiguration` on,
// and other changes from the next start.
@interface AVCaptureSession : NSObject {
 @private
  NSMutableArray* _inputs;
  NSMutableArray* _outputs;
  NSString* _sessionPreset;
  AVCaptureDevice* _runningDevice;
}
@property(readonly) NSArray* inputs;
@property(readonly) NSArray* outputs;
@property(retain) NSString* sessionPreset;

// Any preset can be set while there is no input.
- (BOOL)canSetSessionPreset:(NSString*)preset;
- (BOOL)canAddInput:(AVCaptureDeviceInput*)input;
- (void)addInput:(AVCaptureDeviceInput*)input;
- (void)removeInput:(AVCaptureDeviceInput*)input;
- (BOOL)canAddOutput:(AVCaptureOutput*)output;
- (void)addOutput:(AVCaptureOutput*)output;
- (void)removeOutput:(AVCaptureOutput*)output;
- (void)beginConfiguration;
- (void)commitConfiguration;
// Posts the runtime error when it can't.
- (void)startRunning;
- (void)stopRunning;
@end
