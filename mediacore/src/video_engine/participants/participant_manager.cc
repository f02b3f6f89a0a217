#include "video_engine/participants/participant_manager.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "modules/video_render/video_render.h"
#include "system_wrappers/logging/jtag.h"
#include "system_wrappers/platform_object.h"
#include "video_engine/video_trace.h"
#include "voice_engine/shared/application_hooks.h"

namespace vocta {
namespace {

using media::pipelineTrace;
using media::rendererTrace;
using enum VoctaRTC::TraceLevel;

ViewReference takeReference(void* view) {
  if (media::getExternalVideoRenderFactory()) return {ViewReference(), view};
  void* held = nullptr;
  VoctaRTC::RetainOCObject(&held, view);
  return {held, [](void* object) { VoctaRTC::ReleaseOCObject(&object); }};
}

bool hasViewOfOtherEngine(const Participant& user) {
  return user.boundView && user.binder != std::this_thread::get_id();
}

// A pipeline that is left belongs to an engine which goes on. It can't end here: its threads want the lock.
bool isUnused(const Participant& user) { return !user.boundView && !user.pipeline; }

}  // namespace

// --- Views

void ParticipantManager::PendingViewManager::push(Entry entry) {
  std::scoped_lock hold(m_lock);
  m_entries.push_back(std::move(entry));
}

std::optional<ParticipantManager::PendingViewManager::Entry> ParticipantManager::PendingViewManager::pop() {
  std::scoped_lock hold(m_lock);
  if (m_entries.empty()) return std::nullopt;
  Entry oldest = std::move(m_entries.front());
  m_entries.pop_front();
  return oldest;
}

void ParticipantManager::PendingView(void* view, uint32_t uid) {
  if (view) m_pendingViews.push({uid, takeReference(view)});
}

void ParticipantManager::BindUserView(uint32_t uid, void* view, int renderMode) {
  if (!view) return UnBindUserView(uid);
  const auto pending = m_pendingViews.pop();
  if (!pending) return rendererTrace(kTraceError, "Empty pending queue! video is not going to render");
  if (pending->uid != uid || pending->view.get() != view) {
    return rendererTrace(kTraceError,
                         "Mismatched binding and pending commands! Video is not going to render");
  }

  std::scoped_lock hold(m_lock);
  for (const auto& [other, participant] : m_participants) {
    if (participant->boundView.get() != view) continue;
    // A view that passes from the application's factory to the platform, or back, needs a new renderer.
    if (isOwnView(participant->boundView) != isOwnView(pending->view)) participant->currentView = nullptr;
    participant->boundView = pending->view;
    participant->binder = std::this_thread::get_id();
    if (other == uid) return;
    UnBindUserView(other);
  }
  CreateUser(uid);
  Participant& participant = *m_participants.at(uid);
  participant.boundView = pending->view;
  participant.binder = std::this_thread::get_id();
  participant.renderMode = renderMode == -1 ? 0 : renderMode;
}

void ParticipantManager::UnBindUserView(uint32_t uid) {
  const LockedParticipant participant = LockParameters(uid);
  VoctaRTC::jtagReleaseUserCounters(uid);
  if (!participant) return;
  participant->boundView.reset();
  participant->renderMode = 0;
  participant->forgetLastFrameIfGone();
}

std::optional<uint32_t> ParticipantManager::swapViews(uint32_t first, uint32_t second) {
  std::scoped_lock hold(m_lock);
  for (const uint32_t uid : {first, second}) {
    if (!m_participants.contains(uid)) return uid;
  }
  std::swap(m_participants.at(first)->boundView, m_participants.at(second)->boundView);
  std::swap(m_participants.at(first)->binder, m_participants.at(second)->binder);
  return std::nullopt;
}

bool ParticipantManager::isNewViewBound(uint32_t uid) {
  if (const LockedParticipant participant = LockParameters(uid)) {
    return participant->boundView.get() != participant->currentView;
  }
  rendererTrace(kTraceError, "%s: cannot find participant %u", __func__, uid);
  return false;
}

void ParticipantManager::SetEngine(bool exists) {
  constexpr std::chrono::seconds kPatience(2);
  std::unique_lock hold(m_lock);
  if (exists) {
    m_engineEnded.wait_for(hold, kPatience, [this] { return !m_hasEngine; });
  } else {
    for (const auto& [uid, participant] : m_participants) {
      if (uid != kLocalUid && !hasViewOfOtherEngine(*participant)) participant->boundView.reset();
      if (!participant->pipeline) participant->enabled = true;  // the next engine's user is somebody else
    }
    std::erase_if(m_participants,
                  [](const auto& entry) { return entry.first != kLocalUid && isUnused(*entry.second); });
  }
  m_hasEngine = exists;
  m_engineEnded.notify_all();
}

void ParticipantManager::ForgetCall(uint32_t keptUid) {
  std::scoped_lock hold(m_lock);
  for (const auto& [uid, participant] : m_participants) {
    if (uid == kLocalUid || uid == keptUid || hasViewOfOtherEngine(*participant)) continue;
    participant->boundView.reset();
    participant->enabled = true;
  }
}

void ParticipantManager::Clear() {
  std::scoped_lock hold(m_lock);
  for (const auto& [uid, participant] : m_participants) {
    if (!hasViewOfOtherEngine(*participant)) participant->boundView.reset();
  }
  if (!m_hasEngine) std::erase_if(m_participants, [](const auto& entry) { return isUnused(*entry.second); });
}

// --- One user

LockedParticipant ParticipantManager::LockParameters(uint32_t uid) {
  std::unique_lock hold(m_lock);
  const auto found = m_participants.find(uid);
  return {std::move(hold), found == m_participants.end() ? nullptr : found->second.get()};
}

Participant* ParticipantManager::GetParameters(uint32_t uid) { return LockParameters(uid).operator->(); }

bool ParticipantManager::CreateUser(uint32_t uid) {
  std::scoped_lock hold(m_lock);
  if (m_participants.contains(uid)) return false;
  VoctaRTC::jtagAllocUserCounters(uid);
  m_participants.emplace(uid, std::make_unique<Participant>(uid));
  return true;
}

std::unique_ptr<Participant> ParticipantManager::PopUser(uint32_t uid) {
  std::scoped_lock hold(m_lock);
  auto entry = m_participants.extract(uid);
  return entry ? std::move(entry.mapped()) : nullptr;
}

int ParticipantManager::get(uint32_t uid, int Participant::*field) {
  const LockedParticipant participant = LockParameters(uid);
  return participant ? (*participant).*field : -1;
}

void ParticipantManager::SetRotate(uint32_t uid, int degrees) {
  const LockedParticipant participant = LockParameters(uid);
  if (!participant) return;
  participant->rotation = degrees;
  if (participant->file) participant->file->SetVideoRotation(degrees);
}

int ParticipantManager::GetWindowSize(uint32_t uid, VoctaRTC::PictureSize& size) {
  const LockedParticipant participant = LockParameters(uid);
  if (!participant) return -1;
  size = participant->windowSize;
  return 0;
}

void ParticipantManager::SetLastFrame(uint32_t uid, VoctaRTC::I420VideoFrame& frame) {
  if (const LockedParticipant participant = LockParameters(uid)) participant->lastFrame.SwapFrame(&frame);
}

void ParticipantManager::GetLastFrame(uint32_t uid, VoctaRTC::I420VideoFrame& frame) {
  if (const LockedParticipant participant = LockParameters(uid)) frame.CopyFrame(participant->lastFrame);
}

void ParticipantManager::TakeLastFrame(uint32_t uid, VoctaRTC::I420VideoFrame& frame) {
  frame.ResetSize();
  SetLastFrame(uid, frame);
}

void ParticipantManager::KeepLastFrame(uint32_t uid, VoctaRTC::I420VideoFrame& frame) {
  const LockedParticipant participant = LockParameters(uid);
  if (!participant || !participant->lastFrame.IsZeroSize()) return;
  participant->lastFrame.SwapFrame(&frame);
  participant->forgetLastFrameIfGone();
}

void ParticipantManager::ForgetLastFrames() {
  std::scoped_lock hold(m_lock);
  for (const auto& [uid, participant] : m_participants) participant->forgetLastFrame();
}

int ParticipantManager::GetLastRequestedStreamType(uint32_t uid, int& timesInARow) {
  const LockedParticipant participant = LockParameters(uid);
  timesInARow = participant ? participant->requestsInARow : 0;
  return participant ? participant->lastRequestedStream : -1;
}

void ParticipantManager::SetRequestedStreamType(uint32_t uid, media::VideoStreamType type) {
  const LockedParticipant participant = LockParameters(uid);
  if (!participant) return;
  if (participant->lastRequestedStream == type) {
    ++participant->requestsInARow;
    return;
  }
  participant->lastRequestedStream = type;
  participant->requestsInARow = 1;
  pipelineTrace(kTraceWarning, "[MYDEBUG] set wanted stream %s for %u",
                type == media::kLargeStream ? "master" : "small", uid);
}

// --- All users

ParticipantManager::Users ParticipantManager::usersThat(bool (*matches)(const Participant&)) {
  std::scoped_lock hold(m_lock);
  Users users;
  for (const auto& [uid, participant] : m_participants) {
    if (matches(*participant)) users.push_back(uid);
  }
  return users;
}

ParticipantManager::Users ParticipantManager::GetRemoteParticipantList() {
  return usersThat([](const Participant& user) { return user.uid != kLocalUid; });
}

ParticipantManager::Users ParticipantManager::GetOnlineRemoteParticipantList() {
  return usersThat([](const Participant& user) { return user.uid != kLocalUid && user.lastVideoMs != 0; });
}

ParticipantManager::Users ParticipantManager::GetInvisibleParticipantList() {
  return usersThat([](const Participant& user) { return !user.boundView; });
}

bool ParticipantManager::hasPipelines() {
  return !usersThat([](const Participant& user) { return user.pipeline != nullptr; }).empty();
}

}  // namespace vocta
