#include "video_engine/statistics/stream_selector.h"

#include <algorithm>

#include "common_video/video_mode.h"
#include "video_engine/participants/participant_manager.h"

namespace vocta::media {

using VoctaRTC::g_tv_fec;

namespace {

constexpr size_t kMaxUsersOfLayout = 3;
constexpr int kSmallViewSide = 280;

constexpr size_t kKeptVerdicts = 6;
constexpr size_t kJudgedVerdicts = 5;
constexpr int64_t kHoldDownMs = 42000;

std::optional<VideoStreamType> streamByLayout(uint32_t uid) {
  const int layout = gParticipantsManager.GetLayoutType();
  if (layout == ParticipantManager::kLayoutMediumStreams) return kMediumStream;
  if (layout == ParticipantManager::kLayoutSmallStreams) return kSmallStream;
  PictureSize view;
  gParticipantsManager.GetWindowSize(uid, view);
  if ((layout != 0 && layout != 1) || !view.IsSet()) return std::nullopt;
  return std::min(view.width, view.height) < kSmallViewSide ? kSmallStream : kLargeStream;
}

bool isGoodReception(const IVideoListener::RemoteVideoStat& record) {
  const uint32_t sentFrames =
      record.maxFrameNumber >= record.minFrameNumber ? record.maxFrameNumber - record.minFrameNumber + 1 : 0;
  if (record.bytes < 10 || sentFrames == 0) return false;
  if (static_cast<float>(record.decodedFrames) / static_cast<float>(sentFrames) < 0.2f) return false;
  return record.lossPercentAfterFec < (record.decodedFrames >= 4 ? 43 : 36);
}

// Adds the verdict, and says which stream the user should change to.
std::optional<VideoStreamType> judge(Participant& user, bool isGood, bool hasOthers, int64_t nowMs) {
  std::deque<bool>& verdicts = user.receptionWasGood;
  verdicts.push_back(isGood);
  if (verdicts.size() > kKeptVerdicts) verdicts.pop_front();
  if (verdicts.size() < kJudgedVerdicts) return std::nullopt;

  const bool isHeldDown = user.lowStreamSinceMs > 0;
  if (std::count(verdicts.end() - kJudgedVerdicts, verdicts.end(), true) <= 1) {
    if (!hasOthers || isHeldDown) return std::nullopt;
    user.lowStreamSinceMs = nowMs;
    return kSmallStream;
  }
  const bool hasRecovered = std::ranges::count(verdicts, true) == kKeptVerdicts && isHeldDown &&
                            nowMs - user.lowStreamSinceMs > kHoldDownMs;
  if (!hasRecovered) return std::nullopt;
  user.lowStreamSinceMs = Participant::kUnknown;
  return user.lastRequestedStream == kSmallStream ? std::nullopt : std::optional(kLargeStream);
}

}  // namespace

void StreamSelector::checkLayoutAndAssignStreams() {
  const std::vector<uint32_t> users = gParticipantsManager.GetOnlineRemoteParticipantList();
  m_usersInLayout = users.size();
  if (!g_tv_fec || (!m_fewParties && users.size() > kMaxUsersOfLayout)) return;
  for (const uint32_t uid : users) {
    const std::optional<VideoStreamType> stream = users.size() == 1 ? kLargeStream : streamByLayout(uid);
    if (stream) switchStream(uid, *stream, false);
  }
}

void StreamSelector::remoteUserNetAnalyze(std::span<const IVideoListener::RemoteVideoStat> records,
                                          int64_t nowMs) {
  if (!g_tv_fec) return;
  const bool hasOthers = gParticipantsManager.getRemoteParticipants() >= 2;
  for (const IVideoListener::RemoteVideoStat& record : records) {
    LockedParticipant participant = gParticipantsManager.LockParameters(record.uid);
    if (!participant || nowMs - participant->lastVideoMs > Participant::kSilenceMs) continue;
    const std::optional<VideoStreamType> stream =
        judge(*participant, isGoodReception(record), hasOthers, nowMs);
    participant.UnlockParameters();
    if (stream) switchStream(record.uid, *stream, true);
  }
  // When somebody's video has ended, the last user is seen large again.
  if (gParticipantsManager.GetOnlineRemoteParticipantList().size() < m_usersInLayout)
    checkLayoutAndAssignStreams();
}

int StreamSelector::switchStream(uint32_t uid, VideoStreamType type, bool fromNetOb) {
  LockedParticipant participant = gParticipantsManager.LockParameters(uid);
  const int current = participant ? participant->currentStream : Participant::kUnknown;
  const int requested = participant ? participant->lastRequestedStream : Participant::kUnknown;
  const bool isHeldDown = participant && participant->lowStreamSinceMs != Participant::kUnknown;
  participant.UnlockParameters();
  videoTrace(kTraceInfo, "switchStream (%u): current %d lastRequested %d newRequested %d", uid, current,
             requested, type);
  if (current == type && requested == type) return 0;

  if (!fromNetOb && g_tv_fec && isHeldDown) {
    videoTrace(kTraceInfo, "switchStream (uid %u fromNetOb %d): overwrite by netOb, not to switch to %d", uid,
               fromNetOb, type);
  } else if (IVideoListener* const listener = m_context.listener()) {
    listener->switchVideoStream(uid, type);
    videoTrace(kTraceInfo, "switchStream (uid %u fromNetOb %d): switch to %d", uid, fromNetOb, type);
  } else {
    return 0;
  }
  if (!fromNetOb) gParticipantsManager.SetRequestedStreamType(uid, type);
  return 0;
}

}  // namespace vocta::media
