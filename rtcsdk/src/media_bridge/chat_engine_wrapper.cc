#include "media_bridge/chat_engine_wrapper.h"

#include <algorithm>
#include <string_view>

#include "common/chat_engine_exports.h"
#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "context/report_counters.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kCallTimerMs = 2000;
constexpr size_t kMaxTasks = 1000;
constexpr int kVideoNotReady = -19;

struct SoundDevice {
  const char* choice;  // takes an id
  const char* query;   // describes the device at a place of the list
};
constexpr SoundDevice kSoundDevices[] = {
    {"che.audio.set_playback_device", "che.audio.get_playback_device_name"},
    {"che.audio.set_recording_device", "che.audio.get_recording_device_name"},
};

// These parameters are set again in every new media engine, not only in the first.
bool isRetained(std::string_view key) {
  return key == "che.audio.volume_indication" || key == "che.audio.recap.interval";
}

// Whether another camera or a share begins or ends with it.
bool isSource(std::string_view key) {
  constexpr std::string_view kKeys[] = {"che.video.start_screen_capture", "che.video.stop_screen_capture",
                                        "che.video.local.camera_id", "che.video.local.camera_index"};
  return std::ranges::find(kKeys, key) != std::end(kKeys);
}

void runTask(const std::function<void()>& task) { task(); }

// The media engine learns its mode from settings of the process: no other engine may change them meanwhile.
std::recursive_mutex g_modeLock;

// Returns whether the code tells of something that the application can do nothing about.
bool isWarning(int code) {
  constexpr int kWarnings[] = {kWarningPlayout,          kWarningRecording,          kErrorRecordedSilence,
                               kErrorPlayoutMalfunction, kErrorRecordingMalfunction, kErrorOpenAudioMixing};
  return std::find(std::begin(kWarnings), std::end(kWarnings), code) != std::end(kWarnings);
}

}  // namespace

void ChatEngineWrapper::SendGap::restart(uint64_t nowMs) {
  m_lastMs = nowMs;
  m_longestMs = 0;
}

void ChatEngineWrapper::SendGap::measure(uint64_t nowMs) {
  const auto gapMs = static_cast<uint32_t>(nowMs - m_lastMs.exchange(nowMs));
  if (gapMs > m_longestMs) m_longestMs = gapMs;
}

// --- The engine

ChatEngineWrapper::ChatEngineWrapper(CallContext& context)
    : m_context(context),
      m_audioQueue(context.engineContext().networkEngine().eventBase(), EventPriority::kAudioTask, runTask,
                   kMaxTasks),
      m_videoQueue(context.engineContext().networkEngine().eventBase(), EventPriority::kVideoTask, runTask,
                   kMaxTasks),
      m_videoSpreader(context.engineContext().networkEngine(),
                      [this](VideoLinkPacket& packet) { sendOnLinks(packet); }) {
  RtcContext& engine = context.engineContext();
  engine.parameterRegistry().registerPrefixHandler(kParameterPrefix, this);
  connectSignals();
  context.parameters().video.capture.setListener([this](bool enabled) { onVideoCaptureChanged(enabled); });
  if (load()) {
    engine.eventNotifier().onError(kErrorLoadMediaEngine, "load chat engine error");
  } else {
    engine.eventNotifier().onMediaEngineEvent(kEventMediaEngineLoadSuccess, "load chat engine success");
  }
}

ChatEngineWrapper::~ChatEngineWrapper() {
  m_context.parameters().video.capture.setListener(nullptr);
  m_context.engineContext().parameterRegistry().unregisterPrefixHandler(kParameterPrefix);
  destroyEngine();
}

void ChatEngineWrapper::connectSignals() {
  CallSignals& signals = m_context.signals();
  signals.linkJoined.connect(this, [this](int) { onLinkJoined(); });
  signals.leaveChannel.connect(this, &ChatEngineWrapper::onLeaveChannel);
  signals.peerOnline.connect(this, [this](uint32_t, int) { updateSingleBroadcaster(); });
  signals.peerOffline.connect(this, [this](uint32_t uid, int) { onPeerOffline(uid); });
  signals.videoEnabled.connect(this, [this](bool enabled) { enabled ? enableVideo() : stopVideo(); });
  signals.peerNetworkJitter.connect(this, &ChatEngineWrapper::onNetworkJitter);
  signals.collectCommandStats.connect(this, &ChatEngineWrapper::collectSendStats);
  signals.collectCallbackStats.connect(this, &ChatEngineWrapper::collectReceiveStats);
  signals.playStreamState.connect(this, &ChatEngineWrapper::onPlayStream);
  m_context.engineContext().networkMonitor().networkChanged.connect(
      this, [this](bool, int32_t, int32_t) { tellNetworkType(); });
}

