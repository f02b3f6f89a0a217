// The kit's one instance variable is its state, so no accessor can be synthesized.
#include "objc/kit_private.h"

using namespace vocta::rtc;

@implementation VoctaRtcEngineKit (Properties)
- (id<VoctaRtcEngineDelegate>)voctaRtcEngineDelegate {
  return _kitState->delegate.get();
}
- (void)setVoctaRtcEngineDelegate:(id<VoctaRtcEngineDelegate>)value {
  _kitState->delegate.set(value);
}
- (bool)joined {
  return _kitState->joined;
}
- (void)setJoined:(bool)value {
  _kitState->joined.store(value);
}
- (bool)videoEnabled {
  return _kitState->videoEnabled;
}
- (void)setVideoEnabled:(bool)value {
  _kitState->videoEnabled.store(value);
}
- (bool)started {
  return _kitState->started;
}
- (void)setStarted:(bool)value {
  _kitState->started.store(value);
}
- (bool)defaultRouteOverrided {
  return _kitState->defaultRouteOverrided;
}
- (void)setDefaultRouteOverrided:(bool)value {
  _kitState->defaultRouteOverrided.store(value);
}
- (bool)defaultCategoryOverrided {
  return _kitState->defaultCategoryOverrided;
}
- (void)setDefaultCategoryOverrided:(bool)value {
  _kitState->defaultCategoryOverrided.store(value);
}
- (BOOL)destroying {
  return _kitState->destroying;
}
- (void)setDestroying:(BOOL)value {
  _kitState->destroying.store(value);
}
- (BOOL)isDispatchedMainQueue {
  return _kitState->isDispatchedMainQueue;
}
- (void)setIsDispatchedMainQueue:(BOOL)value {
  _kitState->isDispatchedMainQueue.store(value);
}
- (int)cameraIndex {
  return _kitState->cameraIndex;
}
- (void)setCameraIndex:(int)value {
  _kitState->cameraIndex.store(value);
}
- (NSMutableDictionary*)userViews {
  return _kitState->userViews.load().get();
}
- (void)setUserViews:(NSMutableDictionary*)value {
  _kitState->userViews.store(value);
}
- (NSMutableArray*)audioPlayoutDevices {
  return _kitState->audioPlayoutDevices.load().get();
}
- (void)setAudioPlayoutDevices:(NSMutableArray*)value {
  _kitState->audioPlayoutDevices.store(value);
}
- (id)interruptionObserver {
  return _kitState->interruptionObserver.load().get();
}
- (void)setInterruptionObserver:(id)value {
  _kitState->interruptionObserver.store(value);
}
- (id)routeChangeObserver {
  return _kitState->routeChangeObserver.load().get();
}
- (void)setRouteChangeObserver:(id)value {
  _kitState->routeChangeObserver.store(value);
}
@end

@implementation VoctaRtcEngineKit (Parts)
- (IRtcEngineEx*)engine {
  return _kitState->engine;
}
- (void)setEngine:(IRtcEngineEx*)value {
  _kitState->engine.store(value);
}
- (IRtcEngineEventHandler*)eventHandler {
  return _kitState->eventHandler;
}
- (void)setEventHandler:(IRtcEngineEventHandler*)value {
  _kitState->eventHandler.store(value);
}
- (AudioDeviceManager*)padm {
  return _kitState->padm;
}
- (void)setPadm:(AudioDeviceManager*)value {
  _kitState->padm.store(value);
}
- (VideoDeviceManager*)pvdm {
  return _kitState->pvdm;
}
- (void)setPvdm:(VideoDeviceManager*)value {
  _kitState->pvdm.store(value);
}
@end

