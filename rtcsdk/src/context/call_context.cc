#include "context/call_context.h"

#include <algorithm>
#include <cctype>

#include "common/chat_engine_exports.h"
#include "common/clock.h"
#include "common/log.h"
#include "common/system_info.h"
#include "context/event_notifier.h"
#include "context/file_path.h"
#include "context/join_channel_command.h"
#include "mediacore/i_video_engine.h"
#include "network/network_monitor.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {
namespace {

constexpr const char* kConfigFileName = "voctasdk.json";
constexpr int kMaxLogSize = 0x40000;
constexpr int kMaxStreamType = 3;

// Hides all but the first two and the last two characters.
std::string maskAppId(std::string id) {
  constexpr size_t kShown = 2;
  if (id.size() > 2 * kShown) std::fill(id.begin() + kShown, id.end() - kShown, '*');
  return id;
}

template <class Service, class Context>
std::unique_ptr<Service> create(const std::function<std::unique_ptr<Service>(Context&)>& factory,
                                Context& context) {
  return factory ? factory(context) : nullptr;
}

bool isText(const JsonValue& value) { return *value.asString("") != '\0'; }

}  // namespace

void MediaEngineRef::addRef() {
  ++m_count;
  log(kLogInfo, "addRef of media engine, ref=%d", m_count);
  if (!m_bridge) m_bridge = create(m_context.engineContext().services().mediaEngine, m_context);
}

void MediaEngineRef::delRef() {
  --m_count;
  log(kLogInfo, "delRef of media engine, ref=%d", m_count);
  if (m_count > 0) return;
  m_bridge.reset();
  m_count = 0;
}

CallContext::CallContext(RtcContext& context, const std::string& configDirectory)
    : m_context(context), m_parameters(context.parameterRegistry()) {
  installListeners();
  applyChannelProfile(m_parameters.session.channelProfile());
  m_context.parameterRegistry().setDefaultHandler(this);
  m_policyService = create(m_context.services().policyService, *this);
  m_recordingService = create(m_context.services().recordingService, *this);
  applyConfiguration(configDirectory);
  enableLastmileTest(m_parameters.network.lastmileTest());
}

CallContext::~CallContext() {
  if (m_state == CallState::kEchoTest) stopEchoTest();
  if (m_state == CallState::kCall) leaveChannel();
  m_context.parameterRegistry().setDefaultHandler(nullptr);
}

void CallContext::installListeners() {
  VideoParameters& video = m_parameters.video;
  SessionParameters& session = m_parameters.session;
  m_parameters.network.lastmileTest.setListener([this](bool enabled) { onLastmileTest(enabled); });
  video.profile.setChecker([this](const VideoProfileChoice& choice) { return checkVideoProfile(choice); });
  video.preview.setListener([this](bool start) { onPreview(start); });
  video.enabled.setListener([this](bool enabled) { onVideoEnabled(enabled); });
  session.encryptionMasterKey.setChecker([this](std::string& secret) { return acceptSecret(secret); });
  session.encryptionMode.setChecker([this](std::string& mode) { return checkEncryptionMode(mode); });
  session.channelProfile.setChecker([this](int32_t profile) { return checkChannelProfile(profile); });
}

// Settings of a file on the device hold against downloaded ones.
void CallContext::applyConfiguration(const std::string& configDirectory) {
  JsonValue configuration;
  if (!configuration.loadFile(joinPath(configDirectory, kConfigFileName).c_str())) return;
  m_context.parameterRegistry().setParameters(configuration, true, true);
  if (m_policyService) m_policyService->setLocalConfigurationApplied();
}

int CallContext::refuse(int error, const char* logLine) {
  if (logLine) log(kLogError, "%s", logLine);
  m_context.eventNotifier().onError(error, nullptr);
  return -error;
}

int CallContext::joinChannel(const JoinChannelCommand& request) {
  if (request.channelKey.empty()) return refuse(kErrorInvalidAppId);
  if (request.channelName.empty()) return refuse(kErrorInvalidChannelName);
  if (m_state != CallState::kIdle)
    return refuse(kErrorJoinRejected, "failed to join channel due to NOT in IDLE");

  enterCall(CallState::kCall, &request);
  return m_callManager ? m_callManager->join(request) : -kErrorNotInitialized;
}

