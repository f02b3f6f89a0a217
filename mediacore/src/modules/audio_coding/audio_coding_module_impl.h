/*
 * Captured 10 ms blocks go in through Add10MsData, and Process later encodes what is ready and
 * hands it to the transport callback. With one encoder a packet holds one payload, or with
 * redundancy also the one before; with a second encoder a packet holds what both have ready.
 * Packets are put together under acm_lock_ and handed over under callback_lock_, after the first
 * lock has been let go. A send codec has to be registered before sound can be added, since the
 * sending methods fail without one. The receiving side has its state in receiver_ and shares no
 * payload buffers with the sending side.
 */
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_coding/codecs/acm_codec_database.h"
#include "modules/audio_coding/codecs/acm_generic_codec.h"
#include "modules/audio_coding/input_converter.h"
#include "modules/audio_coding/receiver/acm_receiver.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC::acm2 {

// Holds the sending half and passes on to the receiver what is the receiver's.
class AudioCodingModuleImpl final : public AudioCodingModule {
 public:
  explicit AudioCodingModuleImpl(const Config& config);
  ~AudioCodingModuleImpl() override;

  int32_t ChangeUniqueId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;

  int32_t InitializeSender() override;
  int32_t ResetEncoder() override;
  int32_t RegisterSendCodec(const CodecInst& codec) override;
  int32_t RegisterSecondarySendCodec(const CodecInst& codec) override;
  void UnregisterSecondarySendCodec() override;
  int32_t SendCodec(CodecInst* codec) const override;
  int32_t SecondarySendCodec(CodecInst* codec) const override;
  int32_t SendFrequency() const override;
  int32_t SendBitrate() const override;
  int32_t RegisterTransportCallback(AudioPacketizationCallback* callback) override;
  int32_t Add10MsData(const AudioFrame& frame) override;
  int32_t Process() override;
  int32_t SetREDStatus(bool enable) override;
  bool REDStatus() const override;
  int32_t SetCodecFEC(bool enable) override;
  bool CodecFEC() const override;
  int32_t SetPacketLossRate(int32_t percent) override;
  int32_t SetVAD(bool enable_dtx, bool enable_vad, ACMVADMode mode) override;
  int32_t VAD(bool* dtx_enabled, bool* vad_enabled, ACMVADMode* mode) const override;
  int32_t ReplaceInternalDTXWithVrtc(bool replace) override;
  int32_t IsInternalDTXReplacedWithVrtc(bool* replaced) override;
  int32_t SetDtxMode(DtxModes mode) override;
  int32_t SetOqtaBitRate(int32_t bit_rate) override;
  int32_t SetOpusMaxBandwidth(int32_t hz) override;
  int32_t SetISACMaxRate(int32_t rate) override;
  int32_t SetISACMaxPayloadSize(int32_t bytes) override;
  int32_t ConfigISACBandwidthEstimator(int32_t frame_ms, int32_t rate, bool enforce_frame_size) override;
  int32_t SetReceivedEstimatedBandwidth(int32_t bandwidth) override;
  void DestructEncoderInst(void* instance);
  int32_t REDPayloadISAC(int32_t rate, int16_t bandwidth, std::span<uint8_t> payload);

