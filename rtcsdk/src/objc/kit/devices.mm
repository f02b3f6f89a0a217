#include "objc/devices/audio_device_manager.h"
#include "objc/devices/video_device_manager.h"
#include "objc/kit/engine_calls.h"

using namespace vocta::rtc;

namespace {

using Audio = AudioDeviceManager;
using Video = VideoDeviceManager;

constexpr int kMaxVolume = 255;

// The audio manager has these operations twice: for recording and for playout.
struct Direction {
  DeviceCollection* (Audio::*enumerate)();
  int (Audio::*setDevice)(const char*);
  int (Audio::*getDevice)(char*);
  int (Audio::*setVolume)(int);
  int (Audio::*getVolume)(int*);
};
constexpr Direction kRecording = {&Audio::enumerateRecordingDevices, &Audio::setRecordingDevice,
                                  &Audio::getRecordingDevice, &Audio::setRecordingDeviceVolume,
                                  &Audio::getRecordingDeviceVolume};
constexpr Direction kPlayback = {&Audio::enumeratePlaybackDevices, &Audio::setPlaybackDevice,
                                 &Audio::getPlaybackDevice, &Audio::setPlaybackDeviceVolume,
                                 &Audio::getPlaybackDeviceVolume};

// Returns null for a type that isn't an audio device's.
const Direction* directionOf(NSInteger type) {
  if (type == kRecordingDevice) return &kRecording;
  return type == kPlaybackDevice ? &kPlayback : nullptr;
}

template <class Implementation>
int makeManager(KitState& state, auto& manager) {
  std::lock_guard lock(state.managersLock);
  if (manager) return 0;
  IRtcEngineEx* const engine = state.engine;
  if (!engine) return -kErrorNotInitialized;
  auto lease = std::make_unique<MediaEngineLease>(*engine);
  const int result = lease->error();
  manager = new Implementation(*engine, std::move(lease));
  return result;
}

// Each runs an operation of its manager, which it makes first.
int withAudio(VoctaRtcEngineKit* kit, auto operation, auto... arguments) {
  std::lock_guard lock([kit kitState]->managersLock);
  if (!kit.engine) return -kErrorNotInitialized;
  return [kit initAdm] == 0 ? std::invoke(operation, *kit.padm, arguments...) : -kErrorFailed;
}

int withVideo(VoctaRtcEngineKit* kit, auto operation, auto... arguments) {
  std::lock_guard lock([kit kitState]->managersLock);
  if (!kit.engine) return -kErrorNotInitialized;
  return [kit initVdm] == 0 ? std::invoke(operation, *kit.pvdm, arguments...) : -kErrorFailed;
}

// Never returns nil: a driver's text that isn't UTF-8 is read byte by byte.
NSString* deviceText(const char* text) {
  NSString* const string = stringOf(text);
  return string ? string : [NSString stringWithCString:text encoding:NSISOLatin1StringEncoding];
}

// Takes over the ownership of the collection, which may be null.
NSArray* describeAll(DeviceCollection* collection, NSInteger type) {
  const AutoPtr<DeviceCollection> devices(collection);
  NSMutableArray* const list = [NSMutableArray array];
  for (int i = 0; devices && i < devices->getCount(); ++i) {
    char name[kDeviceTextSize] = "", identifier[kDeviceTextSize] = "";
    devices->getDevice(i, name, identifier);
    VoctaRtcDeviceInfo* const device = [[VoctaRtcDeviceInfo new] autorelease];
    device.index = i;
    device.type = type;
    device.deviceId = deviceText(identifier);
    device.deviceName = deviceText(name);
    [list addObject:device];
  }
  return [NSArray arrayWithArray:list];
}

}  // namespace

@implementation VoctaRtcEngineKit (DeviceManagers)

- (int)initAdm {
  return makeManager<AudioDeviceManagerImpl>(*_kitState, _kitState->padm);
}

- (int)initVdm {
  return makeManager<VideoDeviceManagerImpl>(*_kitState, _kitState->pvdm);
}

@end

@implementation VoctaRtcEngineKit (Devices)

- (NSArray*)enumerateDevices:(NSInteger)type {
  if (type == kCaptureDevice) return [self enumerateCaptureDevices];
  return directionOf(type) ? [self enumerateAudioDevices:type] : nil;
}

- (NSArray*)enumerateAudioDevices:(NSInteger)type {
  NSArray* list = nil;
  withAudio(self, [&](Audio& manager) {
    if (const Direction* direction = directionOf(type))
      list = describeAll((manager.*direction->enumerate)(), type);
    return 0;
  });
  return list;
}

- (NSArray*)enumerateCaptureDevices {
  NSArray* list = nil;
  withVideo(self, [&](Video& manager) {
    list = describeAll(manager.enumerateVideoDevices(), kCaptureDevice);
    return 0;
  });
  return list;
}

- (NSString*)getDeviceId:(NSInteger)type {
  char identifier[kDeviceTextSize] = "";
  if (type == kCaptureDevice) withVideo(self, &Video::getDevice, identifier);
  if (const Direction* direction = directionOf(type)) withAudio(self, direction->getDevice, identifier);
  return deviceText(identifier);
}

- (int)setDevice:(NSInteger)type deviceId:(NSString*)deviceId {
  if (deviceId.length == 0) return -kErrorInvalidArgument;
  if (type == kCaptureDevice) return withVideo(self, &Video::setDevice, deviceId.UTF8String);
  const Direction* const direction = directionOf(type);
  return direction ? withAudio(self, direction->setDevice, deviceId.UTF8String) : -kErrorInvalidArgument;
}

- (int)getDeviceVolume:(NSInteger)type {
  int volume = 0;
  if (const Direction* direction = directionOf(type)) withAudio(self, direction->getVolume, &volume);
  return volume;
}

- (int)setDeviceVolume:(NSInteger)type volume:(int)volume {
  const Direction* const direction = directionOf(type);
  if (!direction || volume < 0 || volume > kMaxVolume) return -kErrorInvalidArgument;
  return withAudio(self, direction->setVolume, volume);
}

- (int)startRecordingDeviceTest:(int)indicationInterval {
  if (indicationInterval < 0) return -kErrorInvalidArgument;
  return withAudio(self, &Audio::startRecordingDeviceTest, indicationInterval);
}

- (int)stopRecordingDeviceTest {
  return withAudio(self, &Audio::stopRecordingDeviceTest);
}

- (int)startPlaybackDeviceTest:(NSString*)audioFilePath {
  if (audioFilePath.length == 0) return -kErrorInvalidArgument;
  return withAudio(self, &Audio::startPlaybackDeviceTest, audioFilePath.UTF8String);
}

- (int)stopPlaybackDeviceTest {
  return withAudio(self, &Audio::stopPlaybackDeviceTest);
}

- (int)startCaptureDeviceTest:(NSView*)view {
  if (!view) return -kErrorInvalidArgument;
  return withVideo(self, &Video::startDeviceTest, static_cast<void*>(view));
}

- (int)stopCaptureDeviceTest {
  return withVideo(self, &Video::stopDeviceTest);
}

@end
