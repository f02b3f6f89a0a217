#include "video_engine/receive/vie_sync_module.h"

#include <algorithm>

#include "common_video/video_mode.h"
#include "video_engine/video_trace.h"

namespace VoctaRTC {
namespace {

constexpr ViETrace trace;
constexpr int kIntervalMs = 1000;
constexpr int kShortIntervalMs = 100;
// An empty jitter buffer is waited out for some rounds; then the device's delay counts, and at last none.
constexpr int kRoundsToWait = 2;
constexpr int kRoundsWithDeviceDelay = 4;

}  // namespace

int ViESyncModule::ConfigureSync(uint32_t uid, VoEVideoSync* voice) {
  std::scoped_lock hold(lock_);
  voice_ = voice;
  users_.try_emplace(uid);
  return 0;
}

int ViESyncModule::RemoveUser(uint32_t uid) {
  std::scoped_lock hold(lock_);
  if (const auto user = users_.find(uid); user != users_.end()) {
    user->second = {.least_delay_ms = user->second.least_delay_ms};
  }
  return 0;
}

int ViESyncModule::EnableAvSync(bool enable) {
  is_enabled_ = enable;
  return 0;
}

int ViESyncModule::SetLeastVideoDelay(uint32_t uid, int delay_ms) {
  std::scoped_lock hold(lock_);
  UserSync& user = users_[uid];
  user.least_delay_ms = delay_ms;
  if (g_tv_fec) return callback_->SetVideoMinimumDelay(uid, delay_ms);
  often_until_ms_ = TickTime::Milliseconds() + kIntervalMs;
  return FollowDelay(uid, user);
}

int32_t ViESyncModule::TimeUntilNextProcess() {
  const int64_t now_ms = TickTime::Milliseconds();
  const int interval_ms = now_ms < often_until_ms_ ? kShortIntervalMs : kIntervalMs;
  return static_cast<int32_t>(interval_ms - (now_ms - last_process_ms_));
}

int32_t ViESyncModule::Process() {
  std::scoped_lock hold(lock_);
  last_process_ms_ = TickTime::Milliseconds();
  if (!voice_ || !callback_) {
    trace(kTraceError, "Sync module process alive but sync interface or callback not registered");
    return 0;
  }
  for (const uint32_t uid : callback_->GetRemoteUserListForSync()) users_.try_emplace(uid);
  for (auto& [uid, user] : users_) ProcessOneUserSync(uid, user);
  return 0;
}

void ViESyncModule::ProcessOneUserSync(uint32_t uid, UserSync& user) {
  if (!g_tv_fec) {
    FollowDelay(uid, user);
    return;
  }
  if (!is_enabled_) {
    callback_->SetVideoMinimumDelay(uid, 0);
    return;
  }
  GetVideoDelay(uid);  // for the log
  int jitter_delay_ms = 0, playout_delay_ms = 0;
  if (!GetVoiceDelay(uid, jitter_delay_ms, playout_delay_ms)) return;
  if (jitter_delay_ms != 0) {
    user.rounds_without_voice = 0;
  } else if (++user.rounds_without_voice <= kRoundsToWait) {
    return;
  }
  FollowSmoothedDelay(
      uid, user,
      user.rounds_without_voice <= kRoundsWithDeviceDelay ? jitter_delay_ms + playout_delay_ms : 0);
}

int ViESyncModule::GetVideoDelay(uint32_t uid) {
  const int delay_ms = callback_->GetVideoDelayInMs(uid);
  trace(kTraceDebugInfo, "Video delay (JB + decoder) is %d ms", delay_ms);
  return delay_ms;
}

bool ViESyncModule::GetVoiceDelay(uint32_t uid, int& jitter_delay_ms, int& playout_delay_ms) {
  if (voice_ && voice_->GetDelayEstimate(uid, &jitter_delay_ms, &playout_delay_ms) == 0) return true;
  trace(kTraceStream, "%s: VE_GetDelayEstimate error for user %d", __func__, uid);
  return false;
}

// The smoothed delay rises faster than it falls.
void ViESyncModule::FollowSmoothedDelay(uint32_t uid, UserSync& user, int audio_delay_ms) {
  const auto before = static_cast<float>(user.smoothed_audio_delay_ms);
  const auto now = static_cast<float>(audio_delay_ms);
  user.smoothed_audio_delay_ms =
      static_cast<int>(now > before ? 0.7f * before + 0.3f * now : 0.8f * before + 0.2f * now);
  callback_->SetVideoMinimumDelay(uid, user.smoothed_audio_delay_ms);
}

// Sets the delay at once: the voice of somebody who switches the camera on later is more than a second late
// by then. Only the first picture waits for nothing: the longer the others didn't wait, the more a delay
// looks like a stop.
int ViESyncModule::FollowDelay(uint32_t uid, UserSync& user) {
  const int video_delay_ms = GetVideoDelay(uid);
  if (video_delay_ms == 0) return 0;
  int jitter_delay_ms = 0, playout_delay_ms = 0;
  if (is_enabled_) GetVoiceDelay(uid, jitter_delay_ms, playout_delay_ms);
  // The least delay may stem from an earlier broadcast.
  const std::optional<int> least_delay_ms = IsLiveBroadcasting() ? user.least_delay_ms : std::nullopt;
  if (jitter_delay_ms == 0 && !least_delay_ms) return 0;
  const int delay_ms = std::max(least_delay_ms.value_or(0), jitter_delay_ms);
  const int target_ms = delay_ms + playout_delay_ms;
  trace(kTraceDebugInfo, "Set delay current(a=%d v=%d rel=%d) target(a=%d v=%d)",
        jitter_delay_ms + playout_delay_ms, video_delay_ms, video_delay_ms - target_ms, -1, target_ms);
  return callback_->SetVideoMinimumDelay(uid, target_ms);
}

}  // namespace VoctaRTC
