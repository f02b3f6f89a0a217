#include "video_engine/video_engine_impl.h"

#include <string>
#include <utility>

#include "common_video/video_mode.h"
#include "profile/device_profile.h"
#include "video_engine/participants/participant_manager.h"

namespace vocta::media {

using namespace VoctaRTC;
using enum IChatEngine::MEDIA_ENGINE_ROLE_TYPE;

namespace {

// Traces what doesn't hold; the engine goes on.
void expect(bool holds, const char* complaint, int line = __builtin_LINE()) {
  if (!holds)
    videoTrace(kTraceError, "ASSERTION FAILED! %s (%s:%d)", complaint, "src/chat_engine/video_engine", line);
}

void setServerMode(bool mosaic) {
  for (const auto& setting : {profile::kStreamRawAudio, profile::kAudienceMode, profile::kVideoRecording}) {
    set(setting, !mosaic);
  }
}

}  // namespace

std::unique_ptr<VideoEngine> createVideoEngine(IChatEngineObserver* observer, VoEVideoSync* sync) {
  return std::make_unique<VideoEngineImpl>(observer, sync);
}

VideoEngineImpl::Turn::Turn() { gParticipantsManager.SetEngine(true); }

VideoEngineImpl::Turn::~Turn() { gParticipantsManager.SetEngine(false); }

VideoEngineImpl::VideoEngineImpl(IChatEngineObserver* observer, VoEVideoSync* sync)
    : m_voiceSync(sync), m_context(observer) {
  thePipelineManager.setDestination(&m_feed);
}

VideoEngineImpl::~VideoEngineImpl() {
  thePipelineManager.setDestination(nullptr);
  if (m_context.isInitialized()) terminate();
  m_remote.deletePipelines();  // packets make them also while the engine isn't initialised
  m_encoding.stopEncoder();
}

// --- Initialising

int VideoEngineImpl::init() {
  const auto hold = serialised();
  if (m_context.isInitialized()) {
    videoTrace(kTraceWarning, "VideoEngine::Init() VideoEngine have already init");
    return 0;
  }
  const auto frames = m_feed.holdBack();
  m_remote.deletePipelines();  // the transport may change under them
  m_encoding.stopEncoder();
  readModes();
  if (m_encoding.init(m_sender) || startModules()) return -1;

  m_statistics.setBitrateInControl(true);
  m_statistics.clear(TickTime::Milliseconds());
  m_context.setInitialized(true);
  m_unpacker.FecDecoderBufferingEnable(get(profile::kVideoRecording));
  m_encoding.applyInitialSettings();
  m_views.setLocalMirror(get(profile::kLocalVideoMirroring));
  m_views.setRemoteMirror(get(profile::kRemoteVideoMirroring));
  m_sender.wantDualStream(get(profile::kEnableDualStream));
  videoTrace(kTraceApiCall, "%s", __func__);
  return 0;
}

void VideoEngineImpl::readModes() {
  gApplicationMode = get(profile::kApplicationMode);
  const Role liveRole = get(profile::kAudienceMode) ? kRoleAudience
                        : get(profile::kSoloMode)   ? kRoleSingleBroadcaster
                                                    : kRoleBroadcaster;
  m_role = IsLiveBroadcasting() ? liveRole : kRoleCommunication;
  videoTrace(kTraceInfo, get(profile::kCustomRotation) ? "%s: custom rotation" : "%s: no custom rotation",
             "init");
  g_tv_fec = !get(profile::kStandardVp8);
  checkModes();
  videoTrace(kTraceInfo, "Vocta Engine video codec set to %s mode role mode %d",
             g_tv_fec ? "custom" : "standard", m_role);
  gVideoStreamType = get(profile::kVideoStreamType);
  videoTrace(kTraceInfo, "Vocta Engine video stream type = %d", gVideoStreamType.load());
}

void VideoEngineImpl::checkModes() const {
  if (m_role != kRoleCommunication) return expect(!g_tv_fec, "should set standardVP8() for live mode!");
  expect(!get(profile::kSoloMode), "should not set solo mode: it is for live");
  expect(!get(profile::kAudienceMode), "should not set audience mode: it is for live");
}

int VideoEngineImpl::startModules() {
  if (m_processThread->RegisterModule(&m_remote.syncModule())) {
    return videoTrace.Fail("%s: VSM::RegisterModule(vsm) failure", "init");
  }
  if (m_processThread->Start()) videoTrace(kTraceWarning, "%s: ModuleProcessThread::Start failure", "init");
  return 0;
}

int VideoEngineImpl::terminate() {
  const auto hold = serialised();
  if (!m_context.requireInit(__func__, kTraceWarning)) return 0;
  const bool wasSending = m_sender.isEnabled();
  m_sender.setEnabled(false);
  stopCall();
  m_processThread->DeRegisterModule(&m_remote.syncModule());
  if (m_processThread->Stop())
    videoTrace(kTraceWarning, "%s: failed to stop module process thread", __func__);
  m_encoding.coding().RegisterVideoQMCallback(nullptr);
  m_context.setInitialized(false);
  videoTrace(kTraceApiCall, "%s", __func__);
  m_sender.setEnabled(wasSending);
  return 0;
}

void VideoEngineImpl::stopCall() {
  if (m_views.isLocalRendering()) m_views.stopLocalRender();
  m_remote.stopAll();
  if (m_device.isCapturing()) m_local.suspend();
}

// --- Roles

int VideoEngineImpl::setClientRole(Role role, bool videoEnabled) {
  const auto hold = serialised();
  chatEngineTrace(kTraceDebugInfo, "VideoEngine: setClientRole from %d to %d ...", m_role, role);
  if (role != m_role && (role == kRoleCommunication || m_role == kRoleCommunication)) {
    // Also while video is off: it may be switched on later, and has another transport then.
    terminate();
    init();
  } else if (role != m_role && videoEnabled) {
    switchLiveRole(role);
  }
  m_role = role;
  return 0;
}

void VideoEngineImpl::switchLiveRole(Role role) {
  expect(IsLiveBroadcasting(), "Bad application mode: should be APPLICATION_MODE_LIVE!");
  const auto broadcasts = [](Role each) {
    return each == kRoleBroadcaster || each == kRoleSingleBroadcaster;
  };
  if (role == kRoleAudience) {
    LiveModeSwitchToAudience();
  } else if (!broadcasts(role) || !broadcasts(m_role)) {
    expect(broadcasts(role), "Bad role mode!");
    LiveModeSwitchToBroadcaster();
  }
}

int VideoEngineImpl::LiveModeSwitchToAudience() {
  videoTrace(kTraceInfo, "Call %s", __func__);
  if (!IsLiveBroadcasting()) return videoTrace.Fail("Cannot switch: only under LIVE mode");
  m_local.suspend();
  m_local.stopDesktopCapture();
  if (!get(profile::kAudienceMode)) videoTrace(kTraceError, "Failed to set profile of receive mode");
  return 0;
}

int VideoEngineImpl::LiveModeSwitchToBroadcaster() {
  videoTrace(kTraceInfo, "Call %s", __func__);
  if (!IsLiveBroadcasting()) return videoTrace.Fail("Cannot switch: only under LIVE mode");
  if (get(profile::kAudienceMode)) videoTrace(kTraceError, "Failed to set profile of receive mode");
  m_local.resume();
  return 0;
}

// A server either mixes the users' pictures into one that it sends, or records them.
int VideoEngineImpl::SwitchServerMode(bool mosaic) {
  const auto hold = serialised();
  videoTrace(kTraceInfo, "%s : mosaic=%d", __func__, mosaic);
  if (!mosaic) m_local.suspend();
  setServerMode(mosaic);
  if (mosaic) m_local.resume();
  return 0;
}

// --- What concerns both directions

int VideoEngineImpl::setCodec(VideoCodecType type) {
  const auto hold = serialised();
  videoTrace(kTraceInfo, "%s: switch codec to index %d", __func__, type);
  const bool evp = type == kCodecEvp || type == kCodecE264;
  if (!evp && type != kCodecVp8 && type != kCodecH264) {
    return videoTrace.Fail("%s: switch codec to invalid index %d", __func__, type);
  }
  if (!m_context.requireInit(__func__)) return -1;
  const int index = evp ? type - kCodecEvp : type;
  if (evp == g_tv_fec) return m_encoding.setCodec(index);
  m_remote.deletePipelines();
  return m_encoding.changeTransport(evp, index);
}

int VideoEngineImpl::requestEncodeStreamByUser(uint32_t uid, VideoStreamType type) {
  const auto hold = serialised();
  m_remote.meet(uid);
  gParticipantsManager.LockParameters(uid)->streamRequestedByUser = type;
  m_unpacker.SetRequestedStreamType2Bcm(uid, type);
  m_sender.onStreamRequested(type);
  if (m_encoding.isH264() || !g_tv_fec) m_encoding.coding().ForceQuickEncKeyFrame(true);
  return 0;
}

void VideoEngineImpl::checkUserOffline() {
  const auto hold = serialised();
  const int64_t nowMs = TickTime::Milliseconds();
  m_reporter.report(nowMs, captureSize());
  m_local.startWhatWaits();
  if (!g_tv_fec) return;
  if (get(profile::kVideoRecording)) m_remote.requestPeriodicKeyFrame(nowMs);
  m_remote.checkUsers(nowMs);
}

PictureSize VideoEngineImpl::captureSize() {
  ViECapturer* const capturer = m_device.capturer();
  const bool isAudience = IsLiveBroadcasting() && get(profile::kAudienceMode);
  return capturer && m_sender.isEnabled() && !isAudience ? capturer->GetIncomingSize() : PictureSize{};
}

}  // namespace vocta::media