  int32_t InitializeReceiver() override;
  // Does nothing and reports success, so a caller can't tell from the result that no decoder was
  // reset.
  int32_t ResetDecoder() override { return 0; }
  int32_t ReceiveFrequency() const override;
  int32_t PlayoutFrequency() const override;
  int32_t RegisterReceiveCodec(const CodecInst& codec) override;
  int32_t UnregisterReceiveCodec(uint8_t payload_type) override;
  int32_t ReceiveCodec(CodecInst* codec) const override;
  int32_t IncomingPacket(std::span<const uint8_t> payload, const VrtcRTPHeader& header) override;
  int32_t IncomingPayload(std::span<const uint8_t> payload, uint8_t payload_type, uint32_t timestamp,
                          uint16_t sequence_number) override;
  int32_t PlayoutData10Ms(int32_t desired_hz, AudioFrame* frame) override;
  int32_t SetMinimumPlayoutDelay(int32_t ms) override;
  int32_t SetMaximumPlayoutDelay(int32_t ms) override;
  int32_t SetInitialPlayoutDelay(int32_t ms) override;
  int32_t LeastRequiredDelayMs() const override;
  int32_t SetAudioRouting(int32_t routing) override;
  int32_t SetExternalJitterInfo(int32_t jitter_ms, bool flagged) override;
  int32_t SetOriginalPackSize(int32_t samples, int32_t frames, int32_t header_field) override;
  int32_t SetPlayoutMode(AudioPlayoutMode mode) override;
  AudioPlayoutMode PlayoutMode() const override;
  // The setting is accepted but not stored; DtmfPlayoutStatus answers true whatever was set here.
  int32_t SetDtmfPlayoutStatus(bool enable) override { return 0; }
  bool DtmfPlayoutStatus() const override { return true; }
  int32_t SetBweEnable(bool enable) override;
  int32_t SetRecapFunctionEnable(bool enable) override;
  int32_t StartRecapPlaying() override;
  int32_t StopRecapPlaying() override;
  int32_t PullRecapArray(uint8_t* available) override;
  int32_t EnableNack(size_t max_list_size) override;
  void DisableNack() override;
  std::vector<uint16_t> GetNackList(int32_t round_trip_ms) const override;
  int32_t PlayoutTimestamp(uint32_t* timestamp) override;
  int32_t LostTimestamp(uint32_t* timestamp) override;
  int32_t DecoderEstimatedBandwidth() const override;
  int32_t NetworkStatistics(ACMNetworkStatistics* statistics) override;
  void GetDecodingCallStatistics(AudioDecodingCallStats* statistics) const override;
  int32_t PacketInJitter(uint32_t* packets) override;
  int32_t SupperJitterBufferCMD(uint16_t* last_operation) override;
  int32_t MaxMinTSInJitter(uint32_t* max_timestamp, uint32_t* min_timestamp) override;
  int32_t MaxMinSeqNumber(uint32_t* max, uint32_t* min) override;
  int32_t MaxDelayInJitter(uint32_t* samples) override;
  // Asks the receiver's NetEq directly and takes no acm_lock_, so it doesn't wait for an encoder
  // at work.
  int32_t CodecDelayMs() override { return receiver_.neteq().GetCodecDelayMs(); }
  int32_t RegisterAudioFileCallback(ACMAudioFileCallback* callback) override;

 private:
  static constexpr size_t kMaxPayloadBytes = ACMGenericCodec::kMaxPayloadBytes;

  // A payload as it's handed to the transport callback.
  struct SendFrame {
    FrameType type = kAudioFrameSpeech;
    uint8_t payload_type = 0;
    uint32_t timestamp = 0;
    size_t length = 0;
    // Counted within length, so it must not exceed it. With length 100 and lbr_length 20, Deliver
    // sends bytes 0 to 79 as the main packet and bytes 80 to 99 as the second one.
    size_t lbr_length = 0;  // the end of it that goes out as a packet of its own
  };
  using Fragment = RTPFragmentationHeader::Fragment;

  // A payload that waits to go out with a later one.
  struct KeptPayload {
    // Empty means that nothing waits. ProcessDualStream decides by this, not by the timestamp or
    // the payload type.
    std::vector<uint8_t> bytes;
    uint32_t timestamp = 0;
    uint8_t payload_type = 0;
  };

  enum class Role { kPrimary, kSecondary };

  // ---- Codecs. These run under acm_lock_.
  int32_t IsValidSendCodec(const CodecInst& codec, Role role) const;
  int32_t RegisterComfortNoise(const CodecInst& codec);
  int32_t ChangeSendCodec(int32_t codec_id, const CodecInst& codec);
  int32_t UpdateSendCodec(const CodecInst& codec);
  int32_t ApplyCodecFec(ACMGenericCodec& encoder);
  int32_t SetVADSafe(bool enable_dtx, bool enable_vad, ACMVADMode mode);
  VrtcACMCodecParams ParamsFor(const CodecInst& codec) const;
  bool HasSendCodec() const { return current_send_codec_ >= 0; }
  // Returns null if there is no send codec, and tells the trace.
  ACMGenericCodec* SendEncoder(const char* caller) const;
  void DropSecondaryEncoder();

