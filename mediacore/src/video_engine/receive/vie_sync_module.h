#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "system_wrappers/threads/module.h"
#include "system_wrappers/tick_time.h"
#include "voice_engine/interfaces/voe_video_sync.h"

namespace VoctaRTC {

// Called under the sync module's lock: on the process thread, and by SetLeastVideoDelay.
class ViEDelaySyncCallback {
 public:
  virtual int GetVideoDelayInMs(uint32_t uid) = 0;
  virtual int SetVideoMinimumDelay(uint32_t uid, int delay_ms) = 0;
  virtual std::vector<uint32_t> GetRemoteUserListForSync() = 0;

 protected:
  ~ViEDelaySyncCallback() = default;
};

// Makes each remote user's pictures as late as that user's voice. It looks at the voices once a second, and
// more often while a broadcaster's first picture may come.
class ViESyncModule final : public Module {
 public:
  // Both are lent. Without either it does nothing.
  ViESyncModule(ViEDelaySyncCallback* callback, VoEVideoSync* voice) : callback_(callback), voice_(voice) {}

  int ConfigureSync(uint32_t uid, VoEVideoSync* voice);
  // Forgets how late the voice was. The least delay stays, for the user's video may only be off for a while.
  int RemoveUser(uint32_t uid);
  // The synchronisation is on at first.
  int EnableAvSync(bool enable);
  // Sets the delay that the pictures of a broadcast need for themselves, with or without a voice.
  int SetLeastVideoDelay(uint32_t uid, int delay_ms);

  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

 private:
  struct UserSync {
    std::optional<int> least_delay_ms = {};  // in a broadcast
    int smoothed_audio_delay_ms = 0;
    int rounds_without_voice = 0;
  };

  void ProcessOneUserSync(uint32_t uid, UserSync& user);
  void FollowSmoothedDelay(uint32_t uid, UserSync& user, int audio_delay_ms);
  // Used in the standard mode.
  int FollowDelay(uint32_t uid, UserSync& user);
  int GetVideoDelay(uint32_t uid);
  bool GetVoiceDelay(uint32_t uid, int& jitter_delay_ms, int& playout_delay_ms);

  ViEDelaySyncCallback* const callback_;
  std::atomic<bool> is_enabled_ = true;
  std::atomic<int64_t> last_process_ms_ = TickTime::Milliseconds();
  std::atomic<int64_t> often_until_ms_ = 0;

  std::mutex lock_;
  VoEVideoSync* voice_;
  std::map<uint32_t, UserSync> users_;
};

}  // namespace VoctaRTC