int ChatEngineWrapper::load() {
  {
    const std::lock_guard lock(g_modeLock);
    if (!m_chatEngine) {
      if (const int error = createEngine()) return error;
    }
    if (m_chatEngine->init(this)) return -kErrorFailed;
  }
  registerAudioEngine();
  for (const SoundDevice& device : kSoundDevices) useChosenDevice(device.choice);
  if (m_context.parameters().video.enabled()) initVideo();
  m_context.engineContext().parameterRegistry().replay(kParameterPrefix);
  log(kLogInfo, "[che] chat engine initialized");
  return 0;
}

int ChatEngineWrapper::createEngine() {
  if (!bindChatEngineExports()) {
    log(kLogError, "[che] cannot load chat engine!");
    return -kErrorNotInitialized;
  }
  MediaContextProvider& contexts = m_context.engineContext().mediaContextProvider();
  void* mediaContext = nullptr;
  const bool isLent = contexts.acquire(mediaContext) == 0;
  const std::string profile = m_context.engineContext().getChatEngineProfile().toString();
  log(kLogInfo, "[che] create chat engine, ctx:%p profile:%p", isLent ? mediaContext : nullptr,
      profile.empty() ? nullptr : static_cast<const void*>(profile.c_str()));
  m_chatEngine.reset(chatEngineExports().createChatEngine(profile.c_str()));
  if (isLent) contexts.release(mediaContext);
  if (!m_chatEngine) return -kErrorNotInitialized;
  m_isSingleBroadcaster = !m_context.isLiveAudience();
  updateEngineMode(false);
  return 0;
}

void ChatEngineWrapper::registerAudioEngine() {
  m_audioEngine = m_chatEngine->getAudioEngine();
  if (!m_audioEngine) return;
  m_audioEngine->registerTransport(this);
  m_audioEngine->registerNetEQStatistics(this);
}

void ChatEngineWrapper::destroyEngine() {
  if (!m_chatEngine) return;
  log(kLogInfo, "[che] chat engine destroying");
  endCall();
  m_audioEngine = nullptr;
  m_videoEngine = nullptr;
  m_chatEngine->terminate();
  m_chatEngine.reset();
  log(kLogInfo, "[che] chat engine destroyed");
}

int ChatEngineWrapper::getEngineEvents(media::ChatEngineEventData& events) {
  return m_chatEngine ? m_chatEngine->getEngineEvents(events) : -kErrorNotInitialized;
}

// --- The call

bool ChatEngineWrapper::isCalling() {
  const bool calling = m_chatEngine && m_chatEngine->isCalling();
  if (m_chatEngine) log(kLogDebug, "[che] isCalling res:%s****", calling ? "true" : "false");
  return calling;
}

// The first link starts the call. The others only carry it, but a voice that couldn't start gets another try.
void ChatEngineWrapper::onLinkJoined() {
  // A distant server answers several logins, and each answer comes here.
  const uint64_t joinedMs = m_context.joinedMs();
  const bool wasApart = std::exchange(m_joinedMs, joinedMs) != joinedMs;
  if (std::exchange(m_isInCall, true)) {
    if (!isCalling()) startCall();
    // The viewers of a broadcast can't ask for what they need after an interruption.
    const bool isLive = m_context.parameters().session.channelProfile() == kChannelLiveBroadcasting;
    if (wasApart && isLive && m_videoEngine) m_videoEngine->RequestEncodeKeyFrame();
    return;
  }
  m_isSingleBroadcaster = !m_context.isLiveAudience();
  updateEngineMode(false);
  sendVideo(true);
  // The others can't begin in the middle of a preview.
  if (m_videoEngine) m_videoEngine->RequestEncodeKeyFrame();
  startCall();
  if (m_videoEngine && m_context.parameters().video.enabled()) startLocalVideo();
}

void ChatEngineWrapper::onPlayStream(bool started) {
  const bool wasPlaying = std::exchange(m_playsStream, started);
  if (!m_isInCall) {
    started ? startCall() : endCall();
  } else if (wasPlaying && !started) {
    stopPeerRender(kPlayedStreamUid);
  }
}

