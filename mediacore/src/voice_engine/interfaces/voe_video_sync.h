#pragma once

#include <cstdint>

namespace VoctaRTC {

class AudioEngine;

// What keeps a remote user's picture in step with the voice. Operations return 0, or -1 when they fail, as
// for a user who sent nothing yet.
class VoEVideoSync {
 public:
  // Returns null for null.
  static VoEVideoSync* GetInterface(AudioEngine* engine);
  virtual int Release() = 0;

  virtual int GetPlayoutBufferSize(int& buffer_ms) = 0;
  virtual int SetMinimumPlayoutDelay(uint32_t uid, int delay_ms) = 0;
  virtual int SetInitialPlayoutDelay(uint32_t uid, int delay_ms) = 0;
  // Tells the delay in the jitter buffer and, unless `playout_delay_ms` is null, that in the codec and the
  // device.
  virtual int GetDelayEstimate(uint32_t uid, int* jitter_delay_ms, int* playout_delay_ms) = 0;

  // Not supported: returns -1.
  virtual int GetLeastRequiredDelayMs(uint32_t uid) = 0;
  virtual int SetInitTimestamp(uint32_t uid, uint32_t timestamp) = 0;
  virtual int SetInitSequenceNumber(uint32_t uid, int16_t sequence_number) = 0;

  virtual int GetPlayoutTimestamp(uint32_t uid, uint32_t& timestamp) = 0;
  virtual int GetNTP(uint32_t uid, uint32_t& seconds, uint32_t& fraction) = 0;
  virtual int GetLastReceivedTimestamp(uint32_t uid, uint32_t& timestamp) = 0;
  virtual int GetLastReceivedTimeMs(uint32_t uid, int64_t& time_ms) = 0;

  // Lets the file that replaces the microphone (ChEBase::StartFileAsInput) begin again with the next packet.
  virtual void RequestFileRestart() = 0;
  // Returns true once after a request, for the caller that carries it out.
  virtual bool TakeFileRestartRequest() = 0;

 protected:
  ~VoEVideoSync() = default;
};

}  // namespace VoctaRTC
