// Loudspeakers are watched through CoreAudio's list of devices, cameras and microphones through AVFoundation.
// Reports go straight to the event handler, on the thread that tells of the change.
#import <AVFoundation/AVFoundation.h>

#include <span>

#include "common/log.h"
#include "objc/kit_private.h"

using namespace vocta::rtc;

namespace {

using Handler = IRtcEngineEventHandler;

constexpr AudioObjectPropertyAddress kDeviceList = {
    kAudioHardwarePropertyDevices, kAudioObjectPropertyScopeGlobal, kAudioObjectPropertyElementMaster};
constexpr UInt32 kInternalSpeaker = 'ispk';

enum DeviceState { kAdded = 0, kRemoved = 1 };

struct DeviceKind {
  DeviceType type;
  void (Handler::*slot)(const char* deviceId, int type, int state);
  const char* addedLine;
  const char* removedLine;
};
constexpr DeviceKind kCamera = {kCaptureDevice, &Handler::onVideoDeviceStateChanged,
                                "A video device was added", "A video device was removed"};
constexpr DeviceKind kMicrophone = {kRecordingDevice, &Handler::onAudioDeviceStateChanged,
                                    "A audio recording device was added",
                                    "A audio recording device was removed"};
constexpr DeviceKind kLoudspeaker = {kPlaybackDevice, &Handler::onAudioDeviceStateChanged,
                                     "A audio play  device was added",
                                     "A audio play device was adremovedded"};

// Runs `work` unless the kit is ending, and holds the kit meanwhile. It may be gone when this returns.
void whileAlive(KitState& state, auto work) {
  @autoreleasepool {
    if (state.kit.get()) state.deviceReports.pass(work);
  }
}

// The handler is read anew each time: the application may have destroyed the kit in the report before.
void report(KitState& state, const DeviceKind& kind, NSString* deviceId, DeviceState change) {
  Handler* const handler = state.eventHandler;
  if (!handler || !deviceId) return;
  log(kLogInfo, "%s", change == kAdded ? kind.addedLine : kind.removedLine);
  (handler->*kind.slot)(deviceId.UTF8String, static_cast<int>(kind.type), change);
}

void reportCaptureDevice(KitState& state, AVCaptureDevice* device, DeviceState change) {
  whileAlive(state, [&] {
    if ([device hasMediaType:AVMediaTypeVideo]) report(state, kCamera, device.uniqueID, change);
    if ([device hasMediaType:AVMediaTypeAudio]) report(state, kMicrophone, device.uniqueID, change);
  });
}

NSString* lastOnlyIn(NSArray* ids, NSArray* others) {
  NSMutableArray* const rest = [NSMutableArray arrayWithArray:ids];
  [rest removeObjectsInArray:others];
  return rest.lastObject;
}

struct Change {
  NSString* deviceId = nil;
  DeviceState state = kAdded;
};

// Returns no change the first time, nor when one device took another's place.
Change compareLoudspeakers(VoctaRtcEngineKit* kit) {
  KitState& state = *[kit kitState];
  std::lock_guard lock(state.comparisonLock);
  NSMutableArray* const current = [NSMutableArray array];
  for (VoctaRtcDeviceInfo* device in [kit enumerateDevices:kPlaybackDevice])
    [current addObject:device.deviceId];
  NSArray* const known = [[state.audioPlayoutDevices.load().get() retain] autorelease];
  state.audioPlayoutDevices.store(current);
  if (!known || known.count == current.count) return {};
  if (current.count < known.count) return {lastOnlyIn(known, current), kRemoved};
  return {lastOnlyIn(current, known), kAdded};
}

void logDataSource(AudioObjectID device, const AudioObjectPropertyAddress& address) {
  UInt32 source = 0;
  UInt32 size = sizeof source;
  AudioObjectGetPropertyData(device, &address, 0, nullptr, &size, &source);
  if (source == kInternalSpeaker) {
    NSLog(@"Data Source is changed to internal speaker!\n");
  } else {
    NSLog(@"Data Source is changed to headset!\n");
  }
}

}  // namespace

// The kit's `dealloc` waits for this function when it removes it, so the state can be read in any case.
OSStatus vocta::rtc::audioPropertyListener(AudioObjectID object, UInt32 count,
                                           const AudioObjectPropertyAddress* addresses, void* client) {
  @autoreleasepool {
    VoctaRtcEngineKit* const kit = [static_cast<VoctaRtcEngineKit*>(client) kitState]->kit.get();
    for (const AudioObjectPropertyAddress& address : std::span(addresses, count)) {
      switch (address.mSelector) {
        case kAudioHardwarePropertyDevices:
          NSLog(@"audio PropertyListenerProc: kAudioHardwarePropertyDevices\n");
          [kit updateAudioPlayoutDeviceList];
          break;
        case kAudioDevicePropertyDataSource:
          if (address.mScope == kAudioDevicePropertyScopeOutput) logDataSource(object, address);
          break;
        default:
          NSLog(@"audio PropertyListenerProc: unknown message\n");
      }
    }
  }
  return 0;
}

@implementation VoctaRtcEngineKit (DeviceMonitoring)

- (void)monitorDeviceChange:(BOOL)enabled {
  if (enabled) {
    [self addObserverForCaptureConnectAndDisconnect];
    [self addAudioObjectPropertyListener];
  } else {
    [self removeObserverForCaptureConnectAndDisconnect];
    [self removeAudioObjectPropertyListener];
  }
}

@end

@implementation VoctaRtcEngineKit (DeviceListeners)

- (void)addObserverForCaptureConnectAndDisconnect {
  if (_kitState->observesCaptureDevices.exchange(true)) return;
  NSNotificationCenter* const center = [NSNotificationCenter defaultCenter];
  [center addObserver:self
             selector:@selector(deviceAdded:)
                 name:AVCaptureDeviceWasConnectedNotification
               object:nil];
  [center addObserver:self
             selector:@selector(deviceRemoved:)
                 name:AVCaptureDeviceWasDisconnectedNotification
               object:nil];
}

- (void)removeObserverForCaptureConnectAndDisconnect {
  NSNotificationCenter* const center = [NSNotificationCenter defaultCenter];
  [center removeObserver:self name:AVCaptureDeviceWasConnectedNotification object:nil];
  [center removeObserver:self name:AVCaptureDeviceWasDisconnectedNotification object:nil];
  _kitState->observesCaptureDevices = false;
}

- (void)addAudioObjectPropertyListener {
  [self updateAudioPlayoutDeviceList];
  if (_kitState->listensToAudioDevices.exchange(true)) return;
  AudioObjectAddPropertyListener(kAudioObjectSystemObject, &kDeviceList, audioPropertyListener, self);
}

- (void)removeAudioObjectPropertyListener {
  AudioObjectRemovePropertyListener(kAudioObjectSystemObject, &kDeviceList, audioPropertyListener, self);
  _kitState->listensToAudioDevices = false;
}

- (void)updateAudioPlayoutDeviceList {
  whileAlive(*_kitState, [&] {
    if (!self.engine) return;
    const Change change = compareLoudspeakers(self);
    report(*_kitState, kLoudspeaker, change.deviceId, change.state);
  });
}

- (void)deviceAdded:(NSNotification*)notification {
  reportCaptureDevice(*_kitState, notification.object, kAdded);
}

- (void)deviceRemoved:(NSNotification*)notification {
  reportCaptureDevice(*_kitState, notification.object, kRemoved);
}

@end
