#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "system_wrappers/threads/critical_section_wrapper.h"
#include "video_engine/capture/local_video.h"
#include "video_engine/receive/remote_video.h"
#include "video_engine/statistics/statistics_reporter.h"
#include "video_engine/video_engine.h"

namespace vocta::media {

// The video engine: it owns the parts, and hands each operation to the one that does it.
//
//   source -> CaptureDevice -> EncoderFeed -> VideoEncoding -> PacketSender -> listener
//   receiveNetPacket -> RemoteVideo -> a ReceivePipeline for each user -> UserViews
//
// One lock serialises all operations, packets included; encoding, decoding and rendering run on threads of
// their own. Operations wait for those threads, so these never take that lock.
class VideoEngineImpl final : public VideoEngine, private VoctaRTC::VideoQualityListener {
 public:
  VideoEngineImpl(IChatEngineObserver* observer, VoctaRTC::VoEVideoSync* sync);
  ~VideoEngineImpl() override;

  // --- Life and role (video_engine_impl.cc)
  int init() override;
  int terminate() override;
  int setClientRole(IChatEngine::MEDIA_ENGINE_ROLE_TYPE role, bool videoEnabled) override;
  int SwitchServerMode(bool mosaic) override;
  int setCodec(VideoCodecType type) override;
  int requestEncodeStreamByUser(uint32_t uid, VideoStreamType type) override;
  void checkUserOffline() override;
  void OnDeviceStateChanged(const char* deviceId, int state) { m_context.reportCameraState(deviceId, state); }

  // --- What one part does alone (video_engine_operations.cc)
  int setListener(IVideoListener* listener) override;
  int deregisterTransport() override { return setListener(nullptr); }
  int receiveNetPacket(uint32_t uid, const IVideoListener::PacketInfo& packet) override;
  int receiveRtcpPacket(uint32_t uid, const void* data, uint32_t length, bool) override;

  int startCapture(const CaptureCapability* capability) override;
  int stopCapture() override;
  bool isCapturing() override { return m_device.isCapturing(); }
  int EnableLocalVideoCapture(bool enable) override;
  int numberOfCaptureDevices() override { return m_device.inputs().NumberOfCaptureDevices(); }
  int getCaptureDevice(uint32_t index, char* name, uint32_t nameLength, char* id, uint32_t idLength) override;
  const char* getCaptureDeviceId() override;
  int setCaptureDevice(int index) override;
  int setCaptureDevice(const char* id) override;
  void EnableCropping(bool enable) override { m_device.EnableCropping(enable); }
  int setCaptureRotation(int degrees) override;
  int setRotateCapturedFrames(int, int) override { return 0; }
  int setCameraParameter(const std::string& name, const std::string& value) override;
  int getCameraParameter(const std::string& name, std::string& value) override;
  int startDesktopCapture(bool window) override;
  int stopDesktopCapture() override;
  int setWindowSharingID(int window) override;

  int numOfCodecs() override { return VoctaRTC::VideoCodingModule::NumberOfCodecs(); }
  int getCodecInfo(int index, char* text, int size) override;
  int numOfCodecSizes() override { return VoctaRTC::VideoCodingModule::NumberOfSizes(); }
  int getCodecSizeInfo(int index, char* text, int size) override;
  int setCodec(int index, uint16_t width, uint16_t height) override;
  int setCodecResolution(int width, int height) override;
  int setCodecRates(uint32_t, uint32_t frameRate) override;
  int adjustCodecFrameRates(int frameRate) override;
  int setMaxVideoBitrate(int bitsPerSecond) override;
  int getSendTargetBitRate() override;
  int setActualSendBitrate(int videoBitrate, int resendBitrate) override;
  int notifyNetworkType(uint32_t uid, int network) override;
  int RequestEncodeKeyFrame() override { return m_encoding.RequestEncodeKeyFrame(); }
  int EnableAutoVideoResize(bool enable) override { return m_encoding.EnableAutoVideoResize(enable); }
  int setSendFecLevel(uint32_t level) override;
  int setFecMode(int mode, int parameter) override;
  int DeliverTexture(VoctaRTC::I420VideoFrame& frame) override { return m_feed.DeliverTexture(frame); }
  void enableLocalVideoSend(bool enable) override;
  int EnableLowBitRateStream(bool enable) override;
  int StartVideoFile(const char* file) override;
  int StopVideoFile() override;

