#pragma once

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "modules/rtp_rtcp/bitrate/bitrate.h"
#include "modules/rtp_rtcp/formats/rtp_header_extension.h"
#include "modules/rtp_rtcp/sender/nack_budget.h"
#include "modules/rtp_rtcp/sender/rtp_packet_history.h"
#include "modules/rtp_rtcp/sender/rtp_sender_audio.h"
#include "modules/rtp_rtcp/sender/rtp_sender_video.h"
#include "modules/rtp_rtcp/sender/ssrc_database.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// The state of one outgoing RTP stream, and the one way by which its packets leave. rtp_sender.cc has the
// stream's identity, payload types and headers; rtp_sender_output.cc sending, retransmission and padding.
// Results are 0 or -1. Frames come from one thread; everything else may be called from any. No lock is held
// while the pacer or the transport is called.
class RTPSender final : public RTPSenderInterface {
 public:
  struct RtxStatus {
    RtxMode mode = kRtxOff;
    uint32_t ssrc = 0;
    int32_t payload_type = -1;  // -1: that of the media
  };

  // The transport, the feedback and the pacer may be null.
  RTPSender(int32_t id, bool audio, Clock* clock, Transport* transport, RtpAudioFeedback* audio_feedback,
            PacedSender* paced_sender);
  ~RTPSender() override;

  bool IsAudio() const { return audio_ != nullptr; }

  // What was set here stays when sending starts and stops; the rest is chosen anew.
  void SetSendingStatus(bool sending);
  void SetSSRC(uint32_t ssrc);
  // Returns 0 when the SSRC was set.
  uint32_t GenerateNewSSRC();
  void SetSequenceNumber(uint16_t sequence_number);
  void SetStartTimestamp(uint32_t timestamp, bool force);
  uint32_t StartTimestamp() const;
  int32_t SetCSRCs(std::span<const uint32_t> csrcs);
  std::vector<uint32_t> CSRCs() const;
  void SetCSRCStatus(bool include);

  int32_t RegisterPayload(std::string_view name, int8_t payload_type, uint32_t frequency, uint8_t channels,
                          uint32_t rate);
  int32_t DeRegisterSendPayload(int8_t payload_type);
  // The payload type of the last frame, or -1.
  int8_t SendPayloadType() const;
  int32_t SendPayloadFrequency() const;

