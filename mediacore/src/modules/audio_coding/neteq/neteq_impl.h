#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/neteq/buffers/aac_output.h"
#include "modules/audio_coding/neteq/buffers/decoder_database.h"
#include "modules/audio_coding/neteq/buffers/dtmf_buffer.h"
#include "modules/audio_coding/neteq/buffers/lbr_stream.h"
#include "modules/audio_coding/neteq/buffers/packet_buffer.h"
#include "modules/audio_coding/neteq/control/arrival_history.h"
#include "modules/audio_coding/neteq/control/buffer_level_filter.h"
#include "modules/audio_coding/neteq/control/decision_logic.h"
#include "modules/audio_coding/neteq/control/delay_manager.h"
#include "modules/audio_coding/neteq/control/external_jitter.h"
#include "modules/audio_coding/neteq/control/post_decode_vad.h"
#include "modules/audio_coding/neteq/control/timestamp_scaler.h"
#include "modules/audio_coding/neteq/neteq.h"
#include "modules/audio_coding/neteq/operations/dtmf_tone_generator.h"
#include "modules/audio_coding/neteq/operations/local_cng.h"
#include "modules/audio_coding/neteq/operations/random_vector.h"
#include "modules/audio_coding/neteq/operations/signal_path.h"
#include "modules/audio_coding/neteq/statistics/rtcp.h"
#include "modules/audio_coding/neteq/statistics/statistics_calculator.h"

namespace VoctaRTC {

// The parts work without locks: each public operation holds the one lock throughout.
//
// Sound passes the packet buffer, the decoder, one operation (normal, merge, expand ...) and the sync buffer,
// whose end timestamp is that of the sound to be decoded next. Internally, timestamps count output samples.
class NetEqImpl final : public NetEq {
 public:
  NetEqImpl(const Config& config, Clock& clock, RecapFactory recap_factory);
  ~NetEqImpl() override;

  int InsertPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                   uint32_t receive_timestamp) override;
  int InsertSyncPacket(const RTPHeader& header, uint32_t receive_timestamp) override;
  int GetAudio(std::span<int16_t> output, int* samples_per_channel, int* num_channels,
               NetEqOutputType* type) override;

  int RegisterPayloadType(NetEqDecoder codec, uint8_t payload_type) override;
  int RegisterExternalDecoder(AudioDecoder* decoder, NetEqDecoder codec, uint8_t payload_type) override;
  int RemovePayloadType(uint8_t payload_type) override;

  bool SetMinimumDelay(int delay_ms) override;
  bool SetMaximumDelay(int delay_ms) override;
  bool SetAudioRouting(int routing) override;
  bool SetExternalJitterInfo(int jitter_ms, bool flagged) override;
  int LeastRequiredDelayMs() const override;
  int SetTargetDelay() override { return kNotImplemented; }
  int TargetDelay() override { return kNotImplemented; }
  int CurrentDelay() override { return kNotImplemented; }

  void SetPlayoutMode(NetEqPlayoutMode mode) override;
  NetEqPlayoutMode PlayoutMode() const override;

  int NetworkStatistics(NetEqNetworkStatistics* statistics) override;
  void WaitingTimes(std::vector<int>* waiting_times) override;
  void GetRtcpStatistics(RtcpStatistics* statistics) override;
  void GetRtcpStatisticsNoReset(RtcpStatistics* statistics) override;

  void EnableVad() override;
  void DisableVad() override;

  bool GetPlayoutTimestamp(uint32_t* timestamp) override;
  int SetTargetNumberOfChannels() override { return kNotImplemented; }
  int SetTargetSampleRate() override { return kNotImplemented; }

  int LastError() override;
  int LastDecoderError() override;

  void FlushBuffers() override;
  void PacketBufferStatistics(int* current_packets, int* max_packets) const override;
  int DecodedRtpInfo(int* sequence_number, uint32_t* timestamp) const override;

  int EnableRecap() override;
  int DisableRecap() override;
  int StartRecap() override;
  int StopRecap() override;
  int PullRecapArray(uint8_t* available) override;

