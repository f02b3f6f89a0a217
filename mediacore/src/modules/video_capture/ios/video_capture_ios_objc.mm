#import "modules/video_capture/ios/video_capture_ios_objc.h"

#include <atomic>

#import "modules/video_capture/ios/device_info_ios_objc.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/scoped_ns_object.h"

using namespace VoctaRTC;

namespace {

constexpr char kSourcePath[] = "src/modules/video_capture/ios/video_capture_ios_objc";
constexpr uint32_t kMaxFrameRate = 60;

// Lets one capture object of the process run at a time.
class VoctaVideoCaptureGuard {
 public:
  bool running() const { return holder_ != nullptr; }
  bool IsHeldBy(const void* capture) const { return holder_ == capture; }
  bool Take(const void* capture) { return Pass(nullptr, capture); }
  bool GiveBack(const void* capture) { return Pass(capture, nullptr); }

 private:
  bool Pass(const void* from, const void* to) { return holder_.compare_exchange_strong(from, to); }

  std::atomic<const void*> holder_ = nullptr;
};

VoctaVideoCaptureGuard s_videoCaptureGuard;

struct Preset {
  int width;
  int height;
  NSString* name;
};

// Returns the largest preset of which the request reaches the width or the height, and which the camera has.
Preset ChoosePreset(AVCaptureSession* session, const VideoCaptureCapability& request) {
  for (const Preset& preset :
       {Preset{1280, 720, AVCaptureSessionPreset1280x720}, Preset{640, 480, AVCaptureSessionPreset640x480}}) {
    const bool reached = request.width >= preset.width || request.height >= preset.height;
    if (reached && [session canSetSessionPreset:preset.name]) return preset;
  }
  return {352, 288, AVCaptureSessionPreset352x288};
}

// Sets the camera to the fastest range that isn't above `max_rate`, unless the first is faster than that one.
void FixFrameRate(AVCaptureDevice* device, int max_rate) {
  NSArray* const ranges = device.activeFormat.videoSupportedFrameRateRanges;
  AVFrameRateRange* best = [ranges firstObject];
  for (AVFrameRateRange* range in ranges) {
    if (range.maxFrameRate <= max_rate && range.maxFrameRate >= best.maxFrameRate) best = range;
  }
  if (!best || ![device lockForConfiguration:nullptr]) return;
  [device setActiveVideoMinFrameDuration:best.minFrameDuration];
  [device setActiveVideoMaxFrameDuration:best.minFrameDuration];
  [device unlockForConfiguration];
}

VideoCaptureRotation RotationOf(AVCaptureVideoOrientation orientation) {
  switch (orientation) {
    case AVCaptureVideoOrientationPortrait:
      return kCameraRotate0;
    case AVCaptureVideoOrientationPortraitUpsideDown:
      return kCameraRotate180;
    case AVCaptureVideoOrientationLandscapeLeft:
      return kCameraRotate270;
    default:
      return kCameraRotate90;
  }
}

VideoCaptureCapability FormatOf(CVPixelBufferRef pixels, int32_t frame_rate) {
  size_t rows_above = 0;
  size_t rows_below = 0;
  CVPixelBufferGetExtendedPixels(pixels, nullptr, nullptr, &rows_above, &rows_below);
  return {
      .width = static_cast<int32_t>(CVPixelBufferGetWidth(pixels)),
      .height = static_cast<int32_t>(CVPixelBufferGetHeight(pixels)),
      .maxFrameRate = frame_rate,
      .rawType = RawVideoType::kNV12,
      .strideY = static_cast<int32_t>(CVPixelBufferGetBytesPerRowOfPlane(pixels, 0)),
      .strideUV = static_cast<int32_t>(CVPixelBufferGetBytesPerRowOfPlane(pixels, 1)),
      .paddedHeightY =
          static_cast<int32_t>(rows_above + CVPixelBufferGetHeightOfPlane(pixels, 0) + rows_below),
  };
}

}  // namespace

@implementation VoctaVideoCaptureIosObjC

@synthesize captureSession = _captureSession;
@synthesize frameRotation = _framRotation;
@synthesize hasFailed = _hasFailed;

+ (dispatch_queue_t)captureQueue {
  static const dispatch_queue_t queue =
      dispatch_queue_create("com.Vocta.MyCaptureQueue", DISPATCH_QUEUE_SERIAL);
  return queue;
}

- (instancetype)initWithOwner:(VideoCaptureImpl*)owner captureId:(int)captureId {
  self = [super init];
  if (!s_videoCaptureGuard.running()) _captureSession = [AVCaptureSession new];
  if (!_captureSession) {
    [self release];
    return nil;
  }
  _owner = owner;
  _captureId = captureId;
  _capability = {};

  AVCaptureVideoDataOutput* const output = [[AVCaptureVideoDataOutput new] autorelease];
  output.videoSettings = @{
    (NSString*)kCVPixelBufferPixelFormatTypeKey : @(OSType{kCVPixelFormatType_420YpCbCr8BiPlanarFullRange})
  };
  if ([_captureSession canAddOutput:output]) {
    [_captureSession addOutput:output];
  } else {
    Trace::Add(kTraceError, kTraceVideoCapture, _captureId,
               "%s:%s:%d Could not add output to AVCaptureSession ", kSourcePath, __func__, __LINE__);
  }
  [[NSNotificationCenter defaultCenter] addObserver:self
                                           selector:@selector(onVideoError:)
                                               name:AVCaptureSessionRuntimeErrorNotification
                                             object:_captureSession];
  return self;
}

- (void)dealloc {
  [[NSNotificationCenter defaultCenter] removeObserver:self];
  [_connection release];
  [_captureSession release];
  [super dealloc];
}

