#include "video_engine/receive/vie_sync_module.h"

#include "common_video/video_mode.h"
#include "video_engine/video_trace.h"

namespace VoctaRTC {
namespace {

constexpr ViETrace trace;
constexpr int kIntervalMs = 1000;
// An empty jitter buffer is waited out for some rounds; then the device's delay counts, and at last none.
constexpr int kRoundsToWait = 2;
constexpr int kRoundsWithDeviceDelay = 4;
constexpr int kStepsToTarget = 8;

}  // namespace

int ViESyncModule::ConfigureSync(uint32_t uid, VoEVideoSync* voice) {
  std::scoped_lock hold(lock_);
  voice_ = voice;
  users_.try_emplace(uid);
  return 0;
}

int ViESyncModule::RemoveUser(uint32_t uid) {
  std::scoped_lock hold(lock_);
  users_.erase(uid);
  return 0;
}

int ViESyncModule::EnableAvSync(bool enable) {
  is_enabled_ = enable;
  return 0;
}

int32_t ViESyncModule::TimeUntilNextProcess() {
  return static_cast<int32_t>(kIntervalMs - (TickTime::Milliseconds() - last_process_ms_));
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
  const bool is_evp = g_tv_fec;
  if (!is_enabled_) {
    if (is_evp) callback_->SetVideoMinimumDelay(uid, 0);
    return;
  }
  const int video_delay_ms = callback_->GetVideoDelayInMs(uid);
  trace(kTraceDebugInfo, "Video delay (JB + decoder) is %d ms", video_delay_ms);
  int jitter_delay_ms = 0, playout_delay_ms = 0;
  if (voice_->GetDelayEstimate(uid, &jitter_delay_ms, &playout_delay_ms) != 0) {
    return trace(kTraceStream, "%s: VE_GetDelayEstimate error for user %d", __func__, uid);
  }
  if (jitter_delay_ms != 0) {
    user.rounds_without_voice = 0;
  } else if (!is_evp || ++user.rounds_without_voice <= kRoundsToWait) {
    return;
  }

  const int audio_delay_ms =
      user.rounds_without_voice <= kRoundsWithDeviceDelay ? jitter_delay_ms + playout_delay_ms : 0;
  is_evp ? FollowSmoothedDelay(uid, user, audio_delay_ms)
         : ApproachDelay(uid, video_delay_ms, audio_delay_ms);
}

// It rises faster than it falls.
void ViESyncModule::FollowSmoothedDelay(uint32_t uid, UserSync& user, int audio_delay_ms) {
  const auto before = static_cast<float>(user.smoothed_audio_delay_ms);
  const auto now = static_cast<float>(audio_delay_ms);
  user.smoothed_audio_delay_ms =
      static_cast<int>(now > before ? 0.7f * before + 0.3f * now : 0.8f * before + 0.2f * now);
  callback_->SetVideoMinimumDelay(uid, user.smoothed_audio_delay_ms);
}

void ViESyncModule::ApproachDelay(uint32_t uid, int video_delay_ms, int audio_delay_ms) {
  constexpr int kNoTarget = -1;
  const int difference_ms = video_delay_ms - audio_delay_ms;
  const int target_ms = video_delay_ms - difference_ms / kStepsToTarget;
  trace(kTraceDebugInfo, "Set delay current(a=%d v=%d rel=%d) target(a=%d v=%d)", audio_delay_ms,
        video_delay_ms, difference_ms, kNoTarget, target_ms);
  if (target_ms != kNoTarget) callback_->SetVideoMinimumDelay(uid, target_ms);
}

}  // namespace VoctaRTC
