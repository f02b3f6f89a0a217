#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <tuple>

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "voice_engine/shared/application_hooks.h"
#include "voice_engine/shared/statistics.h"
#include "voice_engine/shared/voice_callbacks.h"

namespace VoctaRTC {

// Receives, buffers and decodes the voice of one remote user. Not thread-safe. Unless stated otherwise,
// results are 0, or -1 on failure.
class AudioPlayer {
 public:
  AudioPlayer(uint32_t uid, Statistics& engine);

  // The statistics hear of each pull, and every two seconds how the voice arrived. Null takes them away.
  void SetJitterStatistics(ChENetEQ* statistics) { neteq_ = statistics; }

  // The payload type decides on the decoder. Bit 7 marks the second encoder. Returns 1 when the payload came
  // too late. While nobody pulls it is dropped: once the loudspeaker is back, all would be heard that much
  // later.
  int PushPayload(std::span<const uint8_t> payload, int payload_type, uint32_t timestamp,
                  uint16_t sequence_number);
  // Fills the frame with the next 10 ms at its sample rate, whatever happens. Fails when the jitter buffer
  // can't be asked.
  int PullFrame(AudioFrame& frame);
  // To be asked before a pull. Returns true when nothing has come for more than 15 seconds, or nobody has
  // pulled for more than one: the loudspeaker was away, or the machine has slept. The jitter buffer knows
  // nothing of that time, and would play all that follows so much later.
  bool Expire() const;
  // Whether a payload shows that the user has left and come back, and counts from the beginning again.
  bool IsFromNewCall(uint32_t timestamp) const;

  // `level` is the byte of the voice packet.
  void SetBackgroundNoise(uint8_t level) { background_noise_ = level; }
  // Returns the noise as a factor, which is 1 for byte 1.
  float GetBackgroundNoise() const;

  int GetReceiveCodec(CodecInst& codec) const { return coding_->ReceiveCodec(&codec); }
  int PlayoutTSNir(uint32_t& timestamp) { return coding_->PlayoutTimestamp(&timestamp); }
  int GetJitterBufferDelayMs() const { return mean_delay_ms_; }
  // How much the codec adds to the jitter buffer's delay.
  int GetCodecDelayMs() const { return coding_->CodecDelayMs(); }
  int64_t GetLastReceivedTimeMs() const { return last_received_ms_; }

  // See AudioCodingModule.
  int PullRecapState(uint8_t* available) { return coding_->PullRecapArray(available); }
  int SetRecapFunctionEnable(bool enable) { return coding_->SetRecapFunctionEnable(enable); }
  int StartRecapPlaying() { return coding_->StartRecapPlaying(); }
  int StopRecapPlaying() { return coding_->StopRecapPlaying(); }
  int SetBweEnable(bool enable) { return coding_->SetBweEnable(enable); }
  int SetMaximumPlayoutDelay(int ms) { return coding_->SetMaximumPlayoutDelay(ms); }
  int SetMinimumPlayoutDelay(int ms) { return coding_->SetMinimumPlayoutDelay(ms); }
  int SetInitialPlayoutDelay(int ms) { return coding_->SetInitialPlayoutDelay(ms); }
  int SetAudioRouting(int routing) { return coding_->SetAudioRouting(routing); }
  int SetExternalJitterInfo(int ms, bool flagged) { return coding_->SetExternalJitterInfo(ms, flagged); }
  int SetDtxMode(DtxModes mode) { return coding_->SetDtxMode(mode); }
  // Called for each packet; only changes are passed on.
  int SetOriginalPackSize(int samples, int frames, int interleave);

 private:
  // The jitter buffer's depth between two reports, in timestamps.
  struct Period {
    int pulls = 0;
    uint32_t max_depth = 0;
    uint32_t depth_count = 0;
    uint64_t depth_sum = 0;
  };

  int InitializeDecoder(int payload_type);
  bool MeasureDepth();
  void Report(int frequency);

  const uint32_t uid_;
  Statistics& engine_;
  ICMFilePtr file_;
  const std::unique_ptr<AudioCodingModule> coding_;
  ChENetEQ* neteq_ = nullptr;

  int64_t last_received_ms_;
  uint32_t last_timestamp_ = 0;
  int64_t last_pull_ms_ = last_received_ms_;
  int pushes_since_pull_ = 0;
  uint8_t background_noise_ = 0;
  std::tuple<int, int, int> pack_size_ = {0, 1, 0};
  Period period_;
  int mean_delay_ms_ = 0;
};

}  // namespace VoctaRTC