@implementation VoctaRtcEngineKit (Blocks)
- (VoctaRtcJoinBlock)joinSuccessBlock {
  return _kitState->blocks.joinSuccessBlock.load().get();
}
- (void)setJoinSuccessBlock:(VoctaRtcJoinBlock)value {
  _kitState->blocks.joinSuccessBlock.store(value);
}
- (VoctaRtcJoinBlock)rejoinSuccessBlock {
  return _kitState->blocks.rejoinSuccessBlock.load().get();
}
- (void)setRejoinSuccessBlock:(VoctaRtcJoinBlock)value {
  _kitState->blocks.rejoinSuccessBlock.store(value);
}
- (VoctaRtcStatsBlock)leaveChannelBlock {
  return _kitState->blocks.leaveChannelBlock.load().get();
}
- (void)setLeaveChannelBlock:(VoctaRtcStatsBlock)value {
  _kitState->blocks.leaveChannelBlock.store(value);
}
- (VoctaRtcStatsBlock)rtcStatsBlock {
  return _kitState->blocks.rtcStatsBlock.load().get();
}
- (void)setRtcStatsBlock:(VoctaRtcStatsBlock)value {
  _kitState->blocks.rtcStatsBlock.store(value);
}
- (VoctaRtcEventBlock)connectionLostBlock {
  return _kitState->blocks.connectionLostBlock.load().get();
}
- (void)setConnectionLostBlock:(VoctaRtcEventBlock)value {
  _kitState->blocks.connectionLostBlock.store(value);
}
- (VoctaRtcNetworkQualityBlock)networkQualityBlock {
  return _kitState->blocks.networkQualityBlock.load().get();
}
- (void)setNetworkQualityBlock:(VoctaRtcNetworkQualityBlock)value {
  _kitState->blocks.networkQualityBlock.store(value);
}
- (VoctaRtcLastmileQualityBlock)lastmileQualityBlock {
  return _kitState->blocks.lastmileQualityBlock.load().get();
}
- (void)setLastmileQualityBlock:(VoctaRtcLastmileQualityBlock)value {
  _kitState->blocks.lastmileQualityBlock.store(value);
}
- (VoctaRtcCodeBlock)errorBlock {
  return _kitState->blocks.errorBlock.load().get();
}
- (void)setErrorBlock:(VoctaRtcCodeBlock)value {
  _kitState->blocks.errorBlock.store(value);
}
- (VoctaRtcUserJoinedBlock)userJoinedBlock {
  return _kitState->blocks.userJoinedBlock.load().get();
}
- (void)setUserJoinedBlock:(VoctaRtcUserJoinedBlock)value {
  _kitState->blocks.userJoinedBlock.store(value);
}
- (VoctaRtcUserOfflineBlock)userOfflineBlock {
  return _kitState->blocks.userOfflineBlock.load().get();
}
- (void)setUserOfflineBlock:(VoctaRtcUserOfflineBlock)value {
  _kitState->blocks.userOfflineBlock.store(value);
}
- (VoctaRtcUserMuteBlock)userMuteAudioBlock {
  return _kitState->blocks.userMuteAudioBlock.load().get();
}
- (void)setUserMuteAudioBlock:(VoctaRtcUserMuteBlock)value {
  _kitState->blocks.userMuteAudioBlock.store(value);
}
- (VoctaRtcUserMuteBlock)userMuteVideoBlock {
  return _kitState->blocks.userMuteVideoBlock.load().get();
}
- (void)setUserMuteVideoBlock:(VoctaRtcUserMuteBlock)value {
  _kitState->blocks.userMuteVideoBlock.store(value);
}
- (VoctaRtcAudioQualityBlock)audioQualityBlock {
  return _kitState->blocks.audioQualityBlock.load().get();
}
- (void)setAudioQualityBlock:(VoctaRtcAudioQualityBlock)value {
  _kitState->blocks.audioQualityBlock.store(value);
}
- (VoctaRtcVolumeBlock)audioVolumeIndicationBlock {
  return _kitState->blocks.audioVolumeIndicationBlock.load().get();
}
- (void)setAudioVolumeIndicationBlock:(VoctaRtcVolumeBlock)value {
  _kitState->blocks.audioVolumeIndicationBlock.store(value);
}
- (VoctaRtcEventBlock)cameraReadyBlock {
  return _kitState->blocks.cameraReadyBlock.load().get();
}
- (void)setCameraReadyBlock:(VoctaRtcEventBlock)value {
  _kitState->blocks.cameraReadyBlock.store(value);
}
- (VoctaRtcLocalFrameBlock)firstLocalVideoFrameBlock {
  return _kitState->blocks.firstLocalVideoFrameBlock.load().get();
}
- (void)setFirstLocalVideoFrameBlock:(VoctaRtcLocalFrameBlock)value {
  _kitState->blocks.firstLocalVideoFrameBlock.store(value);
}
- (VoctaRtcRemoteFrameBlock)firstRemoteVideoDecodedBlock {
  return _kitState->blocks.firstRemoteVideoDecodedBlock.load().get();
}
- (void)setFirstRemoteVideoDecodedBlock:(VoctaRtcRemoteFrameBlock)value {
  _kitState->blocks.firstRemoteVideoDecodedBlock.store(value);
}
- (VoctaRtcRemoteFrameBlock)firstRemoteVideoFrameBlock {
  return _kitState->blocks.firstRemoteVideoFrameBlock.load().get();
}
- (void)setFirstRemoteVideoFrameBlock:(VoctaRtcRemoteFrameBlock)value {
  _kitState->blocks.firstRemoteVideoFrameBlock.store(value);
}
- (VoctaRtcLocalVideoStatBlock)localVideoStatBlock {
  return _kitState->blocks.localVideoStatBlock.load().get();
}
- (void)setLocalVideoStatBlock:(VoctaRtcLocalVideoStatBlock)value {
  _kitState->blocks.localVideoStatBlock.store(value);
}
- (VoctaRtcRemoteVideoStatBlock)remoteVideoStatBlock {
  return _kitState->blocks.remoteVideoStatBlock.load().get();
}
- (void)setRemoteVideoStatBlock:(VoctaRtcRemoteVideoStatBlock)value {
  _kitState->blocks.remoteVideoStatBlock.store(value);
}
- (VoctaRtcCodeBlock)mediaEngineEventBlock {
  return _kitState->blocks.mediaEngineEventBlock.load().get();
}
- (void)setMediaEngineEventBlock:(VoctaRtcCodeBlock)value {
  _kitState->blocks.mediaEngineEventBlock.store(value);
}
- (VoctaRtcDataBlock)vendorMessageBlock {
  return _kitState->blocks.vendorMessageBlock.load().get();
}
- (void)setVendorMessageBlock:(VoctaRtcDataBlock)value {
  _kitState->blocks.vendorMessageBlock.store(value);
}

