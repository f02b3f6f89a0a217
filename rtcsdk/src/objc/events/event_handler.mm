#include "objc/events/event_handler.h"

#include "objc/events/event_values.h"
#include "objc/kit/engine_calls.h"

namespace vocta::rtc {
namespace {

VoctaRtcVideoCanvas* waitingCanvas(VoctaRtcEngineKit* kit, uint32_t uid) {
  const Strong<NSMutableDictionary*> views = [kit kitState]->userViews.load();
  if (!views.get()) return nil;
  @synchronized(views.get()) {
    return [[[views.get() objectForKey:[NSNumber numberWithUnsignedInt:uid]] retain] autorelease];
  }
}

}  // namespace

void EngineKitEventHandler::tellDelegate(SEL selector, auto... numbers) const {
  deliver([&](const Delivery& delivery) { delivery.toDelegate(selector, numbers...); });
}

void EngineKitEventHandler::tellBlockOrDelegate(auto block, SEL selector, auto... numbers) const {
  deliver([&](const Delivery& delivery) { delivery.toBlockOrDelegate(block, selector, numbers...); });
}

// --- The channel

void EngineKitEventHandler::tellJoin(BlockSlot<VoctaRtcJoinBlock> KitBlocks::*block, SEL selector,
                                     const char* channel, uint32_t uid, int elapsed) const {
  deliver([&](const Delivery& delivery) {
    delivery.kit().joined = true;
    if (NSString* const name = stringOf(channel))
      delivery.toBlockOrDelegate(block, selector, name, uid, elapsed);
  });
}

void EngineKitEventHandler::onJoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) {
  tellJoin(&KitBlocks::joinSuccessBlock, @selector(rtcEngine:didJoinChannel:withUid:elapsed:), channel, uid,
           elapsed);
}

void EngineKitEventHandler::onRejoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) {
  tellJoin(&KitBlocks::rejoinSuccessBlock, @selector(rtcEngine:didRejoinChannel:withUid:elapsed:), channel,
           uid, elapsed);
}

void EngineKitEventHandler::onLeaveChannel(const RtcStats& stats) {
  deliver([&](const Delivery& delivery) {
    delivery.kit().joined = false;  // a join that was still under way was reported after `leaveChannel:`
    delivery.toBlockOrDelegate(&KitBlocks::leaveChannelBlock, @selector(rtcEngine:didLeaveChannelWithStats:),
                               totalsOf(stats.duration ? stats : RtcStats()));
  });
}

void EngineKitEventHandler::onRtcStats(const RtcStats& stats) {
  deliver([&](const Delivery& delivery) {
    delivery.toBlockOrDelegate(&KitBlocks::rtcStatsBlock, @selector(rtcEngine:reportRtcStats:),
                               objectOf(stats));
  });
}

void EngineKitEventHandler::onConnectionInterrupted() {
  tellDelegate(@selector(rtcEngineConnectionDidInterrupted:));
}

void EngineKitEventHandler::onConnectionLost() {
  tellBlockOrDelegate(&KitBlocks::connectionLostBlock, @selector(rtcEngineConnectionDidLost:));
}

void EngineKitEventHandler::onRequestChannelKey() { tellDelegate(@selector(rtcEngineRequestChannelKey:)); }

void EngineKitEventHandler::onNetworkQuality(uint32_t uid, int txQuality, int rxQuality) {
  tellBlockOrDelegate(&KitBlocks::networkQualityBlock,
                      @selector(rtcEngine:networkQuality:txQuality:rxQuality:), uid, txQuality, rxQuality);
}

void EngineKitEventHandler::onLastmileQuality(int quality) {
  tellBlockOrDelegate(&KitBlocks::lastmileQualityBlock, @selector(rtcEngine:lastmileQuality:), quality);
}

void EngineKitEventHandler::onRefreshRecordingServiceStatus(int status) {
  tellDelegate(@selector(rtcEngine:didRefreshRecordingServiceStatus:), status);
}

// --- The engine

void EngineKitEventHandler::onWarning(int code, const char*) {
  if (code) tellDelegate(@selector(rtcEngine:didOccurWarning:), code);
}

