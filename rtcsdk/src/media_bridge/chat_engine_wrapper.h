#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "common/queues/async_queue.h"
#include "common/queues/async_task_worker.h"
#include "common/signal.h"
#include "context/call_services.h"
#include "context/parameter_registry.h"
#include "media_bridge/video_spreader.h"
#include "mediacore/i_chat_engine.h"
#include "network/timer.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {

class CallContext;
struct VideoStatsReport;

// The media engine and its call, for the SDK: made by the first who needs it, ended by the last. It starts
// the media engine's call when a link to the servers is joined, carries packets and settings to it and from
// it, and turns what it reports into events for the application.
//
// Everything runs on the engine thread, except the operations of the media engine's four callback interfaces.
class ChatEngineWrapper final : public MediaEngineControl,
                                public IParameterHandler,
                                public SlotOwner,
                                private media::IAudioTransport,
                                private media::IJitterStatistics,
                                private media::IVideoListener,
                                private media::IChatEngineObserver {
 public:
  explicit ChatEngineWrapper(CallContext& context);
  ~ChatEngineWrapper() override;

  int onAudioPacket(AudioLinkPacket& packet) override;
  int onVideoPacket(VideoLinkPacket& packet) override;
  int onEngineMessage(uint32_t uid, std::string& message, bool fromServer) override;

  int startRender(uint32_t uid) override;
  int setAudioCodec(const AudioCodecSettings& settings) override;
  int setVideoSettings(const VideoSettings& settings) override;
  int requestKeyFrame(uint32_t uid) override;
  int getSendTargetBitrate(int32_t& bitrate) override;
  int switchVideoStream(uint32_t uid, uint32_t streamType) override;
  int setVideoMinimumPlayout(uint32_t uid, int32_t delayMs) override;
  int setActualSendBitrate(int32_t freshKbps, int32_t resentKbps) override;
  int updateEngineMode(bool force) override;
  int muteLocalAudio(bool mute) override;
  int muteLocalVideo(bool mute) override;
  int getEngineEvents(media::ChatEngineEventData& events) override;

  int setParameter(const char* key, const JsonValue& value) override;
  int getParameter(const char* key, const char* arguments, JsonValue& value) override;

 private:
  using Task = std::function<void()>;
  using TaskQueue = async_queue<Task>;

  // How long the media engine lets the network wait: its longest pause between two packets. Measured on its
  // thread, read on the engine thread.
  class SendGap {
   public:
    void restart(uint64_t nowMs);
    void measure(uint64_t nowMs);
    uint64_t lastMs() const { return m_lastMs; }
    uint32_t takeLongest() { return m_longestMs.exchange(0); }

   private:
    std::atomic<uint64_t> m_lastMs = 0;
    std::atomic<uint32_t> m_longestMs = 0;
  };

  // --- Engine and call (chat_engine_wrapper.cc)
  void connectSignals();
  int load();
  int createEngine();
  void registerAudioEngine();
  void destroyEngine();
  bool isCalling();
  void onLinkJoined();
  void startCall();
  void onLeaveChannel();
  void endCall();
  int stopCall();
  void onPlayStream(bool started);
  void onCallTimer();
  void onNetworkJitter(uint32_t uid, int audioJitterMs, int videoJitterMs);
  void onPeerOffline(uint32_t uid);
  void updateSingleBroadcaster();
  int engineMode() const;
  int applyAudioSettings();
  // Returns nothing outside a call that is reported.
  std::span<int32_t> reportCounters() const;
  void setReportCounter(size_t slot, int32_t value);
  void reportCode(int code, bool isError);
  void noteDevice(std::string_view key, const JsonValue& value);
  void useChosenDevice(const char* key);

  // --- Packets and reports (chat_engine_wrapper_packets.cc)
  void sendVideo(bool on);
  void sendOnLinks(VideoLinkPacket& packet);
  PacketProcessor* packetProcessor() const;
  void startWorker(std::unique_ptr<AsyncTaskWorker>& worker, const char* name);
  void stopWorker(std::unique_ptr<AsyncTaskWorker>& worker, TaskQueue& queue);
  void stopVideoPackets();
  void playAudio(AudioLinkPacket& packet);
  int playVideo(const VideoLinkPacket& packet);
  void reportAudio(uint32_t uid, const media::JitterStatistics& statistics, uint64_t timeMs);
  void reportVideo(const std::shared_ptr<VideoStatsReport>& report);
  void collectSendStats(QueueStats& stats);
  void collectReceiveStats(QueueStats& stats);

  // --- Video (chat_engine_wrapper_video.cc)
  int initVideo();
  void makeVideoEngine();
  void tellNetworkType();
  int enableVideo();
  bool isVideoWanted() const;
  int startLocalVideo();
  int startCapture();
  void prepareCapture();
  int beginCapture();
  int stopVideo();
  int applyVideoProfile();
  int wantedCodec() const;
  int useAskedCodec(int codec);
  int stopPeerRender(uint32_t uid);
  void onVideoCaptureChanged(bool enabled);

  // --- What the media engine calls
  int sendPacket(const void* payload, uint16_t length, uint32_t payloadType, int kind, uint32_t timestamp,
                 uint16_t sequence) override;
  int onJitterStatistics(int32_t uid, const media::JitterStatistics& statistics) override;
  int onRecapStatistics(const uint8_t* data, int length) override;
  int onPacketStatistics(int32_t, const int64_t*, const uint16_t*) override { return 0; }
  int onSpeakersReport(const media::SpeakerVolume* speakers, int count, int totalVolume) override;

  int sendVideoPacket(const PacketInfo& packet) override;
  int sendVideoRtcpPacket(uint32_t uid, const void* data, uint16_t length, bool toServer) override;
  void onRemoteFirstFrameDrawed(int view, uint32_t uid, int width, int height) override;
  void onLocalFirstFrameDrawed(int width, int height) override;
  void onRemoteFirstFrameDecoded(uint32_t uid, int width, int height) override;
  void onRemoteVideoInterrupted(uint32_t uid, uint32_t reason) override;
  void onVideoStat(const LocalVideoStat& local, const RemoteVideoStat* remotes, int count) override;
  void switchVideoStream(uint32_t uid, media::VideoStreamType type) override;
  void onBandWidthLevelChanged(int) override {}
  void onVideoViewSizeChanged(int uid, int width, int height) override;

  void onEvent(int code) override;
  void onError(int code) override;
  void onWarning(int code) override;
  void onStatus(uint32_t) override {}
  void onDeviceStateChange(const char* deviceId, int deviceType, int state) override;
  void onVideoDeviceStateChange(const char* deviceId, int deviceType, int state) override;

  static constexpr const char* kParameterPrefix = "che.";
  static constexpr const char* kCameraId = "che.video.local.camera_id";
  static constexpr int kNoVideoCodec = 99;
  static constexpr int kUnknownMode = -1;

  CallContext& m_context;
  TaskQueue m_audioQueue;  // from the media engine's threads to the engine thread
  TaskQueue m_videoQueue;
  VideoSpreader m_videoSpreader;
  std::unique_ptr<Timer> m_callTimer;
  // Received packets pass the packet processor on these threads; both are null while there is no processor.
  std::unique_ptr<AsyncTaskWorker> m_audioWorker;
  std::unique_ptr<AsyncTaskWorker> m_videoWorker;
  media::util::AutoPtr<media::IChatEngine> m_chatEngine;
  media::IAudioEngine* m_audioEngine = nullptr;
  media::IVideoEngine* m_videoEngine = nullptr;
  SendGap m_audioGap;
  SendGap m_videoGap;
  uint16_t m_lastVoiceSequence = 0;  // as the voice engine counts
  uint16_t m_voiceSequence = 0;      // as the others see it
  // With a preview the camera goes on after the call, but the call's packet processor doesn't.
  std::mutex m_sendVideoLock;
  bool m_sendsVideo = false;
  uint16_t m_videoSequence = 0;
  std::atomic<uint64_t> m_localVideoStartMs = 0;
  int m_videoCodec = kNoVideoCodec;  // as the video engine was last told; without one it has its own
  int m_askedCodec = kNoVideoCodec;  // by somebody in this call who has no other
  bool m_isInCall = false;           // from the first link on, also without a voice
  uint64_t m_joinedMs = 0;           // when the first link joined, or the first after an interruption
  bool m_playsStream = false;        // in a call or outside
  bool m_isSingleBroadcaster = true;
  int m_lastEngineMode = kUnknownMode;
};

}  // namespace vocta::rtc