- (void)rejoinChannelSuccessBlock:(VoctaRtcJoinBlock)block {
  self.rejoinSuccessBlock = block;
}
- (void)leaveChannelBlock:(VoctaRtcStatsBlock)block {
  self.leaveChannelBlock = block;
}
- (void)rtcStatsBlock:(VoctaRtcStatsBlock)block {
  self.rtcStatsBlock = block;
}
- (void)connectionLostBlock:(VoctaRtcEventBlock)block {
  self.connectionLostBlock = block;
}
- (void)networkQualityBlock:(VoctaRtcNetworkQualityBlock)block {
  self.networkQualityBlock = block;
}
- (void)lastmileQualityBlock:(VoctaRtcLastmileQualityBlock)block {
  self.lastmileQualityBlock = block;
}
- (void)userJoinedBlock:(VoctaRtcUserJoinedBlock)block {
  self.userJoinedBlock = block;
}
- (void)userOfflineBlock:(VoctaRtcUserOfflineBlock)block {
  self.userOfflineBlock = block;
}
- (void)userMuteAudioBlock:(VoctaRtcUserMuteBlock)block {
  self.userMuteAudioBlock = block;
}
- (void)userMuteVideoBlock:(VoctaRtcUserMuteBlock)block {
  self.userMuteVideoBlock = block;
}
- (void)audioQualityBlock:(VoctaRtcAudioQualityBlock)block {
  self.audioQualityBlock = block;
}
- (void)audioVolumeIndicationBlock:(VoctaRtcVolumeBlock)block {
  self.audioVolumeIndicationBlock = block;
}
- (void)cameraReadyBlock:(VoctaRtcEventBlock)block {
  self.cameraReadyBlock = block;
}
- (void)firstLocalVideoFrameBlock:(VoctaRtcLocalFrameBlock)block {
  self.firstLocalVideoFrameBlock = block;
}
- (void)firstRemoteVideoDecodedBlock:(VoctaRtcRemoteFrameBlock)block {
  self.firstRemoteVideoDecodedBlock = block;
}
- (void)firstRemoteVideoFrameBlock:(VoctaRtcRemoteFrameBlock)block {
  self.firstRemoteVideoFrameBlock = block;
}
- (void)localVideoStatBlock:(VoctaRtcLocalVideoStatBlock)block {
  self.localVideoStatBlock = block;
}
- (void)remoteVideoStatBlock:(VoctaRtcRemoteVideoStatBlock)block {
  self.remoteVideoStatBlock = block;
}
- (void)mediaEngineEventBlock:(VoctaRtcCodeBlock)block {
  self.mediaEngineEventBlock = block;
}
@end
