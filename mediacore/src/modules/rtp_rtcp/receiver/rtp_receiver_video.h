/*
 * Supplies the video side of a receiver: one entry point that unpacks payloads, and fixed answers
 * to the questions where media differ. Nothing here takes a lock. The H.264 members change with
 * each packet of that format, so they rely on packets coming from one thread.
 */
#pragma once

#include "modules/rtp_rtcp/formats/rtp_depacketizer.h"
#include "modules/rtp_rtcp/receiver/rtp_receiver_strategy.h"

namespace VoctaRTC {

// Unpacks the generic format, VP8 and H.264.
class RTPReceiverVideo final : public RTPReceiverStrategy {
 public:
  // Writes the fixed header and the CSRCs. Returns the length.
  static int32_t BuildRTPheader(const VrtcRTPHeader& header, uint8_t* packet);

  // Keeps a reference, so the callback has to outlive this object.
  RTPReceiverVideo(int32_t id, RtpData& data_callback) : id_(id), data_callback_(data_callback) {}

  int32_t ParseRtpPacket(VrtcRTPHeader& header, const PayloadUnion& specifics, bool is_red,
                         std::span<const uint8_t> payload, int64_t now_ms, bool is_first_packet) override;
  int32_t InvokeOnInitializeDecoder(RtpFeedback& feedback, int32_t id, int8_t payload_type,
                                    const RtpUtility::Payload& payload) const override;

  // Neither resets nor discards, so for video each change of type goes on to the registry.
  PayloadChange CheckPayloadChanged(int8_t) override { return {}; }
  // Accepts any payload, which leaves the result of a registration to the registry.
  int32_t OnNewPayloadTypeCreated(std::string_view, int8_t, uint32_t) override { return 0; }
  bool ShouldReportCsrcChanges(uint8_t) const override { return true; }
  int32_t GetPayloadTypeFrequency() const override { return kVideoPayloadTypeFrequency; }
  int32_t ProcessDeadOrAlive(uint16_t) const override { return 0; }
  int32_t Energy(std::span<uint8_t>) const override { return -1; }
  TelephoneEventHandler* GetTelephoneEventHandler() override { return nullptr; }

 private:
  // Needs at least one byte, which ParseRtpPacket ensures.
  int32_t ReceiveGenericCodec(VrtcRTPHeader& header, std::span<const uint8_t> payload);
  int32_t ReceiveVp8Codec(VrtcRTPHeader& header, std::span<const uint8_t> payload);
  int32_t ReceiveH264Codec(VrtcRTPHeader& header, std::span<const uint8_t> payload);
  int32_t Deliver(std::span<const uint8_t> data, const VrtcRTPHeader& header);

  const int32_t id_;
  RtpData& data_callback_;
  // Made once and kept for all packets, even if no H.264 ever comes.
  const std::unique_ptr<RtpDepacketizer> h264_ = RtpDepacketizer::Create(kRtpVideoH264);
  // Filled by each H.264 packet and read only until that packet is delivered.
  RtpDepacketizer::ParsedPayload h264_payload_;
};

}  // namespace VoctaRTC
