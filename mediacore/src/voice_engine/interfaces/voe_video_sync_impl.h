#pragma once

#include <atomic>

#include "voice_engine/interfaces/voe_video_sync.h"
#include "voice_engine/shared_data.h"

namespace VoctaRTC {

class VoEVideoSyncImpl final : public EngineInterface<VoEVideoSync> {
 public:
  using EngineInterface::EngineInterface;

  int GetPlayoutBufferSize(int& buffer_ms) override;
  int SetMinimumPlayoutDelay(uint32_t uid, int delay_ms) override;
  int SetInitialPlayoutDelay(uint32_t uid, int delay_ms) override;
  int GetDelayEstimate(uint32_t uid, int* jitter_delay_ms, int* playout_delay_ms) override;
  int GetLeastRequiredDelayMs(uint32_t uid) override;
  int SetInitTimestamp(uint32_t uid, uint32_t timestamp) override;
  int SetInitSequenceNumber(uint32_t uid, int16_t sequence_number) override;
  int GetPlayoutTimestamp(uint32_t uid, uint32_t& timestamp) override;
  int GetNTP(uint32_t uid, uint32_t& seconds, uint32_t& fraction) override;
  int GetLastReceivedTimestamp(uint32_t uid, uint32_t& timestamp) override;
  int GetLastReceivedTimeMs(uint32_t uid, int64_t& time_ms) override;
  void RequestFileRestart() override { wants_file_restart_ = true; }
  bool TakeFileRestartRequest() override { return wants_file_restart_.exchange(false); }

 private:
  std::atomic<bool> wants_file_restart_ = false;
};

}  // namespace VoctaRTC