void EngineKitEventHandler::onError(int code, const char*) {
  if (code) tellBlockOrDelegate(&KitBlocks::errorBlock, @selector(rtcEngine:didOccurError:), code);
}

void EngineKitEventHandler::onApiCallExecuted(const char* api, int error) {
  deliver([&](const Delivery& delivery) {
    NSString* const name = stringOf(api);
    if (!name) return;
    // An echo test tells of its start as of a join.
    if ([name isEqualToString:@"rtc.api.stop_echo_test"] && !error) delivery.kit().joined = false;
    delivery.toDelegate(@selector(rtcEngine:didApiCallExecute:error:), name, error);
  });
}

void EngineKitEventHandler::onMediaEngineLoadSuccess() {
  tellDelegate(@selector(rtcEngineMediaEngineDidLoaded:));
}

void EngineKitEventHandler::onMediaEngineStartCallSuccess() {
  tellDelegate(@selector(rtcEngineMediaEngineDidStartCall:));
}

void EngineKitEventHandler::tellDeviceState(const char* deviceId, int deviceType, int deviceState) const {
  deliver([&](const Delivery& delivery) {
    NSString* const device = stringOf(deviceId);
    if (device.length == 0) return;
    delivery.toDelegate(@selector(rtcEngine:device:type:stateChanged:), device, deviceType, deviceState);
  });
}

void EngineKitEventHandler::onAudioDeviceStateChanged(const char* deviceId, int deviceType, int deviceState) {
  tellDeviceState(deviceId, deviceType, deviceState);
}

void EngineKitEventHandler::onVideoDeviceStateChanged(const char* deviceId, int deviceType, int deviceState) {
  tellDeviceState(deviceId, deviceType, deviceState);
}

// --- The other users

void EngineKitEventHandler::onUserJoined(uint32_t uid, int elapsed) {
  tellBlockOrDelegate(&KitBlocks::userJoinedBlock, @selector(rtcEngine:didJoinedOfUid:elapsed:), uid,
                      elapsed);
}

void EngineKitEventHandler::onUserOffline(uint32_t uid, int reason) {
  deliver([&](const Delivery& delivery) {
    if (delivery.toBlock(&KitBlocks::userOfflineBlock, uid)) return;
    delivery.toDelegate(@selector(rtcEngine:didOfflineOfUid:reason:), uid, static_cast<uint32_t>(reason));
  });
}

void EngineKitEventHandler::tellMute(BlockSlot<VoctaRtcUserMuteBlock> KitBlocks::*block, SEL selector,
                                     uint32_t uid, bool muted) const {
  deliver([&](const Delivery& delivery) {
    if (!delivery.toBlock(block, uid, muted)) delivery.toDelegate(selector, muted, uid);
  });
}

void EngineKitEventHandler::onUserMuteAudio(uint32_t uid, bool muted) {
  tellMute(&KitBlocks::userMuteAudioBlock, @selector(rtcEngine:didAudioMuted:byUid:), uid, muted);
}

void EngineKitEventHandler::onUserMuteVideo(uint32_t uid, bool muted) {
  tellMute(&KitBlocks::userMuteVideoBlock, @selector(rtcEngine:didVideoMuted:byUid:), uid, muted);
}

void EngineKitEventHandler::onUserEnableVideo(uint32_t uid, bool enabled) {
  tellDelegate(@selector(rtcEngine:didVideoEnabled:byUid:), enabled, uid);
}

void EngineKitEventHandler::onStreamMessage(uint32_t uid, int streamId, const char* data, size_t length) {
  if (!data || length == 0) return;
  deliverEvenWhileDestroying([&](const Delivery& delivery) {
    NSData* const message = [NSData dataWithBytes:data length:length];
    delivery.toDelegate(@selector(rtcEngine:receiveStreamMessageFromUid:streamId:data:), uid, streamId,
                        message);
  });
}

void EngineKitEventHandler::onStreamMessageError(uint32_t uid, int streamId, int error, int missed,
                                                 int cached) {
  deliverEvenWhileDestroying([&](const Delivery& delivery) {
    delivery.toDelegate(@selector(rtcEngine:didOccurStreamMessageErrorFromUid:streamId:error:missed:cached:),
                        uid, streamId, error, missed, cached);
  });
}