  int GetNetEqSimpleStatus(int* packets, int* max_packets, int* frame_length, int* last_operation) override;
  int MaxMinTSInNetEQ(uint32_t* highest, uint32_t* lowest) override;
  int GetMaxMinSeqNumber(uint32_t* max, uint32_t* min) override;
  int GetMaxDelayInJitter(uint32_t* delay) override;
  int GetCodecDelayMs() override;

  bool SetOriginalPackSize(int pack_size_samples, int frames_per_packet, int header_field) override;
  int SetDtxMode(DtxModes mode) override;

  const SyncBuffer* sync_buffer_for_test() const override;

 private:
  void SetSampleRateAndChannels(int sample_rate_hz, size_t channels);
  void CreateDecisionLogic(NetEqPlayoutMode mode);
  int Fail(int error);

  // --- Insertion (neteq_insertion.cc) ---

  struct Arrival {
    const RTPHeader& header;
    std::span<const uint8_t> payload;
    uint32_t receive_timestamp;
    bool sync;

    bool low_bit_rate() const { return (header.payload_type & 0x80) != 0; }
    uint8_t payload_type() const { return header.payload_type & 0x7F; }
  };

  Error InsertPacketInternal(const Arrival& arrival);
  Error CheckSyncPacket(const RTPHeader& header) const;
  // Returns false for a frame that is known already.
  bool CountArrival(const Arrival& arrival);
  Packet MakePacket(const Arrival& arrival) const;
  void StartStream(const Packet& packet);
  Error Unpack(PacketList& packets);
  Error TakeDtmfEvents(PacketList& packets);
  Error Split(PacketList& packets);
  // Returns true if the buffer was flushed.
  bool Store(PacketList& packets);
  void FollowNextPacketsRate();
  void UpdateDelay(uint8_t payload_type, uint32_t timestamp, int packets_added);

  // Counts packets, for those who expect a sequence number.
  uint32_t FrameIndex(uint32_t timestamp) const { return timestamp / decoder_frame_length_; }
  // Whether the RTP timestamp lies before what is decoded next.
  bool IsExpired(uint32_t rtp_timestamp) const;

  // --- Playing (neteq_playout.cc). Results are 0, an Error, or below 0 a part's own error code. ---

  // What the next block is made by. packets_ then holds what is to be decoded for it.
  struct Decision {
    Operations operation = kOperationUndefined;
    std::optional<DtmfEvent> tone;  // to be heard in the block
  };

  int GetAudioInternal(std::span<int16_t> output, int* samples_per_channel, int* num_channels);
  // Returns false, with silence in the output, when there isn't enough to play.
  bool ReadBlock(std::span<int16_t> output);
  void EnsureOverlap();
  void ListenToDecoded(Operations operation);
  void LearnBackgroundNoise();
  void UpdateTimestamps();
  NetEqOutputType LastOutputType() const;

  int GetDecision(Decision* decision);
  void DiscardOldPackets();
  void SubstituteMissingPacket();
  void DescribeNextPacket();
  void DiscardStaleComfortNoise();
  void AdjustLevelDuringComfortNoise();
  // How many packets less than wanted are there.
  int BufferDeficit() const;
  // Returns false when there is nothing to go on with.
  bool Restart(Decision* decision);
  // How much more sound the operation needs, in samples of each channel; nothing when `left` in the sync
  // buffer is enough. The operation may change.
  std::optional<int> RequiredSamples(int left, Operations* operation);
  std::optional<int> RequiredToStretch(int left, Operations* operation);
  void TakePackets(int left, int required, Operations* operation);
  // Returns how long the packets are, in samples of each channel.
  int ExtractPackets(int required);
  bool NextPacketFollows(const Packet& packet) const;
  int DurationOf(const Packet& packet);

  // Decodes packets_ into decoded(). Without success, the operation becomes concealment.
  int Decode(Operations* operation);
  AudioDecoder* ActivateDecoder(uint8_t payload_type);
  int DecodeLoop(AudioDecoder& decoder);
  int DecodePacket(const Packet& packet, AudioDecoder& decoder, std::span<int16_t> free);

  // --- Operations (neteq_operations.cc) ---

