#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "common/formats/packet.h"
#include "common/queues/async_task_worker.h"
#include "rtc/rtc_engine_event_handler.h"

namespace vocta::rtc {

// The application's handler as the notification thread sees it.
struct ApplicationHandler {
  ApplicationHandler(IRtcEngineEventHandler* handler, bool isExHandler)
      : handler(handler), isExHandler(isExHandler) {}

  IRtcEngineEventHandler* const handler;  // null when the application gave none
  const bool isExHandler;
  // Once this is set, nothing more may reach the handler: the application may have deleted it.
  std::atomic<bool> stopped = false;
};

// Calls the operation that `eventId` stands for. An extended handler sees the record first, and may keep the
// event.
void replayEvent(const ApplicationHandler& application, EngineEventId eventId, const std::string& record);

// Takes events on any thread and turns each into a record (see EngineEventId), to be replayed elsewhere.
class QueuedEventHandler : public IRtcEngineEventHandler {
 public:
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
  void onAudioTransportQuality(uint32_t uid, uint32_t rate, uint16_t delay, uint16_t lost) override;
  void onVideoTransportQuality(uint32_t uid, uint32_t rate, uint16_t delay, uint16_t lost) override;
  void onRawMessage(const char* data, int length) override;

 protected:
  // The record is empty for an event without data.
  virtual void queue(EngineEventId eventId, std::string record) = 0;

 private:
  template <class... Fields>
  void post(EngineEventId eventId, const Fields&... fields) {
    Packer packer;
    (packer.put(fields), ...);
    const std::span<const uint8_t> record = packer.finish();
    if (!record.empty()) queue(eventId, std::string(record.begin(), record.end()));
  }
};

// Replays the events to the application's handler on "RtcEngineNotificationThread", in order. No engine
// thread ever waits for the application. While the application doesn't take its events, the newest 1,001 are
// kept.
class NotificationThreadEventHandler : public QueuedEventHandler {
 public:
  // Without a handler there is no thread, and events are dropped.
  NotificationThreadEventHandler(IRtcEngineEventHandler* handler, bool isExHandler);
  ~NotificationThreadEventHandler() override { stopNotificationThread(false); }

  // Events that wait are dropped. With `wait`, no operation of the handler runs any more when this returns,
  // unless one takes longer than two seconds, or is the very one that calls this.
  void stopNotificationThread(bool wait);

  // Reads the queue's statistics and starts new ones.
  QueueStats getQueueStats();

  IRtcEngineEventHandler* applicationHandler() const { return m_application->handler; }
  bool isExtendedHandler() const { return m_application->handler && m_application->isExHandler; }

 private:
  void queue(EngineEventId eventId, std::string record) override;

  // Shared with the queued events: one may still run when the engine is gone.
  const std::shared_ptr<ApplicationHandler> m_application;
  std::unique_ptr<AsyncTaskWorker> m_worker;
};

}  // namespace vocta::rtc
