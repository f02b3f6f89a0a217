#include <algorithm>
#include <cstdio>
#include <utility>

#include "camera.h"
#include "platform/living_objects.h"

NSString* const AVCaptureSessionPreset352x288 = @"AVCaptureSessionPreset352x288";
NSString* const AVCaptureSessionPreset640x480 = @"AVCaptureSessionPreset640x480";
NSString* const AVCaptureSessionPreset1280x720 = @"AVCaptureSessionPreset1280x720";
NSString* const AVCaptureSessionRuntimeErrorNotification = @"AVCaptureSessionRuntimeErrorNotification";

namespace {

simulated_camera::Size sizeOf(NSString* preset) {
  simulated_camera::Size size;
  std::sscanf([preset UTF8String], "AVCaptureSessionPreset%dx%d", &size.width, &size.height);
  return size;
}

}  // namespace

@implementation AVCaptureSession

@synthesize sessionPreset = _sessionPreset;

- (instancetype)init {
  self = [super init];
  _inputs = [NSMutableArray new];
  _outputs = [NSMutableArray new];
  _sessionPreset = [AVCaptureSessionPreset640x480 retain];
  platform::countLiving(platform::Kind::kCaptureSession, +1);
  return self;
}

- (void)dealloc {
  [self stopRunning];
  [_inputs release];
  [_outputs release];
  [_sessionPreset release];
  platform::countLiving(platform::Kind::kCaptureSession, -1);
  [super dealloc];
}

- (NSArray*)inputs {
  @synchronized(self) {
    return [NSArray arrayWithArray:_inputs];
  }
}

- (NSArray*)outputs {
  @synchronized(self) {
    return [NSArray arrayWithArray:_outputs];
  }
}

- (AVCaptureDevice*)camera {
  return [[self.inputs firstObject] device];
}

- (BOOL)canSetSessionPreset:(NSString*)preset {
  AVCaptureDevice* const camera = [self camera];
  return !camera || std::ranges::count([camera state]->camera.presets, sizeOf(preset)) != 0;
}

- (BOOL)canAddInput:(AVCaptureDeviceInput*)input {
  return [self.inputs count] == 0;
}

- (void)addInput:(AVCaptureDeviceInput*)input {
  @synchronized(self) {
    [_inputs addObject:input];
    [self connect];
  }
}

- (void)removeInput:(AVCaptureDeviceInput*)input {
  @synchronized(self) {
    [_inputs removeObjectIdenticalTo:input];
  }
}

- (BOOL)canAddOutput:(AVCaptureOutput*)output {
  return [self.outputs count] == 0;
}

- (void)addOutput:(AVCaptureOutput*)output {
  @synchronized(self) {
    [_outputs addObject:output];
    [self connect];
  }
}

- (void)removeOutput:(AVCaptureOutput*)output {
  @synchronized(self) {
    [_outputs removeObjectIdenticalTo:output];
  }
}

- (void)connect {
  if (AVCaptureDevice* const camera = [self camera]) {
    const auto orientation = static_cast<AVCaptureVideoOrientation>([camera state]->camera.orientation);
    [[_outputs firstObject] connectionWithMediaType:AVMediaTypeVideo].videoOrientation = orientation;
  }
}

- (void)beginConfiguration {
}

- (void)commitConfiguration {
  @synchronized(self) {
    if (_runningDevice) [_runningDevice state]->resize(sizeOf(self.sessionPreset));
  }
}

- (void)startRunning {
  @synchronized(self) {
    if (_runningDevice) return;
    AVCaptureDevice* const camera = [self camera];
    if (camera && [self canSetSessionPreset:self.sessionPreset] &&
        [camera state]->start(self, [_outputs firstObject], sizeOf(self.sessionPreset))) {
      _runningDevice = [camera retain];
      return;
    }
  }
  [[NSNotificationCenter defaultCenter] postNotificationName:AVCaptureSessionRuntimeErrorNotification
                                                      object:self];
}

- (void)stopRunning {
  @synchronized(self) {
    if (_runningDevice) [_runningDevice state]->stop();
    [std::exchange(_runningDevice, nil) release];
  }
}

@end
