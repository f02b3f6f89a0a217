// The kit's one instance variable is its state, so no accessor can be synthesized.
#include "objc/kit_private.h"

using namespace vocta::rtc;

// clang-format off
#define ACCESSORS(Type, name, setName, read, write) \
  - (Type)name { return _kitState->read; }          \
  - (void)setName:(Type)value { _kitState->write(value); }

#define PLAIN_PROPERTY(Type, name, setName) ACCESSORS(Type, name, setName, name, name.store)
#define STRONG_PROPERTY(Type, name, setName) ACCESSORS(Type, name, setName, name.load().get(), name.store)
#define BLOCK_PROPERTY(Type, name, setName) \
  ACCESSORS(Type, name, setName, blocks.name.load().get(), blocks.name.store)
#define BLOCK_SETTER(Type, method, property) - (void)method:(Type)block { self.property = block; }

@implementation VoctaRtcEngineKit (Properties)
ACCESSORS(id<VoctaRtcEngineDelegate>, voctaRtcEngineDelegate, setVoctaRtcEngineDelegate,
          delegate.get(), delegate.set)
PLAIN_PROPERTY(bool, joined, setJoined)
PLAIN_PROPERTY(bool, videoEnabled, setVideoEnabled)
PLAIN_PROPERTY(bool, started, setStarted)
PLAIN_PROPERTY(bool, defaultRouteOverrided, setDefaultRouteOverrided)
PLAIN_PROPERTY(bool, defaultCategoryOverrided, setDefaultCategoryOverrided)
PLAIN_PROPERTY(BOOL, destroying, setDestroying)
PLAIN_PROPERTY(BOOL, isDispatchedMainQueue, setIsDispatchedMainQueue)
PLAIN_PROPERTY(int, cameraIndex, setCameraIndex)
STRONG_PROPERTY(NSMutableDictionary*, userViews, setUserViews)
STRONG_PROPERTY(NSMutableArray*, audioPlayoutDevices, setAudioPlayoutDevices)
STRONG_PROPERTY(id, interruptionObserver, setInterruptionObserver)
STRONG_PROPERTY(id, routeChangeObserver, setRouteChangeObserver)
@end

@implementation VoctaRtcEngineKit (Parts)
PLAIN_PROPERTY(IRtcEngineEx*, engine, setEngine)
PLAIN_PROPERTY(IRtcEngineEventHandler*, eventHandler, setEventHandler)
PLAIN_PROPERTY(AudioDeviceManager*, padm, setPadm)
PLAIN_PROPERTY(VideoDeviceManager*, pvdm, setPvdm)
@end

