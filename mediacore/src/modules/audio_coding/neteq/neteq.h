#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common_rtp/rtp_records.h"
#include "modules/audio_coding/codecs/neteq_decoder.h"
#include "modules/audio_coding/neteq/recap_interface.h"
#include "system_wrappers/clock.h"

namespace VoctaRTC {

class AudioDecoder;
class SyncBuffer;

enum NetEqPlayoutMode : int32_t {
  kPlayoutOn = 0,
  kPlayoutOff = 1,
  kPlayoutFax = 2,
  kPlayoutStreaming = 3,
};

// What a delivered 10 ms block is.
enum NetEqOutputType : int32_t {
  kOutputNormal = 0,
  kOutputConcealment = 1,
  kOutputComfortNoise = 2,
  kOutputConcealmentToNoise = 3,  // concealment that has faded to the background noise
  kOutputPassive = 4,             // decoded, but no speech
};

// How the sender marks silence. The jitter buffer reacts to mode 2 only.
enum DtxModes : int32_t { kDtxMode0 = 0, kDtxMode1 = 1, kDtxMode2 = 2 };

// What the last output block was made of. "Low energy" is a time stretch that needed no likeness to the next
// pitch period.
enum Modes : int32_t {
  kModeNormal = 0,
  kModeExpand = 1,
  kModeMerge = 2,
  kModeAccelerated = 3,
  kModeAcceleratedLowEnergy = 4,
  kModeAccelerateFailed = 5,
  kModePreemptiveExpanded = 6,
  kModePreemptiveExpandedLowEnergy = 7,
  kModePreemptiveExpandFailed = 8,
  kModeComfortNoise = 9,        // RFC 3389
  kModeCodecComfortNoise = 10,  // the codec's own
  kModeDtmf = 11,
  kModeError = 12,
};

// What the next output block is to be made by.
enum Operations : int32_t {
  kOperationUndefined = -1,  // asks for a reset
  kOperationNormal = 0,
  kOperationMerge = 1,
  kOperationExpand = 2,
  kOperationAccelerate = 3,
  kOperationPreemptiveExpand = 4,
  kOperationComfortNoise = 5,  // RFC 3389
  kOperationComfortNoiseNoPacket = 6,
  kOperationCodecComfortNoise = 7,
  kOperationDtmf = 8,
  kOperationAlternativeConcealment = 9,
  kOperationAlternativeConcealmentWithTimestamp = 10,  // "with timestamp": it also moves on
  kOperationRepetition = 11,
  kOperationRepetitionWithTimestamp = 12,
};

// What the jitter buffer did since the last report. Ratios are in Q14.
struct NetEqNetworkStatistics {
  uint16_t current_buffer_size_ms = 0;
  uint16_t preferred_buffer_size_ms = 0;
  uint16_t jitter_peaks_found = 0;  // 1 while delay peaks recur
  uint16_t packet_loss_rate = 0;
  uint16_t in_time_packet_share = 0;  // percent
  uint16_t redundant_frames_missing = 0;
  uint16_t preemptive_rate = 0;  // share of the sound added by stretching
  uint16_t accelerate_rate = 0;  // share removed
  int32_t clock_drift_ppm = 0;
  int32_t added_zero_samples = 0;
  uint16_t lost_frames = 0;         // concealed sound, in units of 20 ms
  uint16_t longest_loss_burst = 0;  // in the same units
  uint16_t long_bursts = 0;         // of 200 ms and more
  uint16_t long_burst_time_ms = 0;
  uint16_t distinct_packets_received = 0;
  uint16_t packets_inserted = 0;
  uint16_t late_packets_inserted = 0;
  uint16_t decode_calls = 0;
  uint16_t decode_calls_with_output = 0;
};

// The jitter buffer and decoder of one received stream: payloads go in as they come, and 10 ms of sound come
// out of every GetAudio. Callable from any thread.
class NetEq {
 public:
  struct Config {
    int32_t sample_rate_hz = 16000;  // 8000, 16000, 32000 or 48000; anything else runs at 8000
    bool enable_audio_classifier = false;
    int32_t max_packets_in_buffer = 300;
    int32_t max_delay_ms = 6000;
    int32_t background_noise_mode = 2;
    int32_t replay_packet_capacity = 250;
    int32_t replay_length_seconds = 4;
  };

  enum Result : int32_t { kOk = 0, kFail = -1, kNotImplemented = -2 };

  // The cause of the last failure.
  enum Error : int32_t {
    kNoError = 0,
    kOtherError = 1,
    kPayloadTypeOutOfRange = 2,
    kPayloadTypeUnknown = 3,
    kCodecNotSupported = 4,
    kPayloadTypeTaken = 5,
    kDecoderNotFound = 6,
    kInvalidSampleRate = 7,
    kInvalidPointer = 8,
    kAccelerateError = 9,
    kPreemptiveExpandError = 10,
    kComfortNoiseError = 11,
    kDecoderError = 12,  // the decoder's own error code tells more
    kOtherDecoderError = 13,
    kInvalidOperation = 14,
    kDtmfParsingError = 16,
    kDtmfInsertError = 17,
    kSampleUnderrun = 19,
    kDecodedTooMuch = 20,
    kRedundancySplitError = 22,
    kPacketBufferCorruption = 23,
    kSyncPacketRefused = 24,
  };

  static constexpr int kLatePacket = 1;
  static constexpr uint32_t kNoSequenceNumber = 0xFFFFFFFF;