int CallContext::leaveChannel() {
  if (m_state != CallState::kCall)
    return refuse(kErrorLeaveRejected, "failed to leave channel due to NOT in CALL");

  if (!isJoined()) log(kLogWarning, "leaving channel that was not joined yet");
  const int result = m_callManager ? m_callManager->leave() : 0;
  exitCall();
  return result;
}

int CallContext::startEchoTest() {
  if (m_state != CallState::kIdle)
    return refuse(kErrorRefused, "failed to start echo test due to NOT in IDLE");

  log(kLogInfo, "***ECHO TEST BEGIN");
  enterCall(CallState::kEchoTest, nullptr);
  return m_callManager ? m_callManager->startEchoTest() : -kErrorNotInitialized;
}

int CallContext::stopEchoTest() {
  if (m_state != CallState::kEchoTest)
    return refuse(kErrorRefused, "failed to stop echo test due to NOT in ECHO TEST");

  const int result = m_callManager ? m_callManager->stopEchoTest() : 0;
  exitCall();
  return result;
}

// An echo test comes without a request.
void CallContext::enterCall(CallState state, const JoinChannelCommand* request) {
  resetSession();
  enableLastmileTest(false);
  // A media engine that has stayed may still be in another mode, in which the audience has a camera.
  if (mediaEngine()) mediaEngine()->updateEngineMode(false);
  if (state == CallState::kCall) {
    if (isLiveAudience()) muteLocalMedia(true);
    m_context.eventNotifier().connectCallSignals(*this);
  }
  m_state = state;
  m_reported = request != nullptr;
  m_session.joinTimeMs = request ? request->timeMs : steadyMs();
  if (request) {
    m_session.channelName = request->channelName;
    m_session.info = request->info;
    m_session.uid = request->uid;
    m_session.sessionId = generateSessionId();
    log(kLogInfo, "***CALL BEGIN: appid:'%s' cname:'%s' info:'%s' sid:'%s'",
        maskAppId(m_context.appId()).c_str(), m_session.channelName.c_str(), m_session.info.c_str(),
        m_session.sessionId.c_str());
  }
  m_callHold.take();
  m_peerManager = create(m_context.services().peerManager, *this);
  m_callManager = create(m_context.services().callManager, *this);
}

void CallContext::exitCall() {
  m_callManager.reset();
  m_peerManager.reset();
  m_callHold.giveBack();
  resetSession();
  if (std::exchange(m_state, CallState::kIdle) == CallState::kEchoTest) {
    m_context.eventNotifier().clearJoinState();
    log(kLogInfo, "***ECHO TEST END");
  } else {
    m_context.eventNotifier().disconnectCallSignals(*this);
    log(kLogInfo, "***CALL END");
    forgetCallSettings();
  }
  enableLastmileTest(m_parameters.network.lastmileTest());
}

// This isn't done after an echo test: all of it may be set before the call for which it is meant.
void CallContext::forgetCallSettings() {
  m_context.dataStreams().reset();
  m_parameters.audio.mutePeers.set(false);
  m_parameters.video.mutePeers.set(false);
  m_parameters.audio.muteMe.forget();
  m_parameters.video.muteMe.forget();
  muteLocalMedia(false);
  m_context.parameterRegistry().forget("che.video.local.send");  // a mute that still waits for video
  m_parameters.session.encryptionMasterKey.set(std::exchange(m_nextSecret, {}));
  endShare();
  userManagerForgetCall(m_playStreamHold.isTaken() ? kPlayedStreamUid : 0);
  // With a preview or a device manager the media engine stays, and would go on with these in the next call.
  m_context.parameterRegistry().setParameters(
      R"({"che.audio.stop_recording": true, "che.audio.stop_nearend_recording": true,
          "che.audio.stop_farend_recording": true, "che.audio.start_file_as_record": {"file": ""}})",
      false, true);
}

// Also ends a share that still waits for video. A preview goes back to the camera.
void CallContext::endShare() {
  m_context.parameterRegistry().setParameters(R"({"che.video.stop_screen_capture": true})", true, true);
}

void CallContext::resetSession() {
  m_session = {};
  m_joined = false;
  m_joinedMs = 0;
  m_previousSession.lastSid.clear();
  m_previousSession.failedSid.clear();
}

void CallContext::setJoined(bool joined) {
  if (joined && !m_joined) m_joinedMs = steadyMs();
  m_joined = joined;
}

bool CallContext::isLiveAudience() const {
  return m_parameters.session.channelProfile() == kChannelLiveBroadcasting && m_clientRole == kRoleAudience;
}

