/*
 * Turns the payload of a video packet into frame data and a completed header, and gives both to
 * the data callback. ParseRtpPacket picks the format by the registered codec and, for H.264, by
 * the sender's version. Each format fills in the frame type and the video header, then ends in
 * Deliver, whose result travels back and decides whether the receiver accepts the packet.
 */
#include "modules/rtp_rtcp/receiver/rtp_receiver_video.h"

#include "modules/rtp_rtcp/formats/rtp_format_generic.h"
#include "modules/rtp_rtcp/formats/rtp_format_vp8.h"
#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// Older senders put H.264 into the generic format.
constexpr uint8_t kFirstRfc6184Version = 10;

}  // namespace

// The callback is dereferenced at once and must not be null; CreateVideoReceiver passes a null
// object in place of a missing one.
std::unique_ptr<RTPReceiverStrategy> RTPReceiverStrategy::CreateVideoStrategy(int32_t id,
                                                                              RtpData* data_callback) {
  return std::make_unique<RTPReceiverVideo>(id, *data_callback);
}

// No size is passed, so `packet` needs room for 12 bytes and 4 more for each CSRC: 20 bytes with
// two of them.
int32_t RTPReceiverVideo::BuildRTPheader(const VrtcRTPHeader& header, uint8_t* packet) {
  return static_cast<int32_t>(RtpUtility::WriteRtpHeader(header.header, packet));
}

int32_t RTPReceiverVideo::InvokeOnInitializeDecoder(RtpFeedback& feedback, int32_t id, int8_t payload_type,
                                                    const RtpUtility::Payload& payload) const {
  const char* const name = payload.name.c_str();
  // Video has no channels or rate of its own, so it passes 1 and 0. Only -1 counts as failure, and
  // it makes the receiver refuse the packet.
  if (feedback.OnInitializeDecoder(id, payload_type, name, kVideoPayloadTypeFrequency, 1, 0) != -1) return 0;
  Trace::Add(kTraceError, kTraceRtpRtcp, id, "Failed to create video decoder for payload type:%d",
             payload_type);
  return -1;
}

int32_t RTPReceiverVideo::ParseRtpPacket(VrtcRTPHeader& header, const PayloadUnion& specifics, bool is_red,
                                         std::span<const uint8_t> payload, int64_t now_ms,
                                         bool is_first_packet) {
  header.video.codec = specifics.video.codec_type;
  // Must come before the formats, as the generic one reads the first byte. The callback still
  // hears of the packet, with its codec set.
  if (payload.empty()) return Deliver({}, header);
  // Each format says itself whether a packet is the first of its frame.
  switch (header.video.codec) {
    case kRtpVideoGeneric:
      return ReceiveGenericCodec(header, payload);
    case kRtpVideoVp8:
      return ReceiveVp8Codec(header, payload);
    case kRtpVideoH264:
      // Version 9 goes to the generic format and version 10 to RFC 6184. The codec in the header
      // stays H.264 either way.
      return header.source_version >= kFirstRfc6184Version ? ReceiveH264Codec(header, payload)
                                                           : ReceiveGenericCodec(header, payload);
    default:
      return -1;
  }
}

int32_t RTPReceiverVideo::ReceiveGenericCodec(VrtcRTPHeader& header, std::span<const uint8_t> payload) {
  header.frame_type = payload[0] & RtpFormatGeneric::kKeyFrameBit ? kVideoFrameKey : kVideoFrameDelta;
  header.video.is_first_packet = payload[0] & RtpFormatGeneric::kFirstPacketBit;
  // A payload that is nothing but the format's header is delivered as empty data.
  return Deliver(payload.subspan(RtpFormatGeneric::kHeaderSize), header);
}

int32_t RTPReceiverVideo::ReceiveVp8Codec(VrtcRTPHeader& header, std::span<const uint8_t> payload) {
  RtpUtility::RTPPayload parsed;
  if (!RtpUtility::RTPPayloadParser(kRtpVideoVp8, payload, id_).Parse(parsed)) return -1;
  header.frame_type = parsed.key_frame ? kVideoFrameKey : kVideoFrameDelta;
  // Replaces the whole video header, so the codec has to be set again. A frame begins with the
  // start of partition 0; a packet that starts partition 1 is not its first.
  header.video = {.width = parsed.width,
                  .height = parsed.height,
                  .is_first_packet = parsed.header.beginning_of_partition && parsed.header.partition_id == 0,
                  .codec = kRtpVideoVp8,
                  .codec_header = {.vp8 = parsed.header}};
  Trace::Add(kTraceDebug, kTraceRtpRtcp, id_, "Decoder: got a rtp video frame %d x %d", parsed.width,
             parsed.height);
  return Deliver(parsed.data, header);
}

int32_t RTPReceiverVideo::ReceiveH264Codec(VrtcRTPHeader& header, std::span<const uint8_t> payload) {
  if (!h264_->Parse(&h264_payload_, payload)) return -1;
  header.frame_type = h264_payload_.frame_type;
  // Overwrites the codec set in ParseRtpPacket along with the rest, so all of it comes from the
  // depacketizer.
  header.video = h264_payload_.video;
  return Deliver(h264_payload_.payload, header);
}

int32_t RTPReceiverVideo::Deliver(std::span<const uint8_t> data, const VrtcRTPHeader& header) {
  // Turns any nonzero result into -1, because the receiver tests for less than 0 and would take a
  // 1 for success.
  return data_callback_.OnReceivedPayloadData(data, header) == 0 ? 0 : -1;
}

}  // namespace VoctaRTC
