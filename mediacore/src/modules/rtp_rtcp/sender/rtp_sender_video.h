#pragma once

#include <atomic>
#include <mutex>
#include <string_view>

#include "modules/rtp_rtcp/back_channel/bc_manager.h"
#include "modules/rtp_rtcp/bitrate/bitrate.h"
#include "modules/rtp_rtcp/formats/rtp_payload.h"
#include "modules/rtp_rtcp/packet_fec/fec_encoder.h"
#include "modules/rtp_rtcp/sender/rtp_sender_interface.h"
#include "modules/rtp_rtcp/ulpfec/producer_fec.h"

namespace VoctaRTC {

// No payload format needs such information.
class VideoCodecInformation;

// Turns video frames into packets: evp packets in the FEC mode, otherwise VP8 or the generic format, with
// ULPFEC if that is on. The newest one is also the back channel's sender, until any one is destroyed. Results
// are 0 or -1. Frames come from one thread; everything else may be called from any.
class RTPSenderVideo final : public IBcSender {
 public:
  static RtpUtility::Payload RegisterVideoPayload(std::string_view name, uint32_t max_bitrate) {
    return RtpUtility::Payload::Video(name, max_bitrate);
  }

  RTPSenderVideo(int32_t id, Clock* clock, RTPSenderInterface* rtp_sender);
  ~RTPSenderVideo() override;

  int32_t SendVideo(RtpVideoCodecTypes codec_type, const OutgoingFrame& frame);
  // Sends the full intra request of RFC 2032, among the RTP packets.
  int32_t SendRTPIntraRequest();
  // Returns the length, whatever the transport says.
  int Send(uint32_t uid, std::span<const uint8_t> datagram) override;

  void SetVideoCodecType(RtpVideoCodecTypes type) { codec_type_ = type; }
  RtpVideoCodecTypes VideoCodecType() const { return codec_type_; }
  VideoCodecInformation* CodecInformationVideo() const { return nullptr; }
  void SetMaxConfiguredBitrateVideo(uint32_t bitrate) { max_bitrate_ = bitrate; }
  uint32_t MaxConfiguredBitrateVideo() const { return max_bitrate_; }
  // The settings are bits of RetransmissionMode.
  int32_t SelectiveRetransmissions() const { return retransmission_settings_; }
  int32_t SetSelectiveRetransmissions(uint8_t settings);
  int32_t SetPacedSenderStatus(bool enable);

  // Also sets both kinds of frames to no protection.
  int32_t SetGenericFECStatus(bool enable, uint8_t red_payload_type, uint8_t fec_payload_type);
  int32_t GenericFECStatus(bool& enabled, uint8_t& red_payload_type, uint8_t& fec_payload_type) const;
  int32_t SetFecParameters(const FecProtectionParams& delta, const FecProtectionParams& key);
  // The bytes that a media packet has to leave free.
  uint16_t FECPacketOverhead() const;

  void ProcessBitrate();
  uint32_t VideoBitrateSent() const { return video_bitrate_.BitrateLast(); }
  uint32_t FecOverheadRate() const { return fec_overhead_bitrate_.BitrateLast(); }

 private:
  struct Ulpfec {
    bool enabled = false;
    uint8_t red_payload_type = 0xFF;
    uint8_t fec_payload_type = 0xFF;
    FecProtectionParams delta = {};
    FecProtectionParams key = {};
  };

  Ulpfec ulpfec() const;
  // A FEC packet protects one stream alone.
  ProducerFec& ProducerOf(int32_t stream_index) {
    return stream_index == 0 ? main_stream_producer_ : low_stream_producer_;
  }
  StorageType StorageFor(RetransmissionMode kind) const;

  void SendEvp(const OutgoingFrame& frame);
  void SendPacedEvpPacket(std::span<uint8_t> packet, const OutgoingFrame& frame, const PacketPlace& place);
  int32_t SendGeneric(const OutgoingFrame& frame);
  int32_t SendVP8(const OutgoingFrame& frame);
  int32_t SendVideoPacket(std::span<uint8_t> packet, size_t header_length, const SendOptions& options,
                          bool protect);
  int32_t SendCounted(std::span<uint8_t> packet, size_t header_length, const SendOptions& options,
                      Bitrate& counter);

  const int32_t id_;
  RTPSenderInterface& rtp_sender_;
  std::atomic<RtpVideoCodecTypes> codec_type_ = kRtpVideoGeneric;
  std::atomic<uint32_t> max_bitrate_ = 0;
  std::atomic<uint8_t> retransmission_settings_ = kRetransmitBaseLayer;
  std::atomic<bool> pacing_enabled_ = false;
  Bitrate video_bitrate_;
  Bitrate fec_overhead_bitrate_;

  mutable std::mutex ulpfec_lock_;
  Ulpfec ulpfec_;

  // For the frames' thread alone.
  FecEncoder main_stream_encoder_;
  FecEncoder low_stream_encoder_;
  ForwardErrorCorrection ulpfec_generator_{id_};
  ProducerFec main_stream_producer_{&ulpfec_generator_};
  ProducerFec low_stream_producer_{&ulpfec_generator_};
};

}  // namespace VoctaRTC