int CallContext::checkChannelProfile(int32_t profile) {
  if (m_state == CallState::kCall) return -kErrorRefused;
  if (profile != kChannelCommunication && profile != kChannelLiveBroadcasting) return -kErrorInvalidArgument;
  // The media engine's mode follows the stored value.
  m_parameters.session.channelProfile.set(profile);
  applyChannelProfile(profile);
  return 0;
}

void CallContext::applyChannelProfile(int32_t profile) {
  VideoParameters& video = m_parameters.video;
  SessionParameters& session = m_parameters.session;
  if (profile == kChannelLiveBroadcasting) {
    video.localMirrored.setListener([this](bool) {
      if (mediaEngine()) mediaEngine()->updateEngineMode(true);
    });
    session.clientRole.setChecker(
        [this](const ClientRoleChoice& choice) { return onClientRoleRequested(choice); });
    session.dualStreamMode.setListener([this](bool enabled) {
      JsonValue parameters;
      parameters.makeObject();
      parameters.setMemberBool("che.video.enableLowBitRateStream", enabled);
      m_context.parameterRegistry().setParameters(parameters, true, true);
    });
    applyRoleSettings(profile, m_clientRole);
    onClientRoleRequested(session.clientRole());  // that was chosen before
  } else if (profile == kChannelCommunication) {
    video.localMirrored.setListener(nullptr);
    session.clientRole.setChecker(nullptr);
    session.dualStreamMode.setListener(nullptr);
    applyRoleSettings(profile, m_clientRole);
    if (mediaEngine()) mediaEngine()->updateEngineMode(false);
  }
}

// Audience hears and sees everything a second late and says nothing; who takes part can't wait.
bool CallContext::applyRoleSettings(int32_t profile, int32_t role) {
  struct RoleSettings {
    int32_t profile, role;
    int32_t audioDelayMs, videoDelayMs;
    bool muted;
  };
  constexpr int32_t kAnyRole = -1;
  static constexpr RoleSettings kSettings[] = {
      {kChannelLiveBroadcasting, kRoleAudience, 1000, 1000, true},
      {kChannelLiveBroadcasting, kRoleBroadcaster, 350, 350, false},
      {kChannelCommunication, kAnyRole, 100, 500, false},
  };
  const auto settings = std::ranges::find_if(kSettings, [&](const RoleSettings& row) {
    return row.profile == profile && (row.role == role || row.role == kAnyRole);
  });
  if (settings == std::end(kSettings)) return false;

  m_parameters.audio.minPlayoutDelay.set(settings->audioDelayMs);
  m_parameters.video.minPlayoutDelay.set(settings->videoDelayMs);
  muteLocalMedia(settings->muted);
  if (mediaEngine()) {
    AudioCodecSettings audio;
    audio.minPlayoutDelayMs = settings->audioDelayMs;
    mediaEngine()->setAudioCodec(audio);
  }
  return true;
}

void CallContext::muteLocalMedia(bool mute) {
  m_parameters.audio.muteMe.muteByRole(mute);
  m_parameters.video.muteMe.muteByRole(mute);
  if (!mediaEngine()) return;
  mediaEngine()->muteLocalAudio(mute);
  mediaEngine()->muteLocalVideo(mute);
}

// With a permission key the servers decide, and their answer changes the role.
int CallContext::onClientRoleRequested(const ClientRoleChoice& choice) {
  const EventNotifier::SilentScope scope(m_context.eventNotifier(), true);
  if (choice.permissionKey.empty()) {
    setClientRole(choice.role);
    return 0;
  }
  if (choice.role != kRoleBroadcaster && choice.role != kRoleAudience) return -kErrorFailed;
  m_parameters.session.clientRole.set(choice);
  if (m_callManager) m_callManager->requestClientRoleChange();
  return 0;
}

void CallContext::setClientRole(int32_t role) {
  if (role == m_clientRole) return;
  if (!applyRoleSettings(m_parameters.session.channelProfile(), role)) {
    log(kLogWarning, "error setting client role to %d", role);
    return;
  }
  const int32_t oldRole = std::exchange(m_clientRole, role);
  m_session.roleUpgraded =
      m_state == CallState::kCall && role == kRoleBroadcaster && oldRole == kRoleAudience;
  log(kLogInfo, "set client role to %s", role == kRoleBroadcaster ? "broadcaster" : "audience");
  m_signals.clientRoleChanged(oldRole, role);
  if (mediaEngine()) mediaEngine()->updateEngineMode(false);
  if (isLiveAudience()) endShare();
}