// A voice that fails to start tells so itself; the call runs without it. The application can start it later,
// with "che.audio.restart".
void ChatEngineWrapper::startCall() {
  if (!m_chatEngine) return;
  if (isCalling()) m_chatEngine->stopCall();  // it played a stream
  EventNotifier& notifier = m_context.engineContext().eventNotifier();
  const uint64_t beginMs = steadyMs();
  log(kLogInfo, "[che] start call begins");
  m_audioGap.restart(beginMs);
  m_videoGap.restart(beginMs);
  if (m_audioEngine) m_audioEngine->setListenOnly(!m_isInCall);  // without a call only a stream is played
  const int result = m_chatEngine->startCall();
  if (result) {
    log(kLogError, "[che] error calling startCall()");
    notifier.onError(kErrorStartCall, "start call error");
  } else {
    notifier.onMediaEngineEvent(kEventMediaEngineStartCallSuccess, "start call success");
  }
  if (m_context.isPacketProcessingNeeded()) {
    log(kLogDebug, "packet encryption is ON");
    startWorker(m_audioWorker, "RtcAudioThread");
  }
  m_callTimer =
      m_context.engineContext().networkEngine().createTimer([this] { onCallTimer(); }, kCallTimerMs, true);
  applyAudioSettings();
  log(kLogInfo, "[che] start call returns %d, elapsed %d", result, static_cast<int>(steadyMs() - beginMs));
}

void ChatEngineWrapper::onLeaveChannel() {
  m_isInCall = false;
  endCall();
  m_askedCodec = kNoVideoCodec;
  if (m_playsStream) startCall();
}

// With a preview the local camera stays on.
void ChatEngineWrapper::endCall() {
  sendVideo(false);
  if (m_context.parameters().video.preview()) {
    if (m_videoEngine && m_chatEngine)
      m_chatEngine->setBoolParameter("che.video.peer.stop_all_renders", true);
    stopVideoPackets();
  } else {
    stopVideo();
  }
  stopCall();
  muteLocalVideo(false);
}

int ChatEngineWrapper::stopCall() {
  if (!m_chatEngine) return -kErrorNotInitialized;
  m_callTimer.reset();
  const uint64_t beginMs = steadyMs();
  log(kLogInfo, "[che] stopCall begins");
  const int result = m_chatEngine->stopCall();
  stopWorker(m_audioWorker, m_audioQueue);
  log(kLogInfo, "[che] stop call returns %d, elapsed %d", result, static_cast<int>(steadyMs() - beginMs));
  return result;
}

void ChatEngineWrapper::onCallTimer() {
  constexpr uint64_t kStallMs = 2000;
  if (m_context.isJoined()) {
    // The times are not subtracted: the last packet may be newer than this reading of the clock.
    const bool isStalled = steadyMs() > m_audioGap.lastMs() + kStallMs;
    if (isStalled && !m_context.parameters().audio.muteMe()) {
      const std::span<int32_t> counters = reportCounters();
      if (counter::kAudioStalls < counters.size()) ++counters[counter::kAudioStalls];
    }
    updateSingleBroadcaster();
  }
  if (!m_videoEngine) return;
  if (m_videoWorker) {
    m_videoWorker->postFront([engine = m_videoEngine] { engine->checkUserOffline(); });
  } else {
    m_videoEngine->checkUserOffline();
  }
}

void ChatEngineWrapper::onNetworkJitter(uint32_t uid, int audioJitterMs, int videoJitterMs) {
  constexpr uint64_t kVideoAgeMs = 25000;
  if (!m_chatEngine) return;
  const IPeerManager* peers = m_context.peerManager();
  const uint64_t lastVideoMs = peers ? peers->lastVideoTime() : 0;
  JsonValue jitter;
  jitter.makeObject();
  jitter.setMemberInt("audioJitter", audioJitterMs);
  jitter.setMemberInt("videoJitter", videoJitterMs);
  jitter.setMemberUInt("uid", uid);
  jitter.setMemberBool("videoReceived", lastVideoMs && steadyMs() - lastVideoMs < kVideoAgeMs);
  m_chatEngine->setObjectParameter("che.audio.network_jitter", jitter.toString().c_str());
}

void ChatEngineWrapper::onPeerOffline(uint32_t uid) {
  stopPeerRender(uid);
  updateSingleBroadcaster();
}

// --- Mode and voice settings

void ChatEngineWrapper::updateSingleBroadcaster() {
  const IPeerManager* peers = m_context.peerManager();
  const bool isLive = m_context.parameters().session.channelProfile() == kChannelLiveBroadcasting;
  if (!peers || !isLive || m_context.clientRole() != kRoleBroadcaster) return;
  const bool isAlone = peers->peerCount() == 0;
  if (isAlone == m_isSingleBroadcaster) return;
  m_isSingleBroadcaster = isAlone;
  updateEngineMode(false);
}