  // The clock must outlive the object. Without a factory, replay can't be enabled.
  static std::unique_ptr<NetEq> Create(const Config& config, Clock& clock = *Clock::GetRealTimeClock(),
                                       RecapFactory recap_factory = nullptr);

  virtual ~NetEq() = default;

  // The receive timestamp is the arrival time in the codec's timestamp units. An empty payload is a frame
  // that the sender left silent. Returns 0, kLatePacket when the sound has been played past it, or -1.
  virtual int InsertPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                           uint32_t receive_timestamp) = 0;
  // Stands for a packet that won't come, so that silence of its length is played. Returns 0 or -1.
  virtual int InsertSyncPacket(const RTPHeader& header, uint32_t receive_timestamp) = 0;
  // Writes 10 ms of interleaved sound. Returns 0, or -1 with silence or concealment in the output. `type` may
  // be null.
  virtual int GetAudio(std::span<int16_t> output, int* samples_per_channel, int* num_channels,
                       NetEqOutputType* type) = 0;

  // Return 0 or -1.
  virtual int RegisterPayloadType(NetEqDecoder codec, uint8_t payload_type) = 0;
  virtual int RegisterExternalDecoder(AudioDecoder* decoder, NetEqDecoder codec, uint8_t payload_type) = 0;
  virtual int RemovePayloadType(uint8_t payload_type) = 0;

  // Delays are 0 to 9999 ms, where 0 is no limit. Both return false for a value that can't be kept.
  virtual bool SetMinimumDelay(int delay_ms) = 0;
  virtual bool SetMaximumDelay(int delay_ms) = 0;
  virtual bool SetAudioRouting(int routing) = 0;
  // Tells how much the network's delay varies, as measured elsewhere. A flagged value is followed faster.
  virtual bool SetExternalJitterInfo(int jitter_ms, bool flagged) = 0;
  // Returns the delay that the network alone asks for.
  virtual int LeastRequiredDelayMs() const = 0;
  virtual int SetTargetDelay() = 0;  // not implemented, as all without arguments here
  virtual int TargetDelay() = 0;
  virtual int CurrentDelay() = 0;

  virtual void SetPlayoutMode(NetEqPlayoutMode mode) = 0;
  virtual NetEqPlayoutMode PlayoutMode() const = 0;

  // Starts a new report period.
  virtual int NetworkStatistics(NetEqNetworkStatistics* statistics) = 0;
  // How long each packet waited before it was decoded, in ms: the last 100 since the previous call.
  virtual void WaitingTimes(std::vector<int>* waiting_times) = 0;
  virtual void GetRtcpStatistics(RtcpStatistics* statistics) = 0;
  virtual void GetRtcpStatisticsNoReset(RtcpStatistics* statistics) = 0;

  // These switch the voice detector that tells passive blocks from speech.
  virtual void EnableVad() = 0;
  virtual void DisableVad() = 0;

  // The RTP timestamp that is being played. Returns false before the first packet.
  virtual bool GetPlayoutTimestamp(uint32_t* timestamp) = 0;
  virtual int SetTargetNumberOfChannels() = 0;
  virtual int SetTargetSampleRate() = 0;

  virtual int LastError() = 0;
  virtual int LastDecoderError() = 0;

  // Drops all that waits; the next packet starts the stream anew.
  virtual void FlushBuffers() = 0;
  virtual void PacketBufferStatistics(int* current_packets, int* max_packets) const = 0;
  // The last decoded packet's own sequence number and timestamp. Returns 0, or -1 before the first one.
  virtual int DecodedRtpInfo(int* sequence_number, uint32_t* timestamp) const = 0;

  // The replay of recent speech. Enable returns 0 or 8; the others 0, 1 when it's off, or the replay's own.
  virtual int EnableRecap() = 0;
  virtual int DisableRecap() = 0;
  virtual int StartRecap() = 0;
  virtual int StopRecap() = 0;
  // Which frames can be replayed, a byte each. Returns their number, or -1 when replay is off.
  virtual int PullRecapArray(uint8_t* available) = 0;

  // The frame length is in samples; the operation is one of Operations.
  virtual int GetNetEqSimpleStatus(int* packets, int* max_packets, int* frame_length,
                                   int* last_operation) = 0;
  // The timestamps in the packet buffer. Nothing is written when it's empty.
  virtual int MaxMinTSInNetEQ(uint32_t* highest, uint32_t* lowest) = 0;
  // The sequence numbers decoded since the last call, or kNoSequenceNumber. Returns -1 before the first
  // packet.
  virtual int GetMaxMinSeqNumber(uint32_t* max, uint32_t* min) = 0;
  // How far the newest packet is ahead of what is played, in timestamps. Long gaps don't count.
  virtual int GetMaxDelayInJitter(uint32_t* delay) = 0;
  // Returns how much the codec itself delays the sound, on top of the jitter buffer. Only AAC's delay is
  // worth a mention.
  virtual int GetCodecDelayMs() = 0;

  // What a voice packet holds: the samples of all its frames, their number, and how many of them repeat the
  // previous packet's.
  virtual bool SetOriginalPackSize(int pack_size_samples, int frames_per_packet, int header_field) = 0;
  virtual int SetDtxMode(DtxModes mode) = 0;

  virtual const SyncBuffer* sync_buffer_for_test() const = 0;
};

}  // namespace VoctaRTC