int CallContext::checkVideoProfile(const VideoProfileChoice& choice) {
  VideoSettings settings;
  if (!resolveVideoProfile(choice, settings)) return -kErrorInvalidArgument;
  if (mediaEngine()) mediaEngine()->setVideoSettings(settings);
  m_signals.videoProfileApplied(settings);
  log(kLogInfo, "video profile is set to %d swap %s", choice.profile,
      choice.swapWidthAndHeight ? "true" : "false");
  return 0;
}

bool CallContext::getVideoProfile(VideoSettings& settings) const {
  return resolveVideoProfile(m_parameters.video.profile(), settings);
}

bool CallContext::resolveVideoProfile(const VideoProfileChoice& choice, VideoSettings& settings) const {
  const auto profile = m_context.getVideoProfile(choice.profile, choice.swapWidthAndHeight);
  if (!profile) return false;
  settings.width = profile->width;
  settings.height = profile->height;
  settings.frameRate = profile->frameRate;
  settings.bitrateKbps = profile->bitrateKbps;
  return true;
}

// A call keeps its secret. What is set meanwhile is for the next one.
int CallContext::acceptSecret(std::string& secret) {
  if (m_state == CallState::kCall)
    m_nextSecret = std::exchange(secret, m_parameters.session.encryptionMasterKey());
  return 0;
}

int CallContext::checkEncryptionMode(std::string& mode) const {
  if (m_state == CallState::kCall) return -kErrorRefused;
  std::ranges::transform(mode, mode.begin(), [](unsigned char letter) { return std::tolower(letter); });
  const bool known = mode.empty() || mode == "aes-128-xts" || mode == "aes-256-xts";
  return known ? 0 : -kErrorInvalidArgument;
}

void CallContext::onVideoEnabled(bool enabled) {
  log(kLogInfo, "API call to %s video", enabled ? "enable" : "disable");
  m_signals.videoEnabled(enabled);
  if (!enabled) endShare();
  m_context.eventNotifier().onApiCallExecuted(enabled ? "rtc.api.enable_video" : "rtc.api.disable_video", 0);
}

// A preview can end in a call, which keeps the camera; it can't begin there.
void CallContext::onPreview(bool start) {
  EventNotifier& notifier = m_context.eventNotifier();
  const bool isIdle = m_state == CallState::kIdle;
  if (start && !isIdle) {
    log(kLogError, "API call failed to start video preview due to not in idle mode");
    m_parameters.video.preview.set(m_previewHold.isTaken());  // else the camera may outlast the call
    notifier.onApiCallExecuted("rtc.api.start_preview", -kErrorRefused);
    return;
  }
  log(kLogInfo, "API call to %s video preview", start ? "start" : "stop");
  if (start) {
    m_previewHold.take();
  } else {
    m_previewHold.giveBack();
  }
  if (isIdle && mediaEngine()) m_signals.videoEnabled(start);
  notifier.onApiCallExecuted(start ? "rtc.api.start_preview" : "rtc.api.stop_preview", 0);
}

void CallContext::onLastmileTest(bool enabled) {
  enableLastmileTest(enabled);
  m_context.eventNotifier().onApiCallExecuted(
      enabled ? "rtc.api.enable_lastmile_test" : "rtc.api.disable_lastmile_test", 0);
}

void CallContext::enableLastmileTest(bool enabled) {
  if (enabled == (m_lastmileTester != nullptr)) return;
  if (enabled) {
    m_lastmileTester = create(m_context.services().lastmileTester, *this);
  } else {
    m_previousSession.lastmileQuality = m_lastmileTester->lastQuality();
    m_lastmileTester.reset();
  }
}

void CallContext::switchRemoteVideoStream(uint32_t uid, int streamType) {
  if (!m_session.smallStreamUsers.contains(uid)) requestVideoStream(uid, streamType);
}

void CallContext::requestVideoStream(uint32_t uid, int streamType) {
  log(kLogInfo, "[cc] request to switch user %u video stream to %d", uid, streamType);
  int requested = 0;
  const bool known = m_peerManager && m_peerManager->getRequestedVideoStreamType(uid, requested);
  if (!known || requested != streamType) m_signals.switchVideoStream(uid, streamType);
}

int CallContext::getNetworkType() const { return m_context.networkMonitor().info().type; }