  int MakeBlock(Decision* decision);
  int DoNormal();
  int DoMerge();
  int DoExpand();
  void CountExpanded(int samples);
  int DoAccelerate();
  void DropSilence();
  int DoPreemptiveExpand(int deficit_packets);
  bool InsertComfortNoise(int deficit_packets);
  int DoRfc3389Cng();
  int UpdateCngParameters();
  int DoCodecInternalCng();
  int DoDtmf(std::optional<DtmfEvent>* tone);
  int DtmfOverdub(const DtmfEvent& tone, std::span<int16_t> output);
  int GenerateTone(const DtmfEvent& tone, int samples, AudioMultiVector* output);
  int DoAlternativePlc(bool increase_timestamp);
  int DoRepetition(bool increase_timestamp);
  int Borrow();
  void ReturnBorrowed(int borrowed);
  int EndOperation();

  // The packet that is decoded next; null when none waits.
  const Packet* next_packet() const { return packet_buffer_.NextPacket(); }
  // Where playing is, with the noise or concealment made since the last packet.
  uint32_t played_timestamp() const;
  // Samples of each channel to be played, without those that the next sound blends into.
  int samples_left() const;
  int Milliseconds(int ms) const { return sample_rate_hz_ / 1000 * ms; }  // in samples of each channel
  int output_size() const { return Milliseconds(10); }
  int FadeLength() const { return sample_rate_hz_ / 400; }  // 2.5 ms
  bool PlaysComfortNoise() const { return IsComfortNoise(last_mode_); }
  std::span<int16_t> decoded() { return std::span(decoded_buffer_).first(decoded_length_); }
  int decoded_per_channel() const { return decoded_length_ / static_cast<int>(path_->channels()); }

  mutable std::mutex lock_;
  const Config config_;
  const RecapFactory recap_factory_;

  DecoderDatabase decoders_;
  TimestampScaler timestamp_scaler_{decoders_};
  PacketBuffer packet_buffer_;
  LbrStream lbr_stream_;
  DtmfBuffer dtmf_buffer_;
  DtmfToneGenerator dtmf_tone_generator_;

  DelayManager delay_manager_;
  BufferLevelFilter buffer_level_filter_;
  ExternalJitter external_jitter_;
  std::unique_ptr<DecisionLogic> decision_logic_;
  Rtcp rtcp_;
  StatisticsCalculator statistics_;

  PostDecodeVad vad_;
  LocalCng local_cng_;
  RandomVector random_vector_;
  std::unique_ptr<SignalPath> path_;
  std::optional<AacOutput> aac_output_;
  std::unique_ptr<IRecap> recap_;  // null while replay is off

  int32_t sample_rate_hz_ = 0;
  int32_t decoder_frame_length_ = 0;  // samples of each channel
  Modes last_mode_ = kModeNormal;
  Operations last_operation_ = kOperationNormal;
  int32_t error_code_ = kNoError;
  int32_t decoder_error_code_ = 0;

  // The state of the stream.
  bool first_packet_ = true;
  bool new_codec_ = false;
  bool reset_decoder_ = false;
  uint32_t ssrc_ = 0;
  uint8_t current_payload_type_ = DecoderDatabase::kNoPayloadType;
  uint8_t current_cng_payload_type_ = DecoderDatabase::kNoPayloadType;
  DtxModes dtx_mode_ = kDtxMode0;
  RecentFrames recent_frames_;
  RepeatCounter repeat_counter_;
  int32_t sender_packet_size_ = 0;  // samples of all its frames

  // These three count as the output's samples do. The first belongs to the packet being decoded, or to what
  // is played.
  uint32_t timestamp_ = 0;
  uint32_t playout_timestamp_ = 0;   // of the sound delivered last
  uint32_t position_timestamp_ = 0;  // of the next sample to be played
  bool cng_level_adjusted_ = false;

  struct Decoded {
    uint16_t sequence_number;
    uint32_t timestamp;
  };
  std::optional<Decoded> last_decoded_;
  // The sequence numbers that were taken out since somebody last asked for them.
  std::optional<uint16_t> highest_extracted_;
  std::optional<uint16_t> lowest_extracted_;

  // What the present block is made of.
  std::vector<Packet> packets_;
  std::vector<int16_t> decoded_buffer_;  // interleaved
  int32_t decoded_length_ = 0;
  AudioDecoder::SpeechType speech_type_ = AudioDecoder::kSpeechTypeSpeech;
};

}  // namespace VoctaRTC