  // ---- Sending
  int32_t Add10MsTo(ACMGenericCodec& encoder, int32_t channels, const AudioFrame& frame);
  int32_t ProcessSingleStream();
  int32_t ProcessDualStream();
  // Has to run before MarkDtxFrame, which recognizes silence by the payload type that is set here.
  void LabelFrame(VrtcACMEncodingType type, SendFrame* frame);
  void MarkDtxFrame(int32_t package_status, SendFrame* frame);
  // The payload's buffer needs room for the kept payload behind the new one. On return the frame's
  // length covers both, and its payload type is that of redundancy.
  void AddRedundancy(ACMGenericCodec& encoder, std::span<uint8_t> payload, SendFrame* frame,
                     std::array<Fragment, 2>* fragments);
  void Keep(std::span<const uint8_t> payload, const SendFrame& frame);
  int32_t CopyKeptPayload(std::span<uint8_t> payload) const;
  int32_t KeepSecondaryPayload();
  // Needs no module state, but its callers hold acm_lock_ because the encoder is shared.
  static int32_t EncodePart(ACMGenericCodec& encoder, std::span<uint8_t> payload);
  // Runs under callback_lock_. Without fragments the whole payload is one.
  int32_t Deliver(const SendFrame& frame, std::span<const uint8_t> payload,
                  std::span<const Fragment> fragments);

  // ---- Receiving
  int32_t InitializeReceiverSafe();
  bool IsStale(uint32_t timestamp, uint32_t playout_timestamp) const;

  // Writes an error to the trace and returns -1.
  [[gnu::format(printf, 2, 3)]] int32_t Fail(const char* format, ...) const;

  mutable CriticalSection acm_lock_;  // the encoders and the codecs' registration; before the receiver's lock
  std::atomic<int32_t> id_;

  CodecInst send_codec_;
  // Negative as long as no send codec is registered; HasSendCodec tests just that.
  int32_t current_send_codec_ = -1;
  std::array<std::unique_ptr<ACMGenericCodec>, ACMCodecDB::kNumCodecs> encoders_;  // made once, then kept
  CodecInst secondary_send_codec_;
  // Its presence alone makes Process take the way for two codecs.
  std::unique_ptr<ACMGenericCodec> secondary_encoder_;
  InputConverter input_converter_;

  // LabelFrame picks an entry by the distance of the encoding type from kEncodingDtxNb, so this
  // order has to match the order of those types.
  std::array<uint8_t, 4> cn_payload_types_;  // at 8, 16, 32 and 48 kHz
  uint8_t red_payload_type_;
  // The type of the last labelled frame, which an empty frame takes over. That way a pause that
  // began as comfort noise keeps its noise type while the encoder has nothing more to send.
  uint8_t previous_payload_type_ = 255;
  std::atomic<int32_t> oqta_bit_rate_ = 0;

  bool vad_enabled_ = false;
  bool dtx_enabled_ = false;
  ACMVADMode vad_mode_ = kVadQuality;
  std::atomic<DtxModes> dtx_mode_ = kDtxMode0;
  // Frames counted since the silence began, which tells the starting frames from later ones.
  // Speech sets it back to 0.
  int32_t dtx_frame_count_ = 0;

  bool codec_fec_enabled_ = false;
  bool red_enabled_ = false;
  // Set again by each noise or silent frame, so that a payload from before a pause isn't repeated
  // behind the first one after it. The next payload is then kept and its packet withheld.
  bool first_red_ = true;     // nothing to repeat yet
  KeptPayload kept_payload_;  // with redundancy the last payload; with two codecs the second one's last

  // While the transport runs under this lock, acm_lock_ is free, so a slow transport doesn't keep
  // the capture thread from adding sound.
  CriticalSection callback_lock_;  // never taken together with acm_lock_
  AudioPacketizationCallback* packetization_callback_ = nullptr;
  // Filled anew by Deliver for each packet with fragments, and passed to the transport by pointer.
  // A transport that wants the fragments later has to copy them during the call.
  RTPFragmentationHeader fragmentation_;
  // Atomic because it is set without a lock. Add10MsData reads it once into a local, so the
  // pointer it tests is the pointer it calls.
  std::atomic<ACMAudioFileCallback*> audio_file_callback_ = nullptr;

  AcmReceiver receiver_;
  bool receiver_initialized_ = false;
  int32_t small_ts_count_ = 0;  // payloads in a row that belong to a time long gone
};

}  // namespace VoctaRTC::acm2
