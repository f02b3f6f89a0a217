#pragma once

#include <cstdint>
#include <memory>

#include "modules/audio_coding/neteq/neteq.h"

namespace VoctaRTC {

class BufferLevelFilter;
class DecoderDatabase;
class DelayManager;
class PacketBuffer;
struct Packet;

constexpr bool IsComfortNoise(Modes mode) {
  return mode == kModeComfortNoise || mode == kModeCodecComfortNoise;
}
// Whether the block was made by a time stretch that succeeded.
constexpr bool IsTimeStretch(Modes mode) {
  return mode == kModeAccelerated || mode == kModeAcceleratedLowEnergy || mode == kModePreemptiveExpanded ||
         mode == kModePreemptiveExpandedLowEnergy;
}

// Decides how the next 10 ms are made, and keeps what the buffer holds near the delay manager's target.
class DecisionLogic {
 public:
  enum CngState : int { kCngOff = 0, kCngRfc3389On = 1, kCngInternalOn = 2 };

  // How the buffer is measured while the sender leaves out silence (DTX mode 2): by timestamps, since packets
  // may repeat a sequence number. The system's own codecs are also waited for longer.
  enum Dtx2BufferMode : int { kDtx2Unset = 0, kDtx2OtherCodec = 1, kDtx2OwnCodec = 2 };

  // What the decision rests on.
  struct Situation {
    const SyncBuffer& sync_buffer;
    int samples_left;           // to be played, without those that the next sound is blended with
    int decoder_frame_length;   // samples
    const Packet* next_packet;  // null when none waits
    Modes last_mode;
    bool play_dtmf;
  };

  // Returns null for an unknown mode. What is passed must outlive the object.
  static std::unique_ptr<DecisionLogic> Create(int sample_rate_hz, int output_size_samples,
                                               NetEqPlayoutMode mode, DecoderDatabase& decoders,
                                               const PacketBuffer& packet_buffer, DelayManager& delay_manager,
                                               BufferLevelFilter& buffer_level_filter);
  DecisionLogic(NetEqPlayoutMode mode, DecoderDatabase& decoders, const PacketBuffer& packet_buffer,
                DelayManager& delay_manager, BufferLevelFilter& buffer_level_filter);
  virtual ~DecisionLogic() = default;

  // To be called when playing goes on at another packet.
  void SoftReset();
  void SetSampleRate(int sample_rate_hz, int output_size_samples);

  // `reset_decoder` is set when there was a long pause, and left alone otherwise.
  Operations GetDecision(const Situation& situation, bool* reset_decoder);
  // Tells of what was decided in the end.
  void ExpandDecision(Operations operation);

  NetEqPlayoutMode playout_mode() const { return playout_mode_; }
  CngState cng_state() const { return cng_state_; }
  void set_cng_off() { cng_state_ = kCngOff; }
  // Samples played since the last packet, by which playing is ahead of the sync buffer's end.
  int32_t generated_noise_samples() const { return generated_noise_samples_; }
  // The sum wraps as the timestamps do that it's added to.
  void AddGeneratedNoise(int32_t samples);
  void ClearGeneratedNoise() { generated_noise_samples_ = 0; }
  int32_t packet_length_samples() const { return packet_length_samples_; }
  void set_packet_length_samples(int32_t samples) { packet_length_samples_ = samples; }

  // These tell what a time stretch has removed: the samples before it, less the samples after it.
  void StartTimeScale(int samples_available);
  void AddSampleMemory(int samples) { sample_memory_ += samples; }

  void set_dtx2_buffer_mode(Dtx2BufferMode mode) { dtx2_buffer_mode_ = mode; }
  // The timestamp of the next sample to be played.
  void set_reference_timestamp(uint32_t timestamp) { reference_timestamp_ = timestamp; }
  // Whether the buffer's level counts during comfort noise, as it does when speech waits.
  void set_filter_during_cng(bool filter) { filter_during_cng_ = filter; }

 protected:
  virtual Operations GetDecisionSpecialized(const Situation& situation, bool* reset_decoder) = 0;

  // Samples that wait in both buffers, of which the packets hold `packet_samples`.
  int BufferedSamples(const Situation& situation, int packet_samples) const;
  // How far playing, with what was generated, is past the packet's start. Negative before it.
  int32_t PlayedPast(const Situation& situation) const;

  DecoderDatabase& decoders_;
  const PacketBuffer& packet_buffer_;
  DelayManager& delay_manager_;
  BufferLevelFilter& buffer_level_filter_;
  const NetEqPlayoutMode playout_mode_;

  int32_t fs_mult_ = 1;
  int32_t output_size_samples_ = 80;
  CngState cng_state_ = kCngOff;
  int32_t generated_noise_samples_ = 0;
  int32_t packet_length_samples_ = 0;
  int32_t time_scale_hold_off_;  // output blocks until the next stretch
  int32_t consecutive_expands_ = 0;
  int32_t expand_decisions_ = 0;  // in a row, by the rules alone
  Dtx2BufferMode dtx2_buffer_mode_ = kDtx2Unset;

 private:
  void FilterBufferLevel(int buffer_size_samples, Modes last_mode);

  int32_t sample_memory_ = 0;
  bool previous_time_scale_ = false;
  uint32_t reference_timestamp_ = 0;
  bool filter_during_cng_ = true;
};

// Decides for speech, in the modes for playing and for streaming.
class DecisionLogicNormal : public DecisionLogic {
 public:
  using DecisionLogic::DecisionLogic;

 private:
  Operations GetDecisionSpecialized(const Situation& situation, bool* reset_decoder) override;
  Operations NoPacket(bool play_dtmf) const;
  Operations CngOperation(const Situation& situation);
  bool ShortenNoise(Situation situation);
  Operations ExpectedPacketAvailable(const Situation& situation) const;
  Operations FuturePacketAvailable(const Situation& situation);
  Operations DuringComfortNoise(const Situation& situation, int buffered_samples);
  int64_t OptimalSamples() const;

  // Whether the packet, which starts `leap` samples later than expected, is still waited for.
  bool KeepWaiting(uint32_t leap) const;
  bool ReinitAfterExpands(uint32_t leap) const;
  bool MaxWaitForPacket() const;
  bool PacketTooEarly(uint32_t leap) const;
  bool UnderTargetLevel() const;
};

// Decides for modems, whose signal must be neither stretched nor concealed by speech.
class DecisionLogicFax : public DecisionLogic {
 public:
  using DecisionLogic::DecisionLogic;

 private:
  Operations GetDecisionSpecialized(const Situation& situation, bool* reset_decoder) override;
};

}  // namespace VoctaRTC