@implementation VoctaRtcEngineKit (Blocks)
BLOCK_PROPERTY(VoctaRtcJoinBlock, joinSuccessBlock, setJoinSuccessBlock)
BLOCK_PROPERTY(VoctaRtcJoinBlock, rejoinSuccessBlock, setRejoinSuccessBlock)
BLOCK_PROPERTY(VoctaRtcStatsBlock, leaveChannelBlock, setLeaveChannelBlock)
BLOCK_PROPERTY(VoctaRtcStatsBlock, rtcStatsBlock, setRtcStatsBlock)
BLOCK_PROPERTY(VoctaRtcEventBlock, connectionLostBlock, setConnectionLostBlock)
BLOCK_PROPERTY(VoctaRtcNetworkQualityBlock, networkQualityBlock, setNetworkQualityBlock)
BLOCK_PROPERTY(VoctaRtcLastmileQualityBlock, lastmileQualityBlock, setLastmileQualityBlock)
BLOCK_PROPERTY(VoctaRtcCodeBlock, errorBlock, setErrorBlock)
BLOCK_PROPERTY(VoctaRtcUserJoinedBlock, userJoinedBlock, setUserJoinedBlock)
BLOCK_PROPERTY(VoctaRtcUserOfflineBlock, userOfflineBlock, setUserOfflineBlock)
BLOCK_PROPERTY(VoctaRtcUserMuteBlock, userMuteAudioBlock, setUserMuteAudioBlock)
BLOCK_PROPERTY(VoctaRtcUserMuteBlock, userMuteVideoBlock, setUserMuteVideoBlock)
BLOCK_PROPERTY(VoctaRtcAudioQualityBlock, audioQualityBlock, setAudioQualityBlock)
BLOCK_PROPERTY(VoctaRtcVolumeBlock, audioVolumeIndicationBlock, setAudioVolumeIndicationBlock)
BLOCK_PROPERTY(VoctaRtcEventBlock, cameraReadyBlock, setCameraReadyBlock)
BLOCK_PROPERTY(VoctaRtcLocalFrameBlock, firstLocalVideoFrameBlock, setFirstLocalVideoFrameBlock)
BLOCK_PROPERTY(VoctaRtcRemoteFrameBlock, firstRemoteVideoDecodedBlock, setFirstRemoteVideoDecodedBlock)
BLOCK_PROPERTY(VoctaRtcRemoteFrameBlock, firstRemoteVideoFrameBlock, setFirstRemoteVideoFrameBlock)
BLOCK_PROPERTY(VoctaRtcLocalVideoStatBlock, localVideoStatBlock, setLocalVideoStatBlock)
BLOCK_PROPERTY(VoctaRtcRemoteVideoStatBlock, remoteVideoStatBlock, setRemoteVideoStatBlock)
BLOCK_PROPERTY(VoctaRtcCodeBlock, mediaEngineEventBlock, setMediaEngineEventBlock)
BLOCK_PROPERTY(VoctaRtcDataBlock, vendorMessageBlock, setVendorMessageBlock)

BLOCK_SETTER(VoctaRtcJoinBlock, rejoinChannelSuccessBlock, rejoinSuccessBlock)
BLOCK_SETTER(VoctaRtcStatsBlock, leaveChannelBlock, leaveChannelBlock)
BLOCK_SETTER(VoctaRtcStatsBlock, rtcStatsBlock, rtcStatsBlock)
BLOCK_SETTER(VoctaRtcEventBlock, connectionLostBlock, connectionLostBlock)
BLOCK_SETTER(VoctaRtcNetworkQualityBlock, networkQualityBlock, networkQualityBlock)
BLOCK_SETTER(VoctaRtcLastmileQualityBlock, lastmileQualityBlock, lastmileQualityBlock)
BLOCK_SETTER(VoctaRtcUserJoinedBlock, userJoinedBlock, userJoinedBlock)
BLOCK_SETTER(VoctaRtcUserOfflineBlock, userOfflineBlock, userOfflineBlock)
BLOCK_SETTER(VoctaRtcUserMuteBlock, userMuteAudioBlock, userMuteAudioBlock)
BLOCK_SETTER(VoctaRtcUserMuteBlock, userMuteVideoBlock, userMuteVideoBlock)
BLOCK_SETTER(VoctaRtcAudioQualityBlock, audioQualityBlock, audioQualityBlock)
BLOCK_SETTER(VoctaRtcVolumeBlock, audioVolumeIndicationBlock, audioVolumeIndicationBlock)
BLOCK_SETTER(VoctaRtcEventBlock, cameraReadyBlock, cameraReadyBlock)
BLOCK_SETTER(VoctaRtcLocalFrameBlock, firstLocalVideoFrameBlock, firstLocalVideoFrameBlock)
BLOCK_SETTER(VoctaRtcRemoteFrameBlock, firstRemoteVideoDecodedBlock, firstRemoteVideoDecodedBlock)
BLOCK_SETTER(VoctaRtcRemoteFrameBlock, firstRemoteVideoFrameBlock, firstRemoteVideoFrameBlock)
BLOCK_SETTER(VoctaRtcLocalVideoStatBlock, localVideoStatBlock, localVideoStatBlock)
BLOCK_SETTER(VoctaRtcRemoteVideoStatBlock, remoteVideoStatBlock, remoteVideoStatBlock)
BLOCK_SETTER(VoctaRtcCodeBlock, mediaEngineEventBlock, mediaEngineEventBlock)
@end
// clang-format on