int ChatEngineWrapper::engineMode() const {
  const int profile = m_context.parameters().session.channelProfile();
  if (profile == kChannelCommunication) return media::IChatEngine::kRoleCommunication;
  if (profile != kChannelLiveBroadcasting) return kUnknownMode;
  if (m_context.clientRole() == kRoleAudience) return media::IChatEngine::kRoleAudience;
  if (m_context.clientRole() != kRoleBroadcaster) return kUnknownMode;
  return m_isSingleBroadcaster ? media::IChatEngine::kRoleSingleBroadcaster
                               : media::IChatEngine::kRoleBroadcaster;
}

int ChatEngineWrapper::updateEngineMode(bool force) {
  if (!m_chatEngine) return -kErrorNotInitialized;
  const int mode = engineMode();
  if (!force && mode == m_lastEngineMode) return 0;
  if (mode == kUnknownMode) return -kErrorRefused;
  const RtcParameters& parameters = m_context.parameters();
  JsonValue description;
  description.makeObject();
  description.setMemberBool("videoEnabled", parameters.video.enabled());
  if (mode == media::IChatEngine::kRoleCommunication) {
    description.setMember("profile", m_context.engineContext().getChatEngineProfile());
  } else if (mode != media::IChatEngine::kRoleAudience) {
    description.setMemberBool("dualStream", parameters.session.dualStreamMode());
    description.setMemberBool("localMirrored", parameters.video.localMirrored());
  }
  description.setMemberInt("mode", mode);
  std::unique_lock lock(g_modeLock);
  const int result = m_chatEngine->setObjectParameter("che.engine_mode", description.toString().c_str());
  lock.unlock();
  if (result) return result;
  const auto isCommunication = [](int each) { return each == media::IChatEngine::kRoleCommunication; };
  const bool isOtherKind = isCommunication(std::exchange(m_lastEngineMode, mode)) != isCommunication(mode);
  // The video engine has begun anew, which stops the camera.
  if (isOtherKind && m_videoEngine && isVideoWanted()) startLocalVideo();
  return 0;
}

int ChatEngineWrapper::applyAudioSettings() {
  const AudioParameters& audio = m_context.parameters().audio;
  AudioCodecSettings settings;
  if (!audio.codec.empty()) settings.codecName = audio.codec();
  settings.dtx = audio.dtx();
  settings.framesPerPacket = audio.framesPerPacket();
  settings.interleavesPerPacket = audio.interleavesPerPacket();
  settings.minPlayoutDelayMs = audio.minPlayoutDelay();
  settings.maxPlayoutDelayMs = audio.maxPlayoutDelay();
  return setAudioCodec(settings);
}

// In live broadcasting the media engine chooses the codec itself.
int ChatEngineWrapper::setAudioCodec(const AudioCodecSettings& settings) {
  if (!m_audioEngine) return -kErrorNotInitialized;
  if (m_context.parameters().session.channelProfile() != kChannelLiveBroadcasting) {
    if (settings.codecName) {
      if (settings.codecName->empty()) return -kErrorInvalidArgument;
      const int error = m_chatEngine->setStringParameter("che.audio.codec.name", settings.codecName->c_str());
      if (error) return error;
    }
    if (settings.dtx >= 0) {
      const auto mode = static_cast<media::IAudioEngine::DTX_MODE>(settings.dtx);
      if (const int error = m_audioEngine->setDTXStatus(mode)) return error;
    }
    const int frames = settings.framesPerPacket, interleaves = settings.interleavesPerPacket;
    if (frames > 0 && interleaves >= 0) {
      if (const int error = m_audioEngine->setMultiFrameInterleave(frames, interleaves)) return error;
      setReportCounter(counter::kFramesPerPacket, frames);
      setReportCounter(counter::kInterleavesPerPacket, interleaves);
    }
  }
  if (settings.minPlayoutDelayMs >= 0) {
    if (const int error = m_audioEngine->setNetEQMinimumPlayoutDelay(settings.minPlayoutDelayMs))
      return error;
  }
  return settings.maxPlayoutDelayMs >= 0
             ? m_audioEngine->setNetEQMaximumPlayoutDelay(settings.maxPlayoutDelayMs)
             : 0;
}

int ChatEngineWrapper::muteLocalAudio(bool mute) {
  return m_chatEngine ? m_chatEngine->setBoolParameter("che.audio.mute_me", mute) : -kErrorNotInitialized;
}

std::span<int32_t> ChatEngineWrapper::reportCounters() const {
  ICallManager* call = m_context.callManager();
  return call ? call->reportCounters() : std::span<int32_t>();
}

