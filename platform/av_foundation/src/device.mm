#include <cmath>
#include <mutex>

#include "camera.h"

NSString* const AVMediaTypeVideo = @"video";
NSString* const AVMediaTypeAudio = @"audio";
NSString* const AVCaptureDeviceWasConnectedNotification = @"AVCaptureDeviceWasConnectedNotification";
NSString* const AVCaptureDeviceWasDisconnectedNotification = @"AVCaptureDeviceWasDisconnectedNotification";

namespace {

std::mutex devicesLock;
NSMutableArray* devices = nil;

NSArray* allDevices() {
  std::scoped_lock hold(devicesLock);
  return devices ? [NSArray arrayWithArray:devices] : [NSArray array];
}

// Returns nil for what isn't UTF-8.
NSString* stringOf(const std::string& text) { return [NSString stringWithUTF8String:text.c_str()]; }

void post(NSString* name, id object) {
  [[NSNotificationCenter defaultCenter] postNotificationName:name object:object];
}

// Calls `use` with the device's state; for an unknown device the result is empty or false.
auto withCamera(const std::string& id, const auto& use) {
  @autoreleasepool {
    AVCaptureDevice* const device = [AVCaptureDevice deviceWithUniqueID:stringOf(id)];
    return device ? use(*[device state]) : decltype(use(*[device state])){};
  }
}

}  // namespace

@implementation AVFrameRateRange

@synthesize maxFrameRate = _maxFrameRate;

+ (AVFrameRateRange*)rangeUpTo:(Float64)rate {
  AVFrameRateRange* const range = [[AVFrameRateRange new] autorelease];
  range->_maxFrameRate = rate;
  return range;
}

- (CMTime)minFrameDuration {
  return CMTimeMake(1000, static_cast<int32_t>(std::lround(1000 * _maxFrameRate)));
}

@end

@implementation AVCaptureDeviceFormat

@synthesize videoSupportedFrameRateRanges = _videoSupportedFrameRateRanges;

- (instancetype)initWithRanges:(NSArray*)ranges {
  self = [super init];
  _videoSupportedFrameRateRanges = [ranges copy];
  return self;
}

- (void)dealloc {
  [_videoSupportedFrameRateRanges release];
  [super dealloc];
}

@end

@implementation AVCaptureDevice

+ (NSArray*)devicesWithMediaType:(NSString*)type {
  NSMutableArray* const found = [NSMutableArray array];
  for (AVCaptureDevice* device in allDevices()) {
    if ([device hasMediaType:type]) [found addObject:device];
  }
  return found;
}

+ (AVCaptureDevice*)deviceWithUniqueID:(NSString*)uniqueID {
  for (AVCaptureDevice* device in allDevices()) {
    if ([device.uniqueID isEqual:uniqueID]) return device;
  }
  return nil;
}

- (instancetype)initWithCamera:(const simulated_camera::Camera*)camera {
  self = [super init];
  _state = new AVCaptureDeviceState(*camera);
  return self;
}

- (void)dealloc {
  delete _state;
  [super dealloc];
}

- (AVCaptureDeviceState*)state {
  return _state;
}

- (NSString*)localizedName {
  return stringOf(_state->camera.name);
}

- (NSString*)uniqueID {
  return stringOf(_state->camera.id);
}

- (BOOL)hasMediaType:(NSString*)type {
  return ([type isEqual:AVMediaTypeVideo] && _state->camera.hasPictures) ||
         ([type isEqual:AVMediaTypeAudio] && _state->camera.hasSound);
}

- (AVCaptureDeviceFormat*)activeFormat {
  NSMutableArray* const ranges = [NSMutableArray array];
  for (const double rate : _state->camera.maxFrameRates) [ranges addObject:[AVFrameRateRange rangeUpTo:rate]];
  return [[[AVCaptureDeviceFormat alloc] initWithRanges:ranges] autorelease];
}

- (BOOL)lockForConfiguration:(NSError**)error {
  return !_state->isLockedForConfiguration.exchange(true);
}

- (void)unlockForConfiguration {
  _state->isLockedForConfiguration = false;
}

- (void)setActiveVideoMinFrameDuration:(CMTime)duration {
  if (_state->isLockedForConfiguration)
    _state->frameRate = static_cast<double>(duration.timescale) / duration.value;
}

- (void)setActiveVideoMaxFrameDuration:(CMTime)duration {
}

@end

namespace simulated_camera {

void plugIn(const Camera& camera) {
  @autoreleasepool {
    AVCaptureDevice* const device = [[[AVCaptureDevice alloc] initWithCamera:&camera] autorelease];
    std::unique_lock hold(devicesLock);
    if (!devices) devices = [NSMutableArray new];
    [devices addObject:device];
    hold.unlock();
    post(AVCaptureDeviceWasConnectedNotification, device);
  }
}

void unplug(const std::string& id) {
  @autoreleasepool {
    AVCaptureDevice* const device = [AVCaptureDevice deviceWithUniqueID:stringOf(id)];
    if (!device) return;
    std::unique_lock hold(devicesLock);
    [devices removeObjectIdenticalTo:device];
    hold.unlock();
    if (AVCaptureSession* const session = [device state]->unplug()) {
      post(AVCaptureSessionRuntimeErrorNotification, session);
    }
    post(AVCaptureDeviceWasDisconnectedNotification, device);
  }
}

void unplugAll() {
  @autoreleasepool {
    for (AVCaptureDevice* device in allDevices()) unplug([device state]->camera.id);
  }
}

std::optional<Format> format(const std::string& id) {
  return withCamera(id, [](AVCaptureDeviceState& camera) { return camera.format(); });
}

std::optional<Format> waitUntilRunning(const std::string& id) {
  return withCamera(id, [](AVCaptureDeviceState& camera) { return camera.waitFor(/*running=*/true); });
}

bool waitUntilStopped(const std::string& id) {
  return !withCamera(id, [](AVCaptureDeviceState& camera) { return camera.waitFor(/*running=*/false); });
}

bool deliverFrame(const std::string& id) {
  return withCamera(
      id, [](AVCaptureDeviceState& camera) { return camera.deliverFrame(/*waitForDelegate=*/true); });
}

}  // namespace simulated_camera
