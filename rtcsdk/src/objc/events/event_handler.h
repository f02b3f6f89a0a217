#pragma once

#include "objc/events/delivery.h"

namespace vocta::rtc {

// Turns the engine's events into calls of a kit's blocks and delegate. The kit owns it. Whatever an event
// passes by address is copied before its operation returns.
class EngineKitEventHandler : public IRtcEngineEventHandler {
 public:
  explicit EngineKitEventHandler(VoctaRtcEngineKit* kit) : m_kit(kit) {}

  void onJoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) override;
  void onRejoinChannelSuccess(const char* channel, uint32_t uid, int elapsed) override;
  void onWarning(int code, const char* message) override;
  void onError(int code, const char* message) override;
  void onAudioQuality(uint32_t uid, int quality, uint16_t delay, uint16_t lost) override;
  void onAudioVolumeIndication(const AudioVolumeInfo* speakers, uint32_t speakerCount,
                               int totalVolume) override;
  void onLeaveChannel(const RtcStats& stats) override;
  void onRtcStats(const RtcStats& stats) override;
  void onAudioDeviceStateChanged(const char* deviceId, int deviceType, int deviceState) override;
  void onAudioMixingFinished() override;
  void onVideoDeviceStateChanged(const char* deviceId, int deviceType, int deviceState) override;
  void onNetworkQuality(uint32_t uid, int txQuality, int rxQuality) override;
  void onLastmileQuality(int quality) override;
  void onFirstLocalVideoFrame(int width, int height, int elapsed) override;
  void onFirstRemoteVideoDecoded(uint32_t uid, int width, int height, int elapsed) override;
  void onFirstRemoteVideoFrame(uint32_t uid, int width, int height, int elapsed) override;
  void onUserJoined(uint32_t uid, int elapsed) override;
  void onUserOffline(uint32_t uid, int reason) override;
  void onUserMuteAudio(uint32_t uid, bool muted) override;
  void onUserMuteVideo(uint32_t uid, bool muted) override;
  void onUserEnableVideo(uint32_t uid, bool enabled) override;
  void onApiCallExecuted(const char* api, int error) override;
  void onLocalVideoStats(const LocalVideoStats& stats) override;
  void onRemoteVideoStats(const RemoteVideoStats& stats) override;
  void onCameraReady() override;
  void onVideoStopped() override;
  void onConnectionLost() override;
  void onConnectionInterrupted() override;
  void onRefreshRecordingServiceStatus(int status) override;
  void onStreamMessage(uint32_t uid, int streamId, const char* data, size_t length) override;
  void onStreamMessageError(uint32_t uid, int streamId, int error, int missed, int cached) override;
  void onMediaEngineLoadSuccess() override;
  void onMediaEngineStartCallSuccess() override;
  void onRequestChannelKey() override;

 protected:
  // Returns nil once the kit's `dealloc` has begun.
  VoctaRtcEngineKit* kit() const { return m_kit.get(); }

  // Gives `event` a Delivery, inside a pool that holds the kit. The application may destroy the kit
  // meanwhile, and the pool's reference may be the last: this handler can be gone from then on.
  void deliverEvenWhileDestroying(auto event) const {
    @autoreleasepool {
      VoctaRtcEngineKit* const owner = kit();
      if ([owner isKindOfClass:[VoctaRtcEngineKit class]]) event(Delivery(owner));
    }
  }

 private:
  void deliver(auto event) const {
    deliverEvenWhileDestroying([&](const Delivery& delivery) {
      if (!delivery.kit().destroying) event(delivery);
    });
  }
  // For events of plain numbers.
  void tellDelegate(SEL selector, auto... numbers) const;
  void tellBlockOrDelegate(auto block, SEL selector, auto... numbers) const;

  void tellJoin(BlockSlot<VoctaRtcJoinBlock> KitBlocks::*block, SEL selector, const char* channel,
                uint32_t uid, int elapsed) const;
  void tellMute(BlockSlot<VoctaRtcUserMuteBlock> KitBlocks::*block, SEL selector, uint32_t uid,
                bool muted) const;
  void tellDeviceState(const char* deviceId, int deviceType, int deviceState) const;

  const Weak<VoctaRtcEngineKit*> m_kit;
};

}  // namespace vocta::rtc
