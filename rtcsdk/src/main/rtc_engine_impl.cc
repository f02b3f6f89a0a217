#include "main/rtc_engine_impl.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <filesystem>
#include <string_view>
#include <system_error>
#include <utility>

#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "common/system_info.h"
#include "common/version.h"
#include "context/event_notifier.h"
#include "context/file_path.h"
#include "context/string_holder.h"
#include "network/http_client.h"
#include "network/network_engine.h"
#include "plugin_manager/symbol_loader.h"

namespace vocta::rtc {
namespace {

constexpr const char* kBuildDate = "Dec  2 2016";
constexpr const char* kBuildTime = "19:08:14";

constexpr const char* kLogFileName = "voctasdk.log";
constexpr int kMaxLogFileSize = 0x40000;

constexpr size_t kMaxChannelNameLength = 64;
constexpr size_t kMaxStreamMessageLength = 1024;
constexpr size_t kMaxReportMessageLength = 1200;
constexpr int kGetParametersTimeoutMs = 10'000;
constexpr int kGetProfileTimeoutMs = 3'000;
constexpr int32_t kComplaint = -1;  // as a rating
constexpr int32_t kHtmlReport = 1;  // a format of the quality-report page

constexpr int32_t kRefusedVideoProfiles[] = {2, 10, 12, 22, 32, 42};

bool isEmpty(const char* text) { return !text || !*text; }
const char* orEmpty(const char* text) { return text ? text : ""; }

bool isAsciiAlphanumeric(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

bool isChannelName(std::string_view name) {
  constexpr std::string_view kOthers = " !#$%&()+,-:;<=.>?@[]^_`{|}~";
  return !name.empty() && name.size() <= kMaxChannelNameLength && std::ranges::all_of(name, [&](char c) {
    return isAsciiAlphanumeric(c) || kOthers.find(c) != kOthers.npos;
  });
}

std::mutex g_logUsersLock;
int g_logUsers = 0;

}  // namespace

RtcEngine::LogUse::LogUse(const std::string& cacheDirectory) {
  std::lock_guard lock(g_logUsersLock);
  if (g_logUsers++ > 0) return;
  std::error_code ignored;  // without the directory there is no file, and the engine works all the same
  const std::string directory = joinPath(cacheDirectory, "../Logs");
  std::filesystem::create_directories(cacheDirectory, ignored);
  std::filesystem::create_directories(directory, ignored);
  openLogFile(joinPath(directory, kLogFileName).c_str(), kMaxLogFileSize);
}

RtcEngine::LogUse::~LogUse() {
  std::lock_guard lock(g_logUsersLock);
  if (--g_logUsers == 0) closeLog();
}

int RtcEngine::Registrar::registerAudioFrameObserver(media::IAudioFrameObserver* observer) {
  return rtc::registerAudioFrameObserver(observer);
}

int RtcEngine::Registrar::registerVideoFrameObserver(media::IVideoFrameObserver* observer) {
  return rtc::registerVideoFrameObserver(observer);
}

int RtcEngine::Registrar::registerVideoRenderFactory(media::ExternalRenderFactory* factory) {
  return rtc::registerVideoRenderFactory(factory);
}

RtcEngine::~RtcEngine() { removeTraceCallback(std::move(m_traceCallback)); }

void RtcEngine::release(bool sync) {
  stop(sync);
  delete this;
}

int RtcEngine::initialize(const RtcEngineContext& context) {
  RtcEngineContextEx extended;
  extended.eventHandler = context.eventHandler;
  extended.appId = context.appId;
  return initializeEx(extended);
}

int RtcEngine::initializeEx(const RtcEngineContextEx& settings) {
  if (isEmpty(settings.appId)) return -kErrorInvalidAppId;
  if (!settings.eventHandler) return -kErrorInvalidArgument;
  if (m_initialized) return 0;

  StartEngineCommand command;
  command.storageDirectory =
      settings.storageDirectory.empty() ? getDocumentsDirectory() : settings.storageDirectory;
  command.cacheDirectory = settings.cacheDirectory.empty() ? getCachesDirectory() : settings.cacheDirectory;
  command.pluginDirectory =
      settings.pluginDirectory.empty() ? defaultPluginDirectory() : settings.pluginDirectory;
  Packer packer;
  if (command.pack(packer).empty()) return -kErrorInvalidArgument;  // a directory is too long

  m_log.emplace(command.cacheDirectory);
  rtc::log(kLogInfo, "Vocta Rtc Engine SDK ver %s build %d, built on %s %s", kSdkVersion, kSdkBuild,
           kBuildDate, kBuildTime);
  if (!start(settings)) {
    m_log.reset();
    return -kErrorInitNetEngine;
  }
  m_qualityReportHost = settings.qualityReportHost;
  m_initialized = true;
  post(command);  // last, since an event handler may release the engine at once
  return 0;
}

bool RtcEngine::start(const RtcEngineContextEx& settings) try {
  auto context = std::make_unique<RtcContext>(this, settings, m_services);
  if (!context->hasEventLoop()) return false;
  JsonValue profile(findChatEngineProfile(context->deviceDescription().c_str()));
  if (profile.isValid()) context->setChatEngineProfile(std::move(profile));

  auto controller = std::make_unique<RtcEngineController>(*context);
  if (!controller->commands().canWake()) return false;

  m_thread = std::thread([&loop = context->networkEngine()] {
    setThreadName("RtcEngineThread");
    rtc::log(kLogInfo, "Vocta Rtc Engine started");
    loop.run();
    rtc::log(kLogInfo, "Vocta Rtc Engine stopped");
  });
  m_context = std::move(context);
  m_controller = std::move(controller);
  return true;
} catch (const std::system_error& error) {
  rtc::log(kLogFatal, "cannot start a thread: %s", error.what());
  return false;
}

void RtcEngine::stop(bool waitForEvents) {
  if (!m_initialized.exchange(false)) return;
  m_controller->commands().post(StopEngineCommand());
  m_thread.join();
  // An event handler may still be calling the engine: it gets an answer, and then has time to return.
  m_controller->commands().close();
  m_context->eventNotifier().stopNotificationThread(waitForEvents);
  m_controller.reset();
  m_context.reset();
}

int RtcEngine::post(const Packet& command) {
  return m_initialized ? m_controller->commands().post(command) : -kErrorNotInitialized;
}

int RtcEngine::call(const Packet& command, JsonValue& result, int timeoutMs) {
  return m_initialized ? m_controller->commands().call(command, result, timeoutMs) : -kErrorNotInitialized;
}

int RtcEngine::queryInterface(InterfaceId id, void** object) {
  if (!m_initialized) return -kErrorNotInitialized;
  if (!object) return -kErrorInvalidArgument;
  switch (id) {
    case kAudioDeviceManager:
      return makeDeviceManager(m_services.audioDeviceManager, object);
    case kVideoDeviceManager:
      return makeDeviceManager(m_services.videoDeviceManager, object);
    case kParameterAccessor:
      *object = parameters().release();
      return 0;
    case kMediaEngineRegistrar:
      *object = static_cast<MediaEngineRegistrar*>(&m_registrar);
      return 0;
    case kRtcEngineInterface:
      *object = static_cast<IRtcEngineEx*>(this);
      return 0;
  }
  return -kErrorInvalidArgument;
}

template <class Manager>
int RtcEngine::makeDeviceManager(const CallServices::DeviceManagerFactory<Manager>& make, void** manager) {
  if (!make) return -kErrorNotSupported;
  auto lease = std::make_unique<MediaEngineLease>(*this);
  if (const int error = lease->error()) return error;
  *manager = make(*this, std::move(lease)).release();
  return 0;
}

const char* RtcEngine::getVersion(int* build) { return getSdkVersion(build); }

const char* RtcEngine::getErrorDescription(int code) { return rtc::getErrorDescription(code); }

const char* RtcEngine::getSourceVersion() { return kSdkSourceVersion; }

int RtcEngine::joinChannel(const char* channelKey, const char* channelName, const char* info, uint32_t uid) {
  if (!m_initialized) return -kErrorNotInitialized;
  JoinChannelCommand command;
  command.timeMs = steadyMs();
  command.channelKey = orEmpty(channelKey);
  command.channelName = orEmpty(channelName);
  command.info = orEmpty(info);
  command.uid = uid;
  if (!isChannelName(command.channelName)) {
    rtc::log(kLogError, "API call to join: Invalid channel name");
    return -kErrorInvalidChannelName;
  }
  rtc::log(kLogInfo, "API call to join channel '%s' uid %u, SDK ver %s build %d", channelName, uid,
           kSdkVersion, kSdkBuild);
  return post(command);
}

int RtcEngine::leaveChannel() {
  if (!m_initialized) return -kErrorNotInitialized;
  rtc::log(kLogInfo, "API call to leave channel");
  m_context->dataStreams().onLeaveCalled();
  return post(LeaveChannelCommand());
}

int RtcEngine::renewChannelKey(const char* channelKey) {
  if (!channelKey) return -kErrorInvalidArgument;
  if (!m_initialized) return -kErrorNotInitialized;
  rtc::log(kLogInfo, "API call to renew channel key");
  return parameters()->setString("rtc.renew_channel_key", channelKey);
}

int RtcEngine::setChannelProfile(int32_t profile) {
  if (profile != kChannelCommunication && profile != kChannelLiveBroadcasting) return -kErrorInvalidArgument;
  if (!m_initialized) return -kErrorNotInitialized;
  rtc::log(kLogInfo, "API call to setChannelProfile %d", profile);
  return parameters()->setInt("rtc.channel_profile", profile);
}

int RtcEngine::setClientRole(int32_t role, const char* permissionKey) {
  if (role != kRoleBroadcaster && role != kRoleAudience) return -kErrorInvalidArgument;
  rtc::log(kLogInfo, "API call to setClientRole %d", role);
  JsonValue choice;
  choice.makeArray();
  choice.appendInt(role);
  choice.appendString(orEmpty(permissionKey));
  return parameters()->setArray("rtc.client_role", choice);
}

int RtcEngine::startEchoTest() { return runEchoTest(true); }
int RtcEngine::stopEchoTest() { return runEchoTest(false); }

int RtcEngine::runEchoTest(bool start) {
  if (!m_initialized) return -kErrorNotInitialized;
  rtc::log(kLogInfo, "API call to %s echo test", start ? "start" : "stop");
  EchoTestCommand command;
  command.start = start;
  return post(command);
}

int RtcEngine::enableLastmileTest() {
  return setSwitch("rtc.lastmile_test", true, "API call to enable network test");
}
int RtcEngine::disableLastmileTest() {
  return setSwitch("rtc.lastmile_test", false, "API call to disable network test");
}
int RtcEngine::enableVideo() { return setSwitch("rtc.video.enabled", true, "API call to enable video"); }
int RtcEngine::disableVideo() { return setSwitch("rtc.video.enabled", false, "API call to disable video"); }
int RtcEngine::startPreview() { return setSwitch("rtc.video.preview", true, "API call to start preview"); }
int RtcEngine::stopPreview() { return setSwitch("rtc.video.preview", false, "API call to stop preview"); }

int RtcEngine::setSwitch(const char* key, bool on, const char* logLine) {
  if (!m_initialized) return -kErrorNotInitialized;
  rtc::log(kLogInfo, "%s", logLine);
  return parameters()->setBool(key, on);
}

int RtcEngine::setVideoProfile(int32_t profile, bool swapWidthAndHeight) {
  if (profile < 0) return -kErrorInvalidArgument;
  rtc::log(kLogInfo, "API call to setVideoProfile %d swap %s", profile,
           swapWidthAndHeight ? "true" : "false");
  if (std::ranges::count(kRefusedVideoProfiles, profile)) return -kErrorNotSupported;
  return chooseVideoProfile(profile, swapWidthAndHeight);
}

int RtcEngine::setVideoProfileEx(int32_t width, int32_t height, int32_t frameRate, int32_t bitrate) {
  if (!m_initialized) return -kErrorNotInitialized;
  rtc::log(kLogInfo, "API call to setVideoProfileEx %dx%d %d fps %d kbps", width, height, frameRate, bitrate);
  setCustomVideoProfile(width, height, frameRate, bitrate);
  return chooseVideoProfile(kCustomVideoProfile, false);
}

int RtcEngine::chooseVideoProfile(int32_t profile, bool swapWidthAndHeight) {
  JsonValue choice;
  choice.makeArray();
  choice.appendInt(profile);
  choice.appendBool(swapWidthAndHeight);
  return parameters()->setArray("rtc.video.profile", choice);
}

int RtcEngine::getVideoProfileInfo(int32_t profile, VideoProfileInfo* info) {
  if (!m_initialized) return -kErrorNotInitialized;
  if (!info) return -kErrorInvalidArgument;
  const std::optional<VideoProfile> found = m_context->getVideoProfile(profile, false);
  if (!found) return -kErrorInvalidArgument;
  *info = {.width = found->width,
           .height = found->height,
           .bitrate = found->bitrateKbps,
           .frameRate = found->frameRate};
  return 0;
}

int RtcEngine::setupRemoteVideo(const VideoCanvas& canvas) {
  if (canvas.uid == 0) return -kErrorInvalidArgument;
  rtc::log(kLogInfo, "API call to setupRemoteVideo uid %u", canvas.uid);
  return setVideoCanvas(canvas);
}

int RtcEngine::setupLocalVideo(const VideoCanvas& canvas) {
  rtc::log(kLogInfo, "API call to setupLocalVideo %p", canvas.view);
  VideoCanvas local = canvas;
  local.uid = 0;
  return setVideoCanvas(local);
}

int RtcEngine::setVideoCanvas(const VideoCanvas& canvas) {
  if (!m_initialized) return -kErrorNotInitialized;
  SetVideoCanvasCommand command;
  command.uid = canvas.uid;
  command.view = reinterpret_cast<uint64_t>(canvas.view);
  command.renderMode = canvas.renderMode;
  std::lock_guard lock(m_canvasLock);
  userManagerPendingView(canvas.context, canvas.view, canvas.uid);
  return post(command);
}

int RtcEngine::getCallId(AutoPtr<IString>& callId) {
  if (const int error = parameters()->getString("rtc.call_id", callId)) return error;
  return callId->empty() ? -kErrorFailed : 0;
}

int RtcEngine::rate(const char* callId, int32_t rating, const char* description) {
  if (isEmpty(callId)) {
    rtc::log(kLogError, "API call failed rate() due to callId is invalid");
    return -kErrorInvalidArgument;
  }
  if (!m_initialized) return -kErrorNotInitialized;
  rtc::log(kLogInfo, "API call to rate: callId='%s' rating=%d", callId, rating);
  RateCommand command;
  command.callId = callId;
  command.rating = rating;
  command.description = orEmpty(description);
  return post(command);
}

int RtcEngine::complain(const char* callId, const char* description) {
  return rate(callId, kComplaint, description);
}

int RtcEngine::registerPacketObserver(IPacketObserver* observer) {
  if (!m_initialized) return -kErrorNotInitialized;
  m_context->setPacketObserver(observer);
  return 0;
}

int RtcEngine::setEncryptionMode(const char* mode) {
  if (!m_initialized) return -kErrorNotInitialized;
  rtc::log(kLogInfo, "API call to setEncryptionMode: '%s'", orEmpty(mode));
  return parameters()->setString("rtc.encryption.mode", orEmpty(mode));
}

int RtcEngine::setEncryptionSecret(const char* secret) {
  if (!m_initialized) return -kErrorNotInitialized;
  rtc::log(kLogInfo, "API call to setEncryptionSecret");
  return parameters()->setString("rtc.encryption.master_key", orEmpty(secret));
}

int RtcEngine::createDataStream(int* streamId, bool reliable, bool ordered) {
  if (!streamId) return -kErrorInvalidArgument;
  if (!m_initialized) return -kErrorNotInitialized;
  const uint16_t id = m_context->dataStreams().create(reliable, ordered);
  if (!id) {
    rtc::log(kLogError, "failed to allocate stream id");
    return -kErrorNoStreamLeft;
  }
  rtc::log(kLogInfo, "API call to create data stream, id = %d", id);
  *streamId = id;
  return 0;
}

int RtcEngine::sendStreamMessage(int streamId, const char* data, size_t length) {
  if (!data || length == 0) return -kErrorInvalidArgument;
  if (length > kMaxStreamMessageLength) return -kErrorStreamMessageTooLong;
  if (!m_initialized) return -kErrorNotInitialized;
  if (!std::in_range<uint16_t>(streamId)) return -kErrorInvalidArgument;
  SendStreamMessageCommand command;
  command.streamId = static_cast<uint16_t>(streamId);
  command.data.assign(data, length);
  if (const int error = m_context->dataStreams().admit(command.streamId, length, command.sequence))
    return error;
  return post(command);
}

int RtcEngine::setParameters(const char* json) {
  if (!m_initialized) return -kErrorNotInitialized;
  if (isEmpty(json)) return -kErrorInvalidArgument;
  SetParametersCommand command;
  command.parameters = json;
  return post(command);
}

int RtcEngine::getParameters(const char* keys, JsonValue& result) {
  GetParameterCommand command;
  command.keys = orEmpty(keys);
  return call(command, result, kGetParametersTimeoutMs);
}

int RtcEngine::setProfile(const char* profile, bool merge) {
  if (!m_initialized) return -kErrorNotInitialized;
  if (!profile) return -kErrorInvalidArgument;
  SetProfileCommand command;
  command.profile = profile;
  command.merge = merge;
  return post(command);
}

int RtcEngine::getProfile(JsonValue& result) {
  return call(GetProfileCommand(), result, kGetProfileTimeoutMs);
}

int RtcEngine::updateNetworkInfo(const NetworkInfo& info) {
  UpdateNetworkInfoCommand command;
  command.network = info;
  return post(command);
}

int RtcEngine::sendReportMessage(const char* data, size_t length, int32_t type) {
  if (!data || length == 0 || length > kMaxReportMessageLength) return -kErrorInvalidArgument;
  SendReportMessageCommand command;
  command.data.assign(data, length);
  command.type = type;
  return post(command);
}

int RtcEngine::reportWebAgentVideoStats(const WebAgentVideoStats& stats) {
  ReportWebAgentVideoStatsCommand command;
  command.stats = stats;
  return post(command);
}

int RtcEngine::enableTraceCallback(bool enable) {
  if (!m_initialized) return -kErrorNotInitialized;
  std::lock_guard lock(m_traceLock);
  if (!enable) {
    removeTraceCallback(std::move(m_traceCallback));
    return 0;
  }
  const EventNotifier& notifier = m_context->eventNotifier();
  if (!notifier.isExtendedHandler()) return -kErrorInvalidArgument;
  removeTraceCallback(std::exchange(m_traceCallback, installTraceCallback(notifier.applicationHandler())));
  return 0;
}

int RtcEngine::makeQualityReportUrl(const char* channel, uint32_t listenerUid, uint32_t speakerUid,
                                    int32_t format, AutoPtr<IString>& url) {
  if (!m_initialized) return -kErrorNotInitialized;
  if (isEmpty(channel) || listenerUid == 0) {
    rtc::log(kLogError, "Invalid parameters to make report url");
    return -kErrorInvalidArgument;
  }
  std::string text = "http://" + m_qualityReportHost + "/pelko/public/report?";
  if (speakerUid) text += "speaker=" + std::to_string(speakerUid) + "&";
  text += "listener=" + std::to_string(listenerUid) + "&venderID=" + urlEncode(m_context->appId()) +
          "&channelName=" + urlEncode(channel);
  if (format == kHtmlReport) text += "&needHtml=1";
  url = StringHolder::make(std::move(text));
  return 0;
}

void RtcEngine::log(uint32_t level, const char* format, ...) {
  char text[255];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  rtc::log(level, "%s", text);
}

}  // namespace vocta::rtc