  int32_t RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id);
  int32_t DeregisterRtpHeaderExtension(RTPExtensionType type);
  // What a header gets when it is built. Both times have 24 bits.
  int32_t SetTransmissionTimeOffset(int32_t offset);
  int32_t SetAbsoluteSendTime(uint32_t time);
  int32_t SetCVO(int32_t rotation);
  // The block of the registered extensions. Both return its length, which is 0 when there is none.
  uint16_t BuildRTPHeaderExtension(uint8_t* block) const;
  uint16_t RtpHeaderExtensionTotalLength() const;
  // `max_payload_length` is 100 to 1400 bytes.
  int32_t SetMaxPayloadLength(uint16_t max_payload_length, uint16_t packet_overhead);

  void SetSendingMediaStatus(bool sending) { sending_media_ = sending; }
  bool SendingMedia() const { return sending_media_; }
  int32_t SendOutgoingData(const OutgoingFrame& frame);

  int32_t SetPacedSenderStatus(bool enable);
  bool TimeToSendPacket(uint16_t sequence_number, int64_t capture_time_ms);
  // Sends only between frames. Returns the bytes that were sent.
  int32_t TimeToSendPadding(int32_t bytes);

  void SetStorePacketsStatus(bool enable, uint16_t number) { history_.SetStorePacketsStatus(enable, number); }
  bool StorePackets() const { return history_.StorePackets(); }
  void SetRTXStatus(RtxMode mode, bool set_ssrc, uint32_t ssrc);
  void SetRtxPayloadType(int32_t payload_type);
  RtxStatus RTXStatus() const;
  void OnReceivedNACK(std::span<const uint16_t> sequence_numbers, uint16_t average_rtt_ms);
  // Returns the bytes that were sent, 0 when there is nothing to send, or -1.
  int32_t ReSendPacket(uint16_t sequence_number, uint32_t min_wait_ms);

  void SetTargetSendBitrate(uint32_t bps) {
    target_kbps_ = static_cast<uint16_t>(std::min(bps / 1000, 0xFFFFu));
  }
  void ProcessBitrate();
  // In bit/s.
  uint32_t BitrateSent() const { return total_bitrate_.BitrateLast(); }
  uint32_t VideoBitrateSent() const { return video_ ? video_->VideoBitrateSent() : 0; }
  uint32_t FecOverheadRate() const { return video_ ? video_->FecOverheadRate() : 0; }
  uint32_t NackOverheadRate() const { return nack_bitrate_.BitrateLast(); }
  uint32_t Packets() const { return packets_sent_; }
  uint32_t Bytes() const { return payload_bytes_sent_; }
  void ResetDataCounters();

  // See RTPSenderVideo. They fail on an audio sender.
  int32_t SendRTPIntraRequest() { return video_ ? video_->SendRTPIntraRequest() : -1; }
  int32_t SelectiveRetransmissions() const { return video_ ? video_->SelectiveRetransmissions() : -1; }
  int32_t SetSelectiveRetransmissions(uint8_t settings) {
    return video_ ? video_->SetSelectiveRetransmissions(settings) : -1;
  }
  int32_t SetGenericFECStatus(bool enable, uint8_t red_payload_type, uint8_t fec_payload_type) {
    return video_ ? video_->SetGenericFECStatus(enable, red_payload_type, fec_payload_type) : -1;
  }
  int32_t GenericFECStatus(bool& enabled, uint8_t& red_payload_type, uint8_t& fec_payload_type) const {
    return video_ ? video_->GenericFECStatus(enabled, red_payload_type, fec_payload_type) : -1;
  }
  int32_t SetFecParameters(const FecProtectionParams& delta, const FecProtectionParams& key) {
    return video_ ? video_->SetFecParameters(delta, key) : -1;
  }
  VideoCodecInformation* CodecInformationVideo() const {
    return video_ ? video_->CodecInformationVideo() : nullptr;
  }
  uint32_t MaxConfiguredBitrateVideo() const { return video_ ? video_->MaxConfiguredBitrateVideo() : 0; }
  RtpVideoCodecTypes VideoCodecType() const { return video_ ? video_->VideoCodecType() : kRtpVideoNone; }

  // See RTPSenderAudio. They fail on a video sender.
  int32_t SendTelephoneEvent(uint8_t key, uint16_t time_ms, uint8_t level) {
    return audio_ ? audio_->SendTelephoneEvent(key, time_ms, level) : -1;
  }
  bool SendTelephoneEventActive(int8_t& key) const { return audio_ && audio_->SendTelephoneEventActive(key); }
  int32_t SetAudioPacketSize(uint16_t samples) { return audio_ ? audio_->SetAudioPacketSize(samples) : -1; }
  int32_t SetAudioLevelIndicationStatus(bool enable, uint8_t id) {
    return audio_ ? audio_->SetAudioLevelIndicationStatus(enable, id) : -1;
  }
  int32_t AudioLevelIndicationStatus(bool& enabled, uint8_t& id) const {
    return audio_ ? audio_->AudioLevelIndicationStatus(enabled, id) : -1;
  }
  int32_t SetAudioLevel(uint8_t level_dbov) { return audio_ ? audio_->SetAudioLevel(level_dbov) : -1; }
  int32_t SetRED(int8_t payload_type) { return audio_ ? audio_->SetRED(payload_type) : -1; }
  int32_t RED(int8_t& payload_type) const { return audio_ ? audio_->RED(payload_type) : -1; }

  uint32_t SSRC() const override;
  uint32_t Timestamp() const override;
  uint16_t SequenceNumber() const override;
  uint16_t IncrementSequenceNumber(int32_t stream_index) override;
  uint16_t BuildRTPheader(uint8_t* packet, const RtpHeaderFields& fields) override;
  uint16_t RTPHeaderLength() const override;
  uint16_t MaxPayloadLength() const override { return max_payload_length_; }
  uint16_t MaxDataPayloadLength() const override;
  uint16_t PacketOverHead() const override { return packet_overhead_; }
  uint16_t ActualSendBitrateKbit() const override { return total_bitrate_.BitrateNow() / 1000; }
  int32_t SendToNetwork(std::span<uint8_t> packet, size_t header_length, const SendOptions& options) override;
  bool SendPacketToNetwork(std::span<const uint8_t> packet, const PacketPlace& place) override;
  bool SendMessageToNetwork(uint32_t uid, std::span<const uint8_t> datagram) override;
  int32_t PacedSenderUpdateBitrate(int32_t target_kbps, int32_t max_padding_kbps,
                                   int32_t pad_up_to_kbps) override;

 private:
  struct Padding {
    int8_t payload_type;
    uint32_t timestamp;
    int64_t capture_time_ms;
    StorageType storage;
    // The pacer's padding: in full packets, and not within a frame.
    bool paced;
  };

  void RandomizeSequenceNumbers();
  int32_t UpdatePayload(RtpUtility::Payload& payload, std::string_view name, uint32_t frequency,
                        uint32_t rate);
  int32_t CheckPayloadType(int8_t payload_type);
  uint16_t CreateRTPHeader(uint8_t* packet, const RTPHeader& header) const;

  void UpdateTimeElements(std::span<uint8_t> packet, int64_t capture_time_ms);
  void UpdateTimeElement(std::span<uint8_t> packet, const RTPHeader& header, RTPExtensionType type,
                         uint32_t value) const;
  bool HeldByPacer(std::span<const uint8_t> packet, size_t header_length, const SendOptions& options);
  std::span<uint8_t> BuildRtxPacket(std::span<const uint8_t> packet, PacketBuffer& buffer);
  bool SendPaddingAccordingToBitrate(const OutgoingFrame& frame);
  int32_t SendPadData(const Padding& padding, int32_t bytes);
  uint16_t BuildPaddingHeader(uint8_t* packet, const Padding& padding);

  const int32_t id_;
  Clock& clock_;
  Transport* const transport_;
  PacedSender* const paced_sender_;
  const SSRCDatabase::Reference ssrc_database_ = SSRCDatabase::GetSSRCDatabase();

  RTPPacketHistory history_{clock_};
  Bitrate total_bitrate_{&clock_};
  Bitrate nack_bitrate_{&clock_};
  std::atomic<uint32_t> packets_sent_ = 0;
  std::atomic<uint32_t> payload_bytes_sent_ = 0;
  std::atomic<bool> sending_media_ = true;
  std::atomic<uint16_t> target_kbps_ = 0;
  std::atomic<uint16_t> max_payload_length_ = kMaxRtpPacketSize;
  std::atomic<uint16_t> packet_overhead_ = kIpUdpOverhead;

  mutable CriticalSection send_lock_;
  std::map<int8_t, RtpUtility::Payload> payloads_;
  int8_t payload_type_ = -1;
  RtpHeaderExtensionMap extensions_;
  RTPHeaderExtension extension_values_;
  uint32_t ssrc_ = ssrc_database_->CreateSSRC();
  bool ssrc_forced_ = false;
  uint16_t sequence_number_ = 0;
  uint16_t low_stream_sequence_number_ = 0;
  bool sequence_number_forced_ = false;
  uint32_t start_timestamp_ = 0;
  bool start_timestamp_forced_ = false;
  std::vector<uint32_t> csrcs_;
  bool include_csrcs_ = true;
  uint32_t timestamp_ = 0;  // this and the next two are of the last header
  int64_t capture_time_ms_ = 0;
  bool last_packet_marker_bit_ = false;
  RtxStatus rtx_{.ssrc = ssrc_database_->CreateSSRC()};
  uint16_t rtx_sequence_number_ = 0;
  NackBudget nack_budget_;

  // These come last, since the back channel may call the video part from the moment that it exists.
  const std::unique_ptr<RTPSenderAudio> audio_;
  const std::unique_ptr<RTPSenderVideo> video_;
};

}  // namespace VoctaRTC