// --- Audio

void EngineKitEventHandler::onAudioQuality(uint32_t uid, int quality, uint16_t delay, uint16_t lost) {
  tellBlockOrDelegate(&KitBlocks::audioQualityBlock,
                      @selector(rtcEngine:audioQualityOfUid:quality:delay:lost:), uid, quality, delay, lost);
}

void EngineKitEventHandler::onAudioVolumeIndication(const AudioVolumeInfo* speakers, uint32_t speakerCount,
                                                    int totalVolume) {
  if (!speakers || speakerCount == 0) return;
  deliver([&](const Delivery& delivery) {
    delivery.toBlockOrDelegate(&KitBlocks::audioVolumeIndicationBlock,
                               @selector(rtcEngine:reportAudioVolumeIndicationOfSpeakers:totalVolume:),
                               objectOf(std::span(speakers, speakerCount)), totalVolume);
  });
}

void EngineKitEventHandler::onAudioMixingFinished() {
  tellDelegate(@selector(rtcEngineMediaEngineDidAudioMixingFinish:));
}

// --- Video

void EngineKitEventHandler::onCameraReady() {
  tellBlockOrDelegate(&KitBlocks::cameraReadyBlock, @selector(rtcEngineCameraDidReady:));
}

void EngineKitEventHandler::onVideoStopped() { tellDelegate(@selector(rtcEngineVideoDidStop:)); }

void EngineKitEventHandler::onFirstLocalVideoFrame(int width, int height, int elapsed) {
  deliver([&](const Delivery& delivery) {
    if (delivery.toBlock(&KitBlocks::firstLocalVideoFrameBlock, width, height, elapsed)) return;
    delivery.toDelegate(@selector(rtcEngine:firstLocalVideoFrameWithSize:elapsed:), CGSizeMake(width, height),
                        elapsed);
  });
}

void EngineKitEventHandler::onFirstRemoteVideoDecoded(uint32_t uid, int width, int height, int elapsed) {
  deliver([&](const Delivery& delivery) {
    if (VoctaRtcVideoCanvas* const canvas = waitingCanvas(delivery.kit(), uid)) {
      [delivery.kit() setupRemoteVideo:canvas];
      return;
    }
    if (delivery.toBlock(&KitBlocks::firstRemoteVideoDecodedBlock, uid, width, height, elapsed)) return;
    delivery.toDelegate(@selector(rtcEngine:firstRemoteVideoDecodedOfUid:size:elapsed:), uid,
                        CGSizeMake(width, height), elapsed);
  });
}

void EngineKitEventHandler::onFirstRemoteVideoFrame(uint32_t uid, int width, int height, int elapsed) {
  deliver([&](const Delivery& delivery) {
    if (delivery.toBlock(&KitBlocks::firstRemoteVideoFrameBlock, uid, width, height, elapsed)) return;
    delivery.toDelegate(@selector(rtcEngine:firstRemoteVideoFrameOfUid:size:elapsed:), uid,
                        CGSizeMake(width, height), elapsed);
  });
}

void EngineKitEventHandler::onLocalVideoStats(const LocalVideoStats& stats) {
  deliver([&](const Delivery& delivery) {
    if (delivery.toBlock(&KitBlocks::localVideoStatBlock, stats.sentBitrate, stats.sentFrameRate)) return;
    delivery.toDelegate(@selector(rtcEngine:localVideoStats:), objectOf(stats));
  });
}

void EngineKitEventHandler::onRemoteVideoStats(const RemoteVideoStats& stats) {
  deliver([&](const Delivery& delivery) {
    if (delivery.toBlock(&KitBlocks::remoteVideoStatBlock, stats.uid, stats.delay, stats.receivedBitrate,
                         stats.receivedFrameRate))
      return;
    const SEL selector = @selector(rtcEngine:remoteVideoStats:);
    if (delivery.delegateResponds(selector)) delivery.toDelegate(selector, objectOf(stats));
  });
}

}  // namespace vocta::rtc
