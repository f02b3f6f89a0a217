#include "video_engine/render/render_events.h"

#include "video_engine/participants/participant_manager.h"

namespace vocta::media {

void RenderEvents::onFirstVideoFrameDrawed(VoctaRTC::StreamId stream, int width, int height) {
  IVideoListener* const listener = m_context.listener();
  const uint32_t uid = VoctaRTC::UserOfStream(stream);
  if (uid == kLocalUid) {
    videoTrace(kTraceInfo, "Local stream (%u) first rendered with resolution %d * %d", uid, width, height);
    if (listener) listener->onLocalFirstFrameDrawed(width, height);
  } else {
    videoTrace(kTraceInfo, "FIRST_FRAME_ARRIVED: Remote stream (%u) first rendered with resolution %d * %d",
               uid, width, height);
    if (listener) listener->onRemoteFirstFrameDrawed(0, uid, width, height);
  }
}

void RenderEvents::onViewSizeChanged(uint32_t uid, int width, int height) {
  gParticipantsManager.SetWindowSize(uid, {width, height});
  if (uid != kLocalUid) m_selector.checkLayoutAndAssignStreams();
}

void RenderEvents::onNewPicRendered(uint32_t uid, int width, int height) {
  const LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  if (!participant) return;
  ++participant->renderedCount;
  participant->pictureSize = {width, height};
}

}  // namespace vocta::media
