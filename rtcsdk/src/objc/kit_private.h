// What the kit's own files know of it beyond the public header.
#pragma once

#include <CoreAudio/CoreAudio.h>
#import <VoctaRtcEngineKit/VoctaRtcEngineKit.h>

#include <atomic>
#include <mutex>

#include "objc/references.h"
#include "objc/report_gate.h"
#include "rtc/device_managers.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {

struct KitBlocks {
  BlockSlot<VoctaRtcJoinBlock> joinSuccessBlock;
  BlockSlot<VoctaRtcJoinBlock> rejoinSuccessBlock;
  BlockSlot<VoctaRtcStatsBlock> leaveChannelBlock;
  BlockSlot<VoctaRtcStatsBlock> rtcStatsBlock;
  BlockSlot<VoctaRtcEventBlock> connectionLostBlock;
  BlockSlot<VoctaRtcNetworkQualityBlock> networkQualityBlock;
  BlockSlot<VoctaRtcLastmileQualityBlock> lastmileQualityBlock;
  BlockSlot<VoctaRtcCodeBlock> errorBlock;
  BlockSlot<VoctaRtcUserJoinedBlock> userJoinedBlock;
  BlockSlot<VoctaRtcUserOfflineBlock> userOfflineBlock;
  BlockSlot<VoctaRtcUserMuteBlock> userMuteAudioBlock;
  BlockSlot<VoctaRtcUserMuteBlock> userMuteVideoBlock;
  BlockSlot<VoctaRtcAudioQualityBlock> audioQualityBlock;
  BlockSlot<VoctaRtcVolumeBlock> audioVolumeIndicationBlock;
  BlockSlot<VoctaRtcEventBlock> cameraReadyBlock;
  BlockSlot<VoctaRtcLocalFrameBlock> firstLocalVideoFrameBlock;
  BlockSlot<VoctaRtcRemoteFrameBlock> firstRemoteVideoDecodedBlock;
  BlockSlot<VoctaRtcRemoteFrameBlock> firstRemoteVideoFrameBlock;
  BlockSlot<VoctaRtcLocalVideoStatBlock> localVideoStatBlock;
  BlockSlot<VoctaRtcRemoteVideoStatBlock> remoteVideoStatBlock;
  BlockSlot<VoctaRtcCodeBlock> mediaEngineEventBlock;
  BlockSlot<VoctaRtcDataBlock> vendorMessageBlock;
};

// The kit's state. The application's threads, the notification thread and those that tell of devices all use
// it.
struct KitState {
  explicit KitState(VoctaRtcEngineKit* kit) : kit(kit) {}

  const Weak<VoctaRtcEngineKit*> kit;  // for callers whose pointer may be that of a kit in `dealloc`
  Weak<id<VoctaRtcEngineDelegate>> delegate;
  KitBlocks blocks;

  std::atomic<bool> joined = false;
  std::atomic<bool> videoEnabled = false;
  std::atomic<bool> started = false;
  std::atomic<bool> defaultRouteOverrided = false;
  std::atomic<bool> defaultCategoryOverrided = false;
  std::atomic<bool> destroying = false;
  std::atomic<bool> isDispatchedMainQueue = false;
  std::atomic<int> cameraIndex = 0;
  Guarded<Strong<NSMutableDictionary*>> userViews;
  Guarded<Strong<NSMutableArray*>> audioPlayoutDevices;
  Guarded<Strong<id>> interruptionObserver;
  Guarded<Strong<id>> routeChangeObserver;

  // The kit owns these four; `tearDown` ends them once.
  std::atomic<IRtcEngineEx*> engine = nullptr;
  std::atomic<IRtcEngineEventHandler*> eventHandler = nullptr;
  std::atomic<AudioDeviceManager*> padm = nullptr;
  std::atomic<VideoDeviceManager*> pvdm = nullptr;
  std::atomic<bool> isTornDown = false;
  std::recursive_mutex managersLock;  // while a manager is made, used or ended

  std::atomic<bool> observesCaptureDevices = false;
  std::atomic<bool> listensToAudioDevices = false;
  std::mutex comparisonLock;  // one comparison of the loudspeakers at a time
  ReportGate deviceReports;
};

enum DeviceType : NSInteger { kRecordingDevice = 0, kPlaybackDevice = 1, kCaptureDevice = 3 };

// CoreAudio's listener. `client` is the kit.
OSStatus audioPropertyListener(AudioObjectID object, UInt32 count,
                               const AudioObjectPropertyAddress* addresses, void* client);

}  // namespace vocta::rtc

// The public header can name only a plain struct.
struct VoctaRtcEngineKitState : vocta::rtc::KitState {
  using KitState::KitState;
};

@interface VoctaRtcEngineKit ()
- (vocta::rtc::KitState*)kitState;
// Takes over the ownership of the handler.
- (instancetype)doInitialize:(NSString*)appId
                     handler:(vocta::rtc::IRtcEngineEventHandler*)handler
                 isExHandler:(bool)isExHandler
                    delegate:(id<VoctaRtcEngineDelegate>)delegate
                       error:(VoctaRtcCodeBlock)errorBlock;
@end

@interface VoctaRtcEngineKit (Parts)
@property(nonatomic, assign) vocta::rtc::IRtcEngineEx* engine;
@property(nonatomic, assign) vocta::rtc::IRtcEngineEventHandler* eventHandler;
@property(nonatomic, assign) vocta::rtc::AudioDeviceManager* padm;
@property(nonatomic, assign) vocta::rtc::VideoDeviceManager* pvdm;
@end

@interface VoctaRtcEngineKit (DeviceManagers)
// Make the manager that is missing. It is kept even when it couldn't get the media engine, so only the first
// call tells of that.
- (int)initAdm;
- (int)initVdm;
@end

@interface VoctaRtcEngineKit (DeviceListeners)
- (void)addObserverForCaptureConnectAndDisconnect;
- (void)removeObserverForCaptureConnectAndDisconnect;
- (void)addAudioObjectPropertyListener;
- (void)removeAudioObjectPropertyListener;
// Reports one loudspeaker that has come or gone since the last time.
- (void)updateAudioPlayoutDeviceList;
- (void)deviceAdded:(NSNotification*)notification;
- (void)deviceRemoved:(NSNotification*)notification;
@end
