#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common_audio/audio_frame.h"
#include "common_audio/codec_inst.h"
#include "common_rtp/rtp_records.h"
#include "mediacore/i_cm_file_observer.h"
#include "modules/audio_coding/codecs/acm_common_defs.h"
#include "modules/audio_coding/neteq/neteq.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

// Sends what was encoded. Called by Process, on its thread; may call back into the module.
class AudioPacketizationCallback {
 public:
  virtual ~AudioPacketizationCallback() = default;
  // `fragmentation` is null unless the payload has several parts. Returns a negative value for a failure.
  virtual int32_t SendData(FrameType frame_type, uint8_t payload_type, uint32_t timestamp,
                           std::span<const uint8_t> payload, const RTPFragmentationHeader* fragmentation) = 0;
};

// How playout trades delay for continuity.
enum AudioPlayoutMode : int32_t {
  kAudioPlayoutVoice = 0,
  kAudioPlayoutFax = 1,
  kAudioPlayoutStreaming = 2,
  kAudioPlayoutOff = 3,  // no time stretching
};

// The receiver's work since the last report. Q14: 16384 is 1.
struct ACMNetworkStatistics {
  uint16_t current_buffer_size_ms = 0;
  uint16_t preferred_buffer_size_ms = 0;
  bool jitter_peaks_found = false;
  uint16_t packet_loss_rate = 0;          // Q14
  uint16_t in_time_share = 0;             // of the packets, in percent
  uint16_t redundant_frames_missing = 0;  // that the sender had repeated
  uint16_t preemptive_rate = 0;           // Q14, sound that was stretched
  uint16_t accelerate_rate = 0;           // Q14, sound that was left out
  int32_t clock_drift = 0;
  // How long packets waited in the jitter buffer; -1 when there were none.
  int32_t mean_waiting_time_ms = -1;
  int32_t median_waiting_time_ms = -1;
  int32_t min_waiting_time_ms = -1;
  int32_t max_waiting_time_ms = -1;
  int32_t added_zero_samples = 0;
  // Concealed sound, in units of 20 ms. A long burst lasts at least 200 ms.
  uint16_t lost_frames = 0;
  uint16_t longest_loss_burst = 0;
  uint16_t long_loss_bursts = 0;
  uint16_t long_loss_bursts_ms = 0;
  uint16_t distinct_packets = 0;
  uint16_t inserted_packets = 0;
  uint16_t late_packets = 0;
  uint16_t decode_calls = 0;
  uint32_t decode_calls_with_output = 0;
};

// Blocks of 10 ms that were played, by how they were made.
struct AudioDecodingCallStats {
  int32_t calls_to_silence_generator = 0;
  int32_t calls_to_neteq = 0;
  int32_t decoded_normal = 0;
  int32_t decoded_plc = 0;
  int32_t decoded_cng = 0;
  int32_t decoded_plc_cng = 0;
};

// The one way from captured sound to payloads, and from received payloads to sound.
//
// Sending: register a codec and a transport callback; then, on the capture thread, Add10MsData and Process
// for every 10 ms. Receiving: register the codecs that may come; then IncomingPayload on the thread that gets
// the packets, and PlayoutData10Ms every 10 ms on the playout thread. Settings may come from any thread.
//
// Unless stated otherwise a result is 0, or -1 for a failure, which the trace explains. Callbacks belong to
// the caller; null removes one.
class AudioCodingModule : public Module {
 public:
  struct Config {
    int32_t id = 0;
    NetEq::Config neteq = {};
    Clock* clock = Clock::GetRealTimeClock();
  };

  static std::unique_ptr<AudioCodingModule> Create(int32_t id);
  static std::unique_ptr<AudioCodingModule> Create(int32_t id, Clock* clock);
  static std::unique_ptr<AudioCodingModule> Create(const Config& config);

