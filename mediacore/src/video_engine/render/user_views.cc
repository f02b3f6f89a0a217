#include "video_engine/render/user_views.h"

#include <utility>

#include "common_video/video_mode.h"
#include "profile/device_profile.h"
#include "video_engine/participants/participant_manager.h"

namespace vocta::media {

using namespace VoctaRTC;
using enum VideoStatus;

namespace {

constexpr RenderRect kWholeView = {};
constexpr RenderRect kMirroredView = {.left = 1, .right = 0};
constexpr int kInvalidUsers = -22;

StreamId streamOf(uint32_t uid) { return uid == kLocalUid ? kLocalStreamId : uid; }

}  // namespace

UserViews::UserViews(const VideoContext& context, CaptureDevice& device, VideoStatistics& statistics,
                     StreamSelector& selector)
    : m_context(context),
      m_device(device),
      m_selector(selector),
      m_events(context, statistics, selector),
      m_renderers(kVideoEngineId) {}

// --- Renderers

void UserViews::DecodedFrames::OnFrameWithoutCallback(StreamId uid, I420VideoFrame& frame) {
  if (!frame.native_handle()) gParticipantsManager.SetLastFrame(uid, frame);
}

std::optional<UserViews::Showing> UserViews::makeBoundViewCurrent(uint32_t uid) {
  const LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  if (!participant) return std::nullopt;
  const ViewReference view = participant->boundView;
  const bool isNew = std::exchange(participant->currentView, view.get()) != view.get();
  return Showing{view, participant->renderMode, participant->rotation, participant->enabled,
                 isNew && !isOwnView(view)};
}

ViERenderer* UserViews::startRenderer(uint32_t uid, const Showing& showing, bool mirrored,
                                      ViEFrameProviderBase& provider, const Failures& failures) {
  const char* const operation = uid == kLocalUid ? "doStartLocalRender" : "doStartRemoteRender";
  const auto fail = [&](VideoStatus status, const char* format) {
    videoTrace(kTraceError, format, operation);
    m_context.report(status);
    if (status != failures.notAdded) removeRenderer(uid);
    return nullptr;
  };
  ViERenderer* const added = m_renderers.AddRenderStream(
      &m_events, streamOf(uid), isOwnView(showing.view) ? kRenderExternal : kRenderDefault,
      showing.view.get(), 0, mirrored ? kMirroredView : kWholeView, showing.renderMode);
  if (!added) return fail(failures.notAdded, "%s: Add render stream failed");
  m_views[uid] = showing.view;

  if (added->StartRender()) return fail(failures.notStarted, "%s: Start render failed");
  if (provider.RegisterFrameCallback(uid == kLocalUid ? kPreviewId : uid, added)) {
    return fail(failures.notRegistered, failures.notRegisteredText);
  }
  // The last frame is read only now: those that came before the renderer was registered went there.
  I420VideoFrame lastFrame;
  gParticipantsManager.GetLastFrame(uid, lastFrame);
  if (!lastFrame.IsZeroSize()) {
    added->SetRenderStartImage(lastFrame);
    videoTrace(kTraceInfo, "Restore last frame for uid (%u)", uid);
  }
  added->SetViewOrientation(streamOf(uid), gBarOrientation);
  return added;
}

void UserViews::removeRenderer(uint32_t uid) {
  m_renderers.RemoveRenderStream(streamOf(uid));
  m_views.erase(uid);
}

// The renderer is good until `removeRenderer`.
ViERenderer* UserViews::renderer(uint32_t uid) {
  return ViERenderManagerScoped(m_renderers).Renderer(streamOf(uid));
}

void UserViews::stopInvisibleRenderers() {
  for (const uint32_t uid : gParticipantsManager.GetInvisibleParticipantList()) {
    if (!hasRenderer(uid)) continue;
    pipelineTrace(kTraceInfo, "%s: user %d is invisible, stop rendering", __func__, uid);
    uid == kLocalUid ? stopLocalRender() : stopRemoteRenderWithUid(uid);
  }
}

// --- The preview

int UserViews::startLocalRender() {
  if (get(profile::kLiveVideoKesu)) return 0;
  stopInvisibleRenderers();
  if (isLocalRendering()) {
    const bool isSame =
        !gParticipantsManager.isNewViewBound(kLocalUid) && m_isPreviewMirrored == mirrorsPreview();
    if (isSame) return 0;
    stopLocalRender();
  }
  const int result = doStartLocalRender();
  if (isLocalRendering()) return result;
  // The view may have been somebody else's.
  const std::optional<Showing> showing = makeBoundViewCurrent(kLocalUid);
  if (showing && showing->mustBeEmptied) VideoRender::EmptyWindow(showing->view.get());
  return result;
}

int UserViews::doStartLocalRender() {
  if (!m_isPreviewEnabled) {
    videoTrace(kTraceError, "Enable local renderer first!");
    return 0;
  }
  if (!m_context.requireInit(__func__)) return -1;
  if (isLocalRendering()) {
    videoTrace(kTraceWarning, "%s: Local renderer is rendering", __func__);
    return m_context.answer(kLocalRendererRuns, 0);
  }
  if (get(profile::kAudienceMode)) {
    videoTrace(kTraceInfo, "%s: Receive Only Mode, local renderer turned off.", __func__);
    return m_context.answer(kLocalRenderRefusedToAudience, 0);
  }
  if (m_device.captureId() == -1) {
    return m_context.answer(kLocalRenderBeforeCapture,
                            videoTrace.Fail("%s: Capture haven't started", __func__));
  }
  videoTrace(kTraceInfo, "%s: init? %d capture id %d device %d capturing? %d rendering? %d", __func__,
             m_context.isInitialized(), m_device.captureId(), m_device.index(), m_device.isCapturing(),
             isLocalRendering());

  const std::optional<Showing> showing = makeBoundViewCurrent(kLocalUid);
  if (!showing) return videoTrace.Fail("%s: cannot find participant %u", __func__, kLocalUid);
  if (showing->view) return startPreview(*showing);
  if (getExternalVideoRenderFactory()) return 0;
  m_context.report(kLocalRenderWithoutView);
  return videoTrace.Fail("%s: cannot start Local Render with nil view %p %d", __func__, showing->view.get(),
                         showing->renderMode);
}

int UserViews::startPreview(const Showing& showing) {
  constexpr Failures kFailures = {kLocalStreamNotAdded, kLocalRendererNotStarted, kLocalRendererNotRegistered,
                                  "%s: Capture device RegisterFrameCallback failed"};
  ViECapturer* const capturer = m_device.capturer();
  if (!capturer) {
    m_context.report(kLocalRenderWithoutCapturer);
    return videoTrace.Fail("%s: Capture device %d doesn't exist", "doStartLocalRender", m_device.captureId());
  }
  videoTrace(kTraceDebugInfo, "%s: trace local %d windows %p", "doStartLocalRender", m_device.captureId(),
             showing.view.get());
  m_isPreviewMirrored = mirrorsPreview();
  ViERenderer* const preview = startRenderer(kLocalUid, showing, m_isPreviewMirrored, *capturer, kFailures);
  if (!preview) return -1;
  preview->SetCameraOrientation(m_device.baseRotation(), m_device.index());
  return 0;
}

int UserViews::stopLocalRender() {
  if (!m_context.requireInit(__func__)) return -1;
  ViERenderer* const preview = renderer(kLocalUid);
  if (!preview) {
    m_context.report(kNoLocalRendererToStop);
    return videoTrace.Fail("%s: Cannot stop renderer %d (not exist)", __func__, m_device.captureId());
  }
  if (ViECapturer* const capturer = m_device.capturer()) {
    capturer->DeregisterFrameCallback(preview);
  } else {
    m_context.report(kNoProviderOfLocalRenderer);
    videoTrace(kTraceWarning, "%s: Capture device %d doesn't exist", __func__, m_device.captureId());
  }
  preview->StopRender();
  removeRenderer(kLocalUid);
  return 0;
}

int UserViews::enableLocalVideoRender(bool enable) {
  videoTrace(kTraceInfo, "%s: enable=%d", __func__, enable);
  m_isPreviewEnabled = enable;
  return enable ? doStartLocalRender() : stopLocalRender();
}

// --- Remote users

int UserViews::startRemoteRender(uint32_t uid) {
  stopInvisibleRenderers();
  m_selector.checkLayoutAndAssignStreams();
  if (hasRenderer(uid) && gParticipantsManager.isNewViewBound(uid)) stopRemoteRenderWithUid(uid);
  if (!hasRenderer(uid)) doStartRemoteRender(uid);
  m_hasStartedRemote = true;
  return 0;
}

int UserViews::doStartRemoteRender(uint32_t uid) {
  constexpr Failures kFailures = {kRemoteStreamNotAdded, kRemoteRendererNotStarted,
                                  kRemoteRendererNotRegistered, "%s: RegisterFrameCallback failed"};
  if (!m_context.requireInit(__func__)) return -1;
  videoTrace(kTraceInfo, "%s: uid %u", __func__, uid);
  const std::optional<Showing> showing = uid == kLocalUid ? std::nullopt : makeBoundViewCurrent(uid);
  if (!showing) {
    return m_context.answer(kRemoteUserUnknown,
                            videoTrace.Fail("%s: cannot find participant %u", __func__, uid));
  }
  if (!showing->enabled) {
    if (showing->mustBeEmptied) VideoRender::EmptyWindow(showing->view.get());
    videoTrace(kTraceInfo, "%s: participant %u not enabled", __func__, uid);
    return m_context.answer(kRemoteUserDisabled, 0);
  }
  if (!showing->view) {
    m_context.report(kRemoteRenderWithoutView);
    return videoTrace.Fail("%s: cannot render user %u with empty view", __func__, uid);
  }
  ViERenderer* const started = startRenderer(uid, *showing, m_mirrorsRemote, m_decodedFrames, kFailures);
  if (!started) return -1;
  const bool hasRotation = showing->rotation != Participant::kUnknown;
  started->SetRotateInfo(hasRotation ? showing->rotation : m_device.captureRotation(), m_renderRotation);
  m_isRemoteRendering = true;
  return 0;
}

int UserViews::stopRemoteRenderWithUid(uint32_t uid) {
  if (!m_context.requireInit(__func__)) return -1;
  if (!m_isRemoteRendering) {
    videoTrace(kTraceWarning, "VideoEngine::StopRender() VideoEngine haven't StartRender");
    return m_context.answer(kNoRemoteRenderingToStop, 0);
  }
  videoTrace(kTraceInfo, "%s: uid: %u", __func__, uid);
  ViERenderer* const stopped = uid == kLocalUid ? nullptr : renderer(uid);
  if (!stopped) {
    m_context.report(kNoRemoteRendererToStop);
    return videoTrace.Fail("%s No render exist with render_id: %u", __func__, uid);
  }
  // The last frame is taken first: one that is found there afterwards came later than any frame of the
  // renderer.
  I420VideoFrame lastFrame;
  gParticipantsManager.TakeLastFrame(uid, lastFrame);
  m_decodedFrames.DeregisterFrameCallback(stopped);
  stopped->StopRender();
  stopped->GetLastRenderedFrame(uid, lastFrame);
  if (!lastFrame.IsZeroSize()) {
    gParticipantsManager.KeepLastFrame(uid, lastFrame);
    videoTrace(kTraceInfo, "Save last frame for uid (%u)", uid);
  }
  removeRenderer(uid);
  return 0;
}

void UserViews::updateRemoteRendering() {
  m_isRemoteRendering = m_views.upper_bound(kLocalUid) != m_views.end();
}

void UserViews::EnableRemoteVideo(uint32_t uid, bool enable) {
  if (!enable) gParticipantsManager.CreateUser(uid);  // a user who is still to come stays hidden, too
  if (gParticipantsManager.SetEnabled(uid, enable)) {
    return pipelineTrace(kTraceWarning, "%s participant %u not found enabled? %d rendering? %d", __func__,
                         uid, enable, m_isRemoteRendering);
  }
  if (!m_hasStartedRemote) return;
  videoTrace(kTraceInfo, "%s %d rendering remote? %d", __func__, enable, m_isRemoteRendering);
  if (enable) {
    doStartRemoteRender(uid);
  } else if (m_isRemoteRendering) {
    stopRemoteRenderWithUid(uid);
  }
}

int UserViews::renderDelayMs(uint32_t uid) {
  const ViERenderManagerScoped renderers(m_renderers);
  ViERenderer* const found = renderers.Renderer(uid);
  return found ? found->GetExpectedRenderDelay() : 0;
}

int UserViews::setRenderDelayMs(uint32_t uid, int delayMs) {
  const ViERenderManagerScoped renderers(m_renderers);
  ViERenderer* const found = renderers.Renderer(uid);
  return found ? found->SetExpectedRenderDelay(delayMs) : -1;
}

// --- How they are shown

int UserViews::SwitchViewByUid(uint32_t first, uint32_t second) {
  if (first == second) {
    videoTrace(kTraceWarning, "VideoEngine::SwitchViewByUid() passing in two identical uids : %u", first);
    return m_context.answer(kViewSwitchWithItself, kInvalidUsers);
  }
  if (second == kLocalUid) std::swap(first, second);
  if (const std::optional<uint32_t> missing = gParticipantsManager.swapViews(first, second)) {
    videoTrace(kTraceError, "%s empty participant %u", __func__, *missing);
    return m_context.answer(kViewSwitchWithUnknownUser, kInvalidUsers);
  }
  first == kLocalUid ? stopLocalRender() : stopRemoteRenderWithUid(first);
  stopRemoteRenderWithUid(second);
  first == kLocalUid ? startLocalRender() : doStartRemoteRender(first);
  doStartRemoteRender(second);
  return 0;
}

int UserViews::setRenderMode(uint32_t uid, int mode) {
  if (gParticipantsManager.SetRenderMode(uid, mode)) return -1;
  m_renderers.SetRenderOverflowMode(streamOf(uid), mode);
  return 0;
}

int UserViews::setRenderRotation(int degrees) {
  videoTrace(kTraceInfo, "%s: %d", __func__, degrees);
  m_renderRotation = degrees;
  for (const auto& [uid, view] : m_views)
    renderer(uid)->SetRotateInfo(gParticipantsManager.GetRotate(uid), degrees);
  return 0;
}

int UserViews::setViewOrientation(uint32_t uid, int orientation) {
  gBarOrientation = orientation;
  videoTrace(kTraceInfo, "%s: called from sdk, uid(%u) ori(%d)", __func__, uid, orientation);
  return m_renderers.SetViewOrientation(streamOf(uid), orientation);
}

}  // namespace vocta::media