bool CallContext::isPacketProcessingNeeded() const {
  return m_context.packetObserver() || !m_parameters.session.encryptionMasterKey.empty();
}

const CallContext::Action* CallContext::findAction(std::string_view key) {
  static constexpr Action kActions[] = {
      {notSecret("rtc.log_file"), &CallContext::setLogFilePath},
      {forServers("rtc.log_filter"), &CallContext::setLogFilterMask},
      {forServers("rtc.video.set_remote_video_stream"), &CallContext::setRemoteVideoStream},
      {"rtc.api.start_recording_service", &CallContext::startRecordingService},
      {"rtc.api.stop_recording_service", &CallContext::stopRecordingService},
      {forServers("rtc.api.query_recording_service_status"), &CallContext::queryRecordingService},
      {notSecret("rtc.api.video.start_play_stream"), &CallContext::startPlayStream},
      {forServers("rtc.api.video.stop_play_stream"), &CallContext::stopPlayStream},
  };
  const auto* const action =
      std::ranges::find_if(kActions, [key](const Action& candidate) { return candidate.key == key; });
  return action == std::end(kActions) ? nullptr : action;
}

int CallContext::setParameter(const char* key, const JsonValue& value) {
  const Action* const action = findAction(key);
  return action ? (this->*action->run)(value) : -kErrorNotSupported;
}

const ParameterKey* CallContext::findKey(const char* key) const {
  const Action* const action = findAction(key);
  return action ? &action->key : nullptr;
}

int CallContext::getParameter(const char* key, const char*, JsonValue& value) {
  const std::string_view name = key;
  if (name == "rtc.call_id") {
    value.setString(m_session.sessionId.c_str());
  } else if (name == "rtc.addref_media_engine") {
    m_mediaEngine.addRef();
    value.setInt(0);
  } else if (name == "rtc.delref_media_engine") {
    m_mediaEngine.delRef();
    value.setInt(0);
  } else {
    return -kErrorInvalidArgument;
  }
  return 0;
}

int CallContext::setLogFilePath(const JsonValue& path) {
  if (!path.isString()) return -kErrorInvalidArgument;
  return setLogFile(path.asString(""), kMaxLogSize) ? 0 : -kErrorFailed;
}

int CallContext::setLogFilterMask(const JsonValue& mask) {
  if (!mask.isNumber()) return -kErrorInvalidArgument;
  setLogFilter(mask.asUInt(0));
  return 0;
}

int CallContext::setRemoteVideoStream(const JsonValue& choice) {
  const uint32_t uid = choice.getUInt("uid", 0);
  const int streamType = choice.getInt("stream", -1);
  if (uid == 0 || streamType < 0 || streamType > kMaxStreamType) return -kErrorInvalidArgument;
  if (m_state != CallState::kCall) return -kErrorNotReady;
  if (streamType == media::kLargeStream) {
    m_session.smallStreamUsers.erase(uid);
  } else {
    m_session.smallStreamUsers.insert(uid);
  }
  requestVideoStream(uid, streamType);
  return 0;
}

int CallContext::startRecordingService(const JsonValue& key) {
  if (!isText(key)) return -kErrorInvalidArgument;
  return m_recordingService ? m_recordingService->startRecordingService(key.asString(""))
                            : -kErrorNotInitialized;
}

int CallContext::stopRecordingService(const JsonValue& key) {
  if (!isText(key)) return -kErrorInvalidArgument;
  return m_recordingService ? m_recordingService->stopRecordingService(key.asString(""))
                            : -kErrorNotInitialized;
}

int CallContext::queryRecordingService(const JsonValue& query) {
  if (!query.asBool(false)) return -kErrorInvalidArgument;
  return m_recordingService ? m_recordingService->refreshRecordingServiceStatus() : -kErrorNotInitialized;
}

int CallContext::startPlayStream(const JsonValue& url) {
  m_playStream.reset();
  m_playStream = create(m_context.services().playStream, *this);
  if (!isText(url)) return -kErrorInvalidArgument;
  if (!m_playStream) return -kErrorNotInitialized;
  m_playStreamHold.take();
  if (mediaEngine()) m_playStream->startPlayingStream(url.asString(""));
  return 0;
}

int CallContext::stopPlayStream(const JsonValue& stop) {
  if (!stop.asBool(false) || !m_playStream) return -kErrorInvalidArgument;
  m_playStream->stopPlayingStream();
  m_playStreamHold.giveBack();
  return 0;
}

}  // namespace vocta::rtc