  int startLocalRender() override;
  int stopLocalRender() override;
  bool isLocalRendering() override;
  int enableLocalVideoRender(bool enable) override;
  int EnableLocalViewMirror(bool enable) override;
  int startRemoteRender(uint32_t uid) override;
  int stopRemoteRenderWithUid(uint32_t uid) override;
  bool isRemoteRendering() override;
  void EnableRemoteVideo(uint32_t uid, bool enable) override;
  int SwitchViewByUid(uint32_t uid, uint32_t other) override;
  int setRenderMode(uint32_t uid, int mode) override;
  int setRenderRotation(int degrees) override;
  int setViewOrientation(uint32_t uid, int orientation) override;

  int stopRemoteRender() override;
  int stopRemoteVideo(uint32_t uid) override;
  int RequestSendKeyFrame(uint32_t uid) override { return m_unpacker.RequestRemoteKeyFrame(uid); }
  int setVideoMinimumPlayout(uint32_t uid, int delayMs) override;
  int enableAvSync(bool enable) override;
  int setDefaultLiveVideoDelay(int delayMs) override;
  void SetUserStream(uint32_t uid, int type) override;
  int setViewLayoutType(int type) override;
  void EnableManyParties(bool enable) override;
  int SetVideoQosInterval(int seconds) override;
  const char* getUserParams(uint32_t uid) override;
  const char* getUserParams() override;

 private:
  using Role = IChatEngine::MEDIA_ENGINE_ROLE_TYPE;

  [[nodiscard]] std::scoped_lock<VoctaRTC::CriticalSection> serialised() { return std::scoped_lock(m_lock); }

  void readModes();
  void checkModes() const;
  int startModules();
  void stopCall();
  void switchLiveRole(Role role);
  int LiveModeSwitchToAudience();
  int LiveModeSwitchToBroadcaster();
  PictureSize captureSize();

  // These are called on the threads that encode and decode.
  void onLocalVideoQualityStat(int32_t score) override { m_sender.onLocalVideoQualityStat(score); }
  int32_t onRequestVideoFrameResize(int32_t width, int32_t height) override {
    return m_encoding.onRequestVideoFrameResize({width, height});
  }
  void onReportVideoFile() override {
    if (m_voiceSync) m_voiceSync->RequestFileRestart();
  }
  void onDecoderStat(uint32_t uid, bool success, uint32_t decodeTimeMs, int32_t quantizer) override {
    m_statistics.onDecoderStat(uid, success, decodeTimeMs, quantizer);
  }

  // Begins before the parts, and ends after them.
  struct Turn {
    Turn();
    ~Turn();
  };
  const Turn m_turn;

  VoctaRTC::CriticalSection m_lock;
  VoctaRTC::VoEVideoSync* const m_voiceSync;
  Role m_role = IChatEngine::kRoleCommunication;
  std::string m_userText;
  std::string m_usersText;

  // Each part uses only those before it.
  VideoContext m_context;
  const std::unique_ptr<VoctaRTC::ProcessThread> m_processThread =
      VoctaRTC::ProcessThread::CreateProcessThread("VideoProcessThread");
  VideoStatistics m_statistics;
  StreamSelector m_selector{m_context};
  VoctaRTC::ViEUnpacker m_unpacker{VoctaRTC::kVideoEngineId};
  CaptureDevice m_device{m_context, *m_processThread};
  VideoEncoding m_encoding{m_context, *m_processThread, m_unpacker, m_device, *this};
  PacketSender m_sender{m_context, m_device, m_encoding, m_statistics};
  EncoderFeed m_feed{m_context, m_device, m_encoding, m_statistics};
  UserViews m_views{m_context, m_device, m_statistics, m_selector};
  LocalVideo m_local{m_context, m_device, m_feed, m_encoding, m_sender, m_views};
  RemoteVideo m_remote{m_context, m_unpacker, m_encoding, m_views, m_statistics, *this, m_voiceSync};
  StatisticsReporter m_reporter{m_context, m_statistics, m_encoding.coding(), m_selector};
};

}  // namespace vocta::media