  // The codecs that can be sent and received, by index or by what distinguishes them. A frequency or rate of
  // -1 matches any; the first match counts.
  static int32_t NumberOfCodecs();
  // Returns 0, or -1 when there is no such codec.
  static int32_t Codec(int32_t index, CodecInst* codec);
  static int32_t Codec(const char* name, CodecInst* codec, int32_t frequency, int32_t channels, int32_t rate);
  // Returns the codec's index or -1.
  static int32_t Codec(const char* name, int32_t frequency, int32_t channels, int32_t rate);
  static bool IsCodecValid(const CodecInst& codec);

  // ---- Sending

  // Forgets the send codec.
  virtual int32_t InitializeSender() = 0;
  virtual int32_t ResetEncoder() = 0;

  // "RED" and "CN" set the payload types of redundancy and of comfort noise at their rate, and leave the
  // codec. After a failure the previous codec goes on.
  virtual int32_t RegisterSendCodec(const CodecInst& codec) = 0;
  // Adds a second codec, at the same rate, that encodes the same sound into the same packets.
  virtual int32_t RegisterSecondarySendCodec(const CodecInst& codec) = 0;
  virtual void UnregisterSecondarySendCodec() = 0;
  virtual int32_t SendCodec(CodecInst* codec) const = 0;
  virtual int32_t SecondarySendCodec(CodecInst* codec) const = 0;
  virtual int32_t SendFrequency() const = 0;  // Hz or -1
  virtual int32_t SendBitrate() const = 0;    // bit/s or -1

  virtual int32_t RegisterTransportCallback(AudioPacketizationCallback* callback) = 0;

  // Takes 10 ms at any rate up to 48 kHz, mono or stereo.
  virtual int32_t Add10MsData(const AudioFrame& frame) = 0;
  // Encodes a frame when one is full and hands it to the transport callback. Returns the bytes handed over, 0
  // when there was nothing to send, or -1.
  int32_t Process() override = 0;

  // Redundancy repeats each payload in the next packet. It and the codec's own error correction exclude each
  // other.
  virtual int32_t SetREDStatus(bool enable) = 0;
  virtual bool REDStatus() const = 0;
  virtual int32_t SetCodecFEC(bool enable) = 0;
  virtual bool CodecFEC() const = 0;
  virtual int32_t SetPacketLossRate(int32_t percent) = 0;

  // VAD finds silence, and DTX stops sending in it.
  virtual int32_t SetVAD(bool enable_dtx, bool enable_vad, ACMVADMode mode) = 0;
  virtual int32_t VAD(bool* dtx_enabled, bool* vad_enabled, ACMVADMode* mode) const = 0;
  virtual int32_t ReplaceInternalDTXWithVrtc(bool replace) = 0;
  virtual int32_t IsInternalDTXReplacedWithVrtc(bool* replaced) = 0;
  // This also sets how the receiver reads the marks of silence.
  virtual int32_t SetDtxMode(DtxModes mode) = 0;

  // Settings of single codecs. The bit rate of OQTA and RYXA (8000 to 40000; 0 is their default) counts from
  // the next registration on.
  virtual int32_t SetOqtaBitRate(int32_t bit_rate) = 0;
  virtual int32_t SetOpusMaxBandwidth(int32_t hz) = 0;
  virtual int32_t SetISACMaxRate(int32_t rate) = 0;
  virtual int32_t SetISACMaxPayloadSize(int32_t bytes) = 0;
  virtual int32_t ConfigISACBandwidthEstimator(int32_t frame_ms, int32_t rate, bool enforce_frame_size) = 0;
  virtual int32_t SetReceivedEstimatedBandwidth(int32_t bandwidth) = 0;

  // ---- Receiving

  // Forgets all registered codecs and everything that waits to be played.
  virtual int32_t InitializeReceiver() = 0;
  virtual int32_t ResetDecoder() = 0;
  virtual int32_t ReceiveFrequency() const = 0;  // of the last codec that came
  virtual int32_t PlayoutFrequency() const = 0;  // of the last sound that was played