- (void)waitForCaptureQueue {
  dispatch_sync([VoctaVideoCaptureIosObjC captureQueue], ^{
                });
}

- (void)onVideoError:(NSNotification*)notification {
  self.hasFailed = YES;
  Trace::Add(kTraceError, kTraceVideoCapture, _captureId, "%s:%s:%d [AVCaptureSession startRunning] error.",
             kSourcePath, __func__, __LINE__);
}

// The input

- (AVCaptureDeviceInput*)currentInput {
  return [self.captureSession.inputs firstObject];
}

- (BOOL)setCaptureDeviceByUniqueId:(NSString*)uniqueId {
  return [uniqueId isEqual:[self currentInput].device.localizedName] ||
         [self changeCaptureInputByUniqueId:uniqueId];
}

- (BOOL)changeCaptureInputByUniqueId:(NSString*)uniqueId {
  const auto session = Retain(self.captureSession);
  if (AVCaptureDeviceInput* const old = [self currentInput]) [session.get() removeInput:old];
  AVCaptureDevice* const device = [VoctaDeviceInfoIosObjC captureDeviceForUniqueId:uniqueId];
  if (!device) return NO;

  NSError* error = nil;
  const auto input = Retain([AVCaptureDeviceInput deviceInputWithDevice:device error:&error]);
  if (!input.get()) {
    Trace::Add(kTraceError, kTraceVideoCapture, _captureId, "%s:%s:%d deviceInputWithDevice error:%s",
               kSourcePath, __func__, __LINE__, [[error localizedDescription] UTF8String]);
    return NO;
  }
  dispatch_async([VoctaVideoCaptureIosObjC captureQueue], ^{
    [session.get() beginConfiguration];
    if ([session.get() canAddInput:input.get()]) [session.get() addInput:input.get()];
    [session.get() commitConfiguration];
  });
  return YES;
}

// The output

- (AVCaptureVideoDataOutput*)currentOutput {
  return [self.captureSession.outputs firstObject];
}

- (void)directOutputToSelf {
  [[self currentOutput] setSampleBufferDelegate:self queue:[VoctaVideoCaptureIosObjC captureQueue]];
}

- (void)directOutputToNil {
  [[self currentOutput] setSampleBufferDelegate:nil queue:nullptr];
}

- (void)captureOutput:(AVCaptureOutput*)output
    didOutputSampleBuffer:(CMSampleBufferRef)sampleBuffer
           fromConnection:(AVCaptureConnection*)connection {
  if (!s_videoCaptureGuard.IsHeldBy(self) || !_owner) return;
  const CVImageBufferRef pixels = CMSampleBufferGetImageBuffer(sampleBuffer);
  if (CVPixelBufferLockBaseAddress(pixels, 0) != kCVReturnSuccess) return;
  _owner->IncomingBiPlanarFrame(static_cast<const uint8_t*>(CVPixelBufferGetBaseAddressOfPlane(pixels, 0)),
                                static_cast<const uint8_t*>(CVPixelBufferGetBaseAddressOfPlane(pixels, 1)),
                                FormatOf(pixels, _capability.maxFrameRate));
  CVPixelBufferUnlockBaseAddress(pixels, 0);
}

// Starting and stopping

- (BOOL)startCaptureWithCapability:(const VideoCaptureCapability*)capability {
  // The session knows the camera's presets only once the input is in, and a stop may still be under way.
  [self waitForCaptureQueue];
  const auto output = Retain([self currentOutput]);
  if (!output.get() || static_cast<uint32_t>(capability->maxFrameRate) > kMaxFrameRate) return NO;
  if (!s_videoCaptureGuard.IsHeldBy(self) && !s_videoCaptureGuard.Take(self)) return NO;

  const Preset preset = ChoosePreset(self.captureSession, *capability);
  VideoCaptureCapability chosen = *capability;
  chosen.width = preset.width;
  chosen.height = preset.height;
  [self directOutputToSelf];
  const auto capture = Retain(self);
  dispatch_async([VoctaVideoCaptureIosObjC captureQueue], ^{
    capture.get()->_capability = chosen;
    [capture.get() startCaptureInBackgroundWithOutput:output.get()];
  });
  return YES;
}

- (void)startCaptureInBackgroundWithOutput:(AVCaptureVideoDataOutput*)output {
  AVCaptureSession* const session = self.captureSession;
  NSString* const preset = ChoosePreset(session, _capability).name;
  Trace::Add(kTraceInfo, kTraceVideoCapture, _captureId, "Capturer: use capability %d x %d quality is %s\n",
             _capability.width, _capability.height, [preset UTF8String]);
  [session beginConfiguration];
  session.sessionPreset = preset;
  FixFrameRate([self currentInput].device, _capability.maxFrameRate);

  [_connection autorelease];
  _connection = [[output connectionWithMediaType:AVMediaTypeVideo] retain];
  const VideoCaptureRotation rotation = RotationOf(_connection.videoOrientation);
  self.frameRotation = rotation;
  [VoctaDeviceInfoIosObjC setCaptureRotation:rotation];

  [session commitConfiguration];
  [session startRunning];
}

- (BOOL)stopCapture {
  if (!s_videoCaptureGuard.GiveBack(self)) return NO;
  [self directOutputToNil];
  const auto capture = Retain(self);
  dispatch_async([VoctaVideoCaptureIosObjC captureQueue], ^{
    [capture.get() stopCaptureInBackground];
  });
  return YES;
}

- (void)stopCaptureInBackground {
  AVCaptureSession* const session = self.captureSession;
  for (AVCaptureDeviceInput* input in session.inputs) [session removeInput:input];
  for (AVCaptureOutput* output in session.outputs) [session removeOutput:output];
  [session stopRunning];
  self.captureSession = nil;
}

@end
