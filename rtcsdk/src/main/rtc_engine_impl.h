#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "common/chat_engine_exports.h"
#include "context/call_services.h"
#include "context/rtc_context.h"
#include "main/rtc_engine_controller.h"
#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine_ex.h"

namespace vocta::rtc {

// The object that an application holds. It checks arguments and hands the rest to the engine thread, as
// commands or as "rtc." parameters.
class RtcEngine final : public IRtcEngineEx {
 public:
  explicit RtcEngine(CallServices services = {}) : m_services(std::move(services)) {}

  void release(bool sync) override;
  int initialize(const RtcEngineContext& context) override;
  int queryInterface(InterfaceId id, void** object) override;
  const char* getVersion(int* build) override;
  const char* getErrorDescription(int code) override;
  int joinChannel(const char* channelKey, const char* channelName, const char* info, uint32_t uid) override;
  int leaveChannel() override;
  int renewChannelKey(const char* channelKey) override;
  int setChannelProfile(int32_t profile) override;
  int setClientRole(int32_t role, const char* permissionKey) override;
  int startEchoTest() override;
  int stopEchoTest() override;
  int enableLastmileTest() override;
  int disableLastmileTest() override;
  int enableVideo() override;
  int disableVideo() override;
  int startPreview() override;
  int stopPreview() override;
  int setVideoProfile(int32_t profile, bool swapWidthAndHeight) override;
  int setupRemoteVideo(const VideoCanvas& canvas) override;
  int setupLocalVideo(const VideoCanvas& canvas) override;
  int getCallId(AutoPtr<IString>& callId) override;
  int rate(const char* callId, int32_t rating, const char* description) override;
  int complain(const char* callId, const char* description) override;
  int registerPacketObserver(IPacketObserver* observer) override;
  int setEncryptionMode(const char* mode) override;
  int setEncryptionSecret(const char* secret) override;
  int createDataStream(int* streamId, bool reliable, bool ordered) override;
  int sendStreamMessage(int streamId, const char* data, size_t length) override;

  int initializeEx(const RtcEngineContextEx& context) override;
  int setVideoCanvas(const VideoCanvas& canvas) override;
  int setParameters(const char* json) override;
  int getParameters(const char* keys, JsonValue& result) override;
  int setProfile(const char* profile, bool merge) override;
  int getProfile(JsonValue& result) override;
  int updateNetworkInfo(const NetworkInfo& info) override;
  int sendReportMessage(const char* data, size_t length, int32_t type) override;
  int getVideoProfileInfo(int32_t profile, VideoProfileInfo* info) override;
  RtcContext* getRtcContext() override { return m_context.get(); }
  int enableTraceCallback(bool enable) override;
  int makeQualityReportUrl(const char* channel, uint32_t listenerUid, uint32_t speakerUid, int32_t format,
                           AutoPtr<IString>& url) override;
  const char* getSourceVersion() override;
  int reportWebAgentVideoStats(const WebAgentVideoStats& stats) override;
  void log(uint32_t level, const char* format, ...) override;
  int setVideoProfileEx(int32_t width, int32_t height, int32_t frameRate, int32_t bitrate) override;

 private:
  // The log belongs to the process: it's open while any engine lives.
  class LogUse {
   public:
    explicit LogUse(const std::string& cacheDirectory);
    ~LogUse();
    LogUse(const LogUse&) = delete;
    LogUse& operator=(const LogUse&) = delete;
  };

  class Registrar final : public MediaEngineRegistrar {
    void release() override {}
    int registerAudioFrameObserver(media::IAudioFrameObserver* observer) override;
    int registerVideoFrameObserver(media::IVideoFrameObserver* observer) override;
    int registerVideoRenderFactory(media::ExternalRenderFactory* factory) override;
  };

  ~RtcEngine() override;

  // Returns false when the process has no thread or descriptor left. The engine is as before, then.
  bool start(const RtcEngineContextEx& settings);
  void stop(bool waitForEvents);

  int post(const Packet& command);
  // Posts the command and waits for its answer.
  int call(const Packet& command, JsonValue& result, int timeoutMs);
  int setSwitch(const char* key, bool on, const char* logLine);
  template <class Manager>
  int makeDeviceManager(const CallServices::DeviceManagerFactory<Manager>& make, void** manager);
  int runEchoTest(bool start);
  int chooseVideoProfile(int32_t profile, bool swapWidthAndHeight);
  AutoPtr<ParameterAccessor> parameters() { return AutoPtr<ParameterAccessor>(new ParameterAccessor(*this)); }

  const CallServices m_services;
  std::optional<LogUse> m_log;
  std::atomic<bool> m_initialized = false;
  std::unique_ptr<RtcContext> m_context;
  std::unique_ptr<RtcEngineController> m_controller;
  std::thread m_thread;
  std::string m_qualityReportHost;
  Registrar m_registrar;
  std::mutex m_canvasLock;  // views are bound in the order in which they were announced
  std::mutex m_traceLock;
  std::unique_ptr<TraceCallbackAdapter> m_traceCallback;
};

}  // namespace vocta::rtc