  virtual int32_t RegisterReceiveCodec(const CodecInst& codec) = 0;
  virtual int32_t UnregisterReceiveCodec(uint8_t payload_type) = 0;
  // Gives the last codec that came.
  virtual int32_t ReceiveCodec(CodecInst* codec) const = 0;

  // Both return 1 for a payload that came too late.
  virtual int32_t IncomingPacket(std::span<const uint8_t> payload, const VrtcRTPHeader& header) = 0;
  virtual int32_t IncomingPayload(std::span<const uint8_t> payload, uint8_t payload_type, uint32_t timestamp,
                                  uint16_t sequence_number) = 0;

  // Fills the frame with the next 10 ms, whatever has come; at the decoded rate when `desired_hz` is -1.
  virtual int32_t PlayoutData10Ms(int32_t desired_hz, AudioFrame* frame) = 0;

  // Bounds of the delay in the jitter buffer, in ms.
  virtual int32_t SetMinimumPlayoutDelay(int32_t ms) = 0;
  virtual int32_t SetMaximumPlayoutDelay(int32_t ms) = 0;
  // Plays silence until this much sound has gathered; only before the first packet.
  virtual int32_t SetInitialPlayoutDelay(int32_t ms) = 0;
  virtual int32_t LeastRequiredDelayMs() const = 0;
  virtual int32_t SetAudioRouting(int32_t routing) = 0;  // 0 to 4; 3 is the loudspeaker
  virtual int32_t SetExternalJitterInfo(int32_t jitter_ms, bool flagged) = 0;
  // How the sender packs its frames, as each voice packet tells.
  virtual int32_t SetOriginalPackSize(int32_t samples, int32_t frames, int32_t header_field) = 0;
  virtual int32_t SetPlayoutMode(AudioPlayoutMode mode) = 0;
  virtual AudioPlayoutMode PlayoutMode() const = 0;
  virtual int32_t SetDtmfPlayoutStatus(bool enable) = 0;
  virtual bool DtmfPlayoutStatus() const = 0;
  // Adds the sound above 4 kHz that an 8 kHz codec left out.
  virtual int32_t SetBweEnable(bool enable) = 0;

  // Repeats the last seconds faster than they were spoken, until playout has caught up.
  virtual int32_t SetRecapFunctionEnable(bool enable) = 0;
  virtual int32_t StartRecapPlaying() = 0;
  virtual int32_t StopRecapPlaying() = 0;
  // Writes one byte for each frame that could be repeated, 1 when it's there; returns their number.
  virtual int32_t PullRecapArray(uint8_t* available) = 0;

  // Lists the packets that are missing and would still be in time if they were sent again.
  virtual int32_t EnableNack(size_t max_list_size) = 0;
  virtual void DisableNack() = 0;
  virtual std::vector<uint16_t> GetNackList(int32_t round_trip_ms) const = 0;

  virtual int32_t PlayoutTimestamp(uint32_t* timestamp) = 0;
  virtual int32_t LostTimestamp(uint32_t* timestamp) = 0;
  virtual int32_t DecoderEstimatedBandwidth() const = 0;
  virtual int32_t NetworkStatistics(ACMNetworkStatistics* statistics) = 0;
  virtual void GetDecodingCallStatistics(AudioDecodingCallStats* statistics) const = 0;

  // What the jitter buffer holds and does.
  virtual int32_t PacketInJitter(uint32_t* packets) = 0;
  virtual int32_t SupperJitterBufferCMD(uint16_t* last_operation) = 0;
  virtual int32_t MaxMinTSInJitter(uint32_t* max_timestamp, uint32_t* min_timestamp) = 0;
  virtual int32_t MaxMinSeqNumber(uint32_t* max, uint32_t* min) = 0;
  virtual int32_t MaxDelayInJitter(uint32_t* samples) = 0;
  // Returns how much the codec itself delays the voice, on top of the jitter buffer.
  virtual int32_t CodecDelayMs() = 0;

  virtual int32_t RegisterAudioFileCallback(ACMAudioFileCallback* callback) = 0;
};

}  // namespace VoctaRTC