void ChatEngineWrapper::setReportCounter(size_t slot, int32_t value) {
  const std::span<int32_t> counters = reportCounters();
  if (slot < counters.size()) counters[slot] = value;
}

// --- "che." parameters

int ChatEngineWrapper::setParameter(const char* key, const JsonValue& value) {
  if (!m_chatEngine) return -kErrorNotInitialized;
  // A source begins with a low rate, which would pass for a narrow line's; and a share has a bitrate of its
  // own, which the next step up after a bad spell would take away. So whatever fits our video to the line
  // hears of the profile again. It isn't set anew, for the application may have limited the bitrate itself.
  VideoSettings profile;
  if (isSource(key) && m_context.getVideoProfile(profile)) m_context.signals().videoProfileApplied(profile);
  int result = -kErrorFailed;
  if (value.isBool()) {
    result = m_chatEngine->setBoolParameter(key, value.asBool(false));
  } else if (value.isNumber()) {
    result = m_chatEngine->setIntParameter(key, value.asInt(0));
  } else if (value.isString()) {
    result = m_chatEngine->setStringParameter(key, value.asString(""));
  } else if (value.isObject()) {
    result = m_chatEngine->setObjectParameter(key, value.toString().c_str());
  }
  if (!result) noteDevice(key, value);
  // The parameter is kept for when there is video, or for the next media engine.
  if (result == kVideoNotReady || (!result && isRetained(key))) return -kErrorNotCompleted;
  // A file that begins to play answers its length.
  return std::string_view(key) == "che.audio.start_file_as_playout" ? std::min(result, 0) : result;
}

// A device is often chosen in the application's settings. The media engine ends when those are closed, and
// the call has another one, which takes the choice over.
void ChatEngineWrapper::noteDevice(std::string_view key, const JsonValue& value) {
  const auto idAt = [this](const char* query, int place) {
    JsonValue device;  // place, id and name
    getParameter(query, ("[" + std::to_string(place) + "]").c_str(), device);
    return std::string(device.getStringAt(1, ""));
  };
  std::map<std::string, std::string>& chosen = m_context.chosenDevices();
  for (const SoundDevice& device : kSoundDevices) {
    if (key != device.choice) continue;
    // The first one stands for the system's default device, whichever that will be.
    const std::string id = value.asString("");
    chosen[device.choice] = id == idAt(device.query, 0) ? "" : id;
  }
  if (key == kCameraId) chosen[kCameraId] = value.asString("");
  if (key == "che.video.local.camera_index") {
    const std::string id = idAt("che.video.local.get_camera_name", value.asInt(0));
    if (!id.empty()) chosen[kCameraId] = id;  // its place may change
  }
}

// The media engine refuses a device that is gone, and goes on with its own choice.
void ChatEngineWrapper::useChosenDevice(const char* key) {
  const std::string& id = m_context.chosenDevices()[key];
  if (!id.empty()) m_chatEngine->setStringParameter(key, id.c_str());
}

int ChatEngineWrapper::getParameter(const char* key, const char* arguments, JsonValue& value) {
  if (!m_chatEngine) return -kErrorNotInitialized;
  media::util::AutoPtr<media::util::IString> text;
  if (const int error = m_chatEngine->getParameter(key, arguments, text)) return error;
  value.parse(text ? text->c_str() : "");
  return value.isValid() ? 0 : -kErrorFailed;
}

// --- What the media engine tells

void ChatEngineWrapper::onEvent(int code) {
  m_context.engineContext().eventNotifier().onChatEngineEvent(code);
}

void ChatEngineWrapper::onError(int code) { reportCode(code, !isWarning(code)); }

void ChatEngineWrapper::onWarning(int code) { reportCode(code, false); }

void ChatEngineWrapper::reportCode(int code, bool isError) {
  m_audioQueue.push([&notifier = m_context.engineContext().eventNotifier(), code, isError] {
    isError ? notifier.onError(code, nullptr) : notifier.onWarning(code, nullptr);
  });
}

void ChatEngineWrapper::onDeviceStateChange(const char* deviceId, int deviceType, int state) {
  if (!deviceId || !*deviceId) return;
  m_context.engineContext().eventNotifier().onAudioDeviceStateChanged(deviceId, deviceType, state);
}

void ChatEngineWrapper::onVideoDeviceStateChange(const char* deviceId, int deviceType, int state) {
  if (!deviceId || !*deviceId) return;
  m_context.engineContext().eventNotifier().onVideoDeviceStateChanged(deviceId, deviceType, state);
}

}  // namespace vocta::rtc
