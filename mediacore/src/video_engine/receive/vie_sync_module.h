#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

#include "system_wrappers/threads/module.h"
#include "system_wrappers/tick_time.h"
#include "voice_engine/interfaces/voe_video_sync.h"

namespace VoctaRTC {

// Called on the process thread, under the sync module's lock.
class ViEDelaySyncCallback {
 public:
  virtual int GetVideoDelayInMs(uint32_t uid) = 0;
  virtual int SetVideoMinimumDelay(uint32_t uid, int delay_ms) = 0;
  virtual std::vector<uint32_t> GetRemoteUserListForSync() = 0;

 protected:
  ~ViEDelaySyncCallback() = default;
};

// Once a second, moves each remote user's video delay towards the delay of that user's voice.
class ViESyncModule final : public Module {
 public:
  // Both are lent. Without either it does nothing.
  ViESyncModule(ViEDelaySyncCallback* callback, VoEVideoSync* voice) : callback_(callback), voice_(voice) {}

  int ConfigureSync(uint32_t uid, VoEVideoSync* voice);
  // A user whom the callback still lists begins anew.
  int RemoveUser(uint32_t uid);
  // On at first.
  int EnableAvSync(bool enable);

  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

 private:
  struct UserSync {
    int smoothed_audio_delay_ms = 0;
    int rounds_without_voice = 0;
  };

  void ProcessOneUserSync(uint32_t uid, UserSync& user);
  void FollowSmoothedDelay(uint32_t uid, UserSync& user, int audio_delay_ms);
  void ApproachDelay(uint32_t uid, int video_delay_ms, int audio_delay_ms);

  ViEDelaySyncCallback* const callback_;
  std::atomic<bool> is_enabled_ = true;
  std::atomic<int64_t> last_process_ms_ = TickTime::Milliseconds();

  std::mutex lock_;
  VoEVideoSync* voice_;
  std::map<uint32_t, UserSync> users_;
};

}  // namespace VoctaRTC
