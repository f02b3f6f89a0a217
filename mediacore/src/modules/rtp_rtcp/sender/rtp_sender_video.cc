/*
 * Turns encoded video frames into RTP packets and passes them to the RTP sender. SendVideo chooses
 * the path: with g_tv_fec set, SendEvp lets an encoder make the packets; otherwise SendGeneric or
 * SendVP8 splits the frame and hands each piece to SendVideoPacket, which wraps it in RED and adds
 * ULPFEC packets when that is enabled. The ULPFEC settings may change from another thread, so each
 * use takes a copy under the lock. SendCounted keeps separate bitrates for media and FEC; the evp
 * path updates neither.
 */
#include "modules/rtp_rtcp/sender/rtp_sender_video.h"

#include <algorithm>

#include "common_video/video_mode.h"
#include "modules/rtp_rtcp/formats/rtp_format_generic.h"
#include "modules/rtp_rtcp/formats/rtp_format_vp8.h"
#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "modules/rtp_rtcp/ulpfec/red_format.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int32_t kDefaultPaceKbps = 256;
// H.264 in the generic format.
constexpr int8_t kGenericH264PayloadType = 127;

uint8_t EvpPayloadType(int8_t payload_type) {
  if (payload_type == kVp8StreamPayloadType) return kEvpVp8PayloadType;
  return payload_type == kH264StreamPayloadType ? kEvpH264PayloadType : payload_type;
}

RtpHeaderFields HeaderFields(const OutgoingFrame& frame, bool marker) {
  return {.payload_type = frame.payload_type,
          .marker = marker,
          .capture_timestamp = frame.timestamp,
          .capture_time_ms = frame.capture_time_ms,
          .stream_index = frame.stream_index};
}

size_t DivideRoundingUp(size_t dividend, size_t divisor) { return (dividend + divisor - 1) / divisor; }

}  // namespace

RTPSenderVideo::RTPSenderVideo(int32_t id, Clock* clock, RTPSenderInterface* rtp_sender)
    : id_(id), rtp_sender_(*rtp_sender), video_bitrate_(clock), fec_overhead_bitrate_(clock) {
  BcManager::SetSender(this);
}

RTPSenderVideo::~RTPSenderVideo() { BcManager::SetSender(nullptr); }

int RTPSenderVideo::Send(uint32_t uid, std::span<const uint8_t> datagram) {
  rtp_sender_.SendMessageToNetwork(uid, datagram);
  return static_cast<int>(datagram.size());
}

int32_t RTPSenderVideo::SendVideo(RtpVideoCodecTypes codec_type, const OutgoingFrame& frame) {
  // An empty frame would come to zero packets in SendGeneric, whose second division would then
  // divide by zero.
  if (frame.payload.empty()) return -1;
  // This path ignores codec_type and the ULPFEC settings, and reports 0 whatever becomes of the
  // packets.
  if (g_tv_fec) {
    SendEvp(frame);
    return 0;
  }
  // The stream's producer gets its protection before the frame's first packet, so new parameters
  // take effect with the next frame.
  const Ulpfec settings = ulpfec();
  ProducerOf(frame.stream_index)
      .SetFecParameters(frame.type == kVideoFrameKey ? settings.key : settings.delta, 0);
  switch (codec_type) {
    case kRtpVideoGeneric:
    case kRtpVideoH264:
      return SendGeneric(frame);
    case kRtpVideoVp8:
      return SendVP8(frame);
    default:
      return -1;
  }
}

void RTPSenderVideo::SendEvp(const OutgoingFrame& frame) {
  if (frame.type == kVideoFrameKey) {
    Trace::Add(kTraceDebugInfo, kTraceRtpRtcp, id_,
               "RTPSenderVideo::Key frame is sent, frame number = %u, payloadSize = %u", frame.frame_number,
               static_cast<uint32_t>(frame.payload.size()));
  }
  const BcManager& manager = *BcManager::Instance();
  const bool low_stream = frame.stream_index != 0;
  // H.264 on the low stream is encoded at level 0; other frames follow the back channel's current
  // level.
  const int level =
      low_stream && frame.payload_type == kH264StreamPayloadType ? 0 : manager.fec_ratio_level();
  FecEncoder& encoder = low_stream ? low_stream_encoder_ : main_stream_encoder_;
  const int packets = encoder.Encode(frame.payload, frame.timestamp, frame.frame_number, level);

  // The pacer's rate is refreshed before the frame's packets go out. A target of 0 falls back to
  // kDefaultPaceKbps.
  const auto send_rate = static_cast<int32_t>(manager.GetTargetSendRate());
  rtp_sender_.PacedSenderUpdateBitrate(send_rate != 0 ? send_rate : kDefaultPaceKbps, 0, 0);
  // The low stream bypasses the pacer even when pacing is enabled.
  const bool paced = pacing_enabled_ && !low_stream;
  for (int index = 0; index < packets; ++index) {
    const std::span<uint8_t> packet = encoder.GetPacket(index);
    if (paced) {
      SendPacedEvpPacket(packet, frame, frame.PlaceOf(packets, index));
    } else {
      // Without pacing, the encoder's own header stays and just its payload type is replaced.
      RtpUtility::SetPayloadType(packet.data(), EvpPayloadType(frame.payload_type));
      rtp_sender_.SendPacketToNetwork(packet, frame.PlaceOf(packets, index));
    }
  }
}

// The pacer finds the packet again by the RTP sender's SSRC and sequence number.
void RTPSenderVideo::SendPacedEvpPacket(std::span<uint8_t> packet, const OutgoingFrame& frame,
                                        const PacketPlace& place) {
  // The marker goes on the packet with index 0 here, while SendGeneric and SendVP8 set it on the
  // frame's last packet.
  RtpHeaderFields fields = HeaderFields(frame, place.packet_index == 0);
  fields.payload_type = static_cast<int8_t>(EvpPayloadType(frame.payload_type));
  fields.plain = true;
  // The new header is written in place, over the start of the encoder's packet.
  const uint16_t header_length = rtp_sender_.BuildRTPheader(packet.data(), fields);
  rtp_sender_.SendToNetwork(packet, header_length,
                            {.capture_time_ms = frame.capture_time_ms,
                             .storage = packet.size() <= kMaxRtpPacketSize ? kDontRetransmit : kDontStore,
                             .place = place});
}

int32_t RTPSenderVideo::SendGeneric(const OutgoingFrame& frame) {
  const uint16_t header_length = rtp_sender_.RTPHeaderLength();
  // Room for RED and ULPFEC is set aside in advance, because SendVideoPacket adds them after the
  // frame is cut.
  const size_t overhead = header_length + RtpFormatGeneric::kHeaderSize + FECPacketOverhead();
  const size_t max_length = rtp_sender_.MaxPayloadLength();
  // Without this check the unsigned difference below would be zero or wrap around.
  if (max_length <= overhead) return -1;
  // The packet count comes first, then an even slice size. With room for 1000 bytes, a frame of
  // 2500 needs 3 packets, and the slices are 834, 834 and 832 bytes. A slice can't exceed the
  // room, and the last one isn't empty.
  const auto packets = static_cast<int32_t>(DivideRoundingUp(frame.payload.size(), max_length - overhead));
  const size_t slice_size = DivideRoundingUp(frame.payload.size(), packets);

  std::span<const uint8_t> rest = frame.payload;
  for (int32_t index = 0; index < packets; ++index) {
    PacketBuffer buffer;
    RtpHeaderFields fields = HeaderFields(frame, index == packets - 1);
    if (frame.payload_type == kH264StreamPayloadType) fields.payload_type = kGenericH264PayloadType;
    // The room was computed from header_length and the payload starts at that offset, so a header
    // of another length ends the frame.
    if (rtp_sender_.BuildRTPheader(buffer.data(), fields) != header_length) return -1;
    uint8_t* end = &buffer[header_length];
    *end++ = (frame.type == kVideoFrameKey ? RtpFormatGeneric::kKeyFrameBit : 0) |
             (index == 0 ? RtpFormatGeneric::kFirstPacketBit : 0);
    const size_t size = std::min(slice_size, rest.size());
    end = std::copy_n(rest.data(), size, end);
    rest = rest.subspan(size);
    const SendOptions options{.capture_time_ms = frame.capture_time_ms,
                              .storage = kAllowRetransmission,
                              .place = frame.PlaceOf(packets, index)};
    // Each generic packet is protected. The first failure abandons the rest of the frame, though
    // earlier packets are already out.
    if (SendVideoPacket({buffer.data(), end}, header_length, options, true) != 0) return -1;
  }
  return 0;
}

int32_t RTPSenderVideo::SendVP8(const OutgoingFrame& frame) {
  const RTPVideoHeaderVP8 vp8 = frame.type_header ? frame.type_header->vp8 : RTPVideoHeaderVP8{};
  // A frame without temporal layers counts as base layer and may be retransmitted. With layers,
  // the retransmission settings decide: if just kRetransmitBaseLayer is set, temporal_idx 0 gets
  // kAllowRetransmission and temporal_idx 1 gets kDontRetransmit.
  const bool layered = vp8.temporal_idx != kNoTemporalIdx;
  const bool base_layer = !layered || vp8.temporal_idx == 0;
  const StorageType storage = layered
                                  ? StorageFor(base_layer ? kRetransmitBaseLayer : kRetransmitHigherLayers)
                                  : kAllowRetransmission;

  const uint16_t header_length = rtp_sender_.RTPHeaderLength();
  RtpFormatVp8 packetizer(frame.payload, vp8, rtp_sender_.MaxDataPayloadLength());
  RtpFormatVp8::Packet payload;
  for (int32_t index = 0; !payload.last; ++index) {
    PacketBuffer buffer;
    // The payload is written behind the space for the header first, since the header's marker
    // depends on payload.last.
    if (packetizer.NextPacket(&buffer[header_length], &payload) < 0) return -1;
    if (rtp_sender_.BuildRTPheader(buffer.data(), HeaderFields(frame, payload.last)) != header_length) {
      return -1;
    }
    // The total is worked out anew for each packet: index 1 with 1 remaining gives 1 + 1 + 1 = 3.
    const SendOptions options{.capture_time_ms = frame.capture_time_ms,
                              .storage = storage,
                              .place = frame.PlaceOf(index + 1 + payload.remaining, index)};
    const std::span<uint8_t> packet = std::span(buffer).first(header_length + payload.length);
    // Packets of higher temporal layers get no FEC. A failed send is logged and the loop goes on,
    // so the frame still returns 0.
    if (SendVideoPacket(packet, header_length, options, base_layer) != 0) {
      Trace::Add(kTraceError, kTraceRtpRtcp, id_, "RTPSenderVideo::SendVP8 failed to send packet number %d",
                 rtp_sender_.SequenceNumber());
    }
  }
  return 0;
}

int32_t RTPSenderVideo::SendVideoPacket(std::span<uint8_t> packet, size_t header_length,
                                        const SendOptions& options, bool protect) {
  // One copy serves the whole call, so the enabled flag and both payload types belong together
  // even if they are changed meanwhile.
  const Ulpfec settings = ulpfec();
  if (!settings.enabled) return SendCounted(packet, header_length, options, video_bitrate_);

  const int32_t stream_index = options.place.stream_index;
  RedPacket red = ProducerFec::BuildRedPacket(packet, header_length, settings.red_payload_type);
  int32_t result = SendCounted(red.data(), header_length,
                               {.capture_time_ms = options.capture_time_ms,
                                .storage = options.storage,
                                .place = {.stream_index = stream_index}},
                               video_bitrate_);
  if (!protect) return result;

  // A protected packet that couldn't be sent may yet be rebuilt.
  ProducerFec& producer = ProducerOf(stream_index);
  // The producer gets the packet without RED, the form in which the receiver puts media packets
  // back together before decoding.
  result = producer.AddRtpPacketAndGenerateFec(packet);
  if (result != 0) return result;
  SendOptions fec_options = options;
  // FEC packets follow their own retransmission bit, not the choice made for the media packet.
  fec_options.storage = StorageFor(kRetransmitFecPackets);
  while (producer.FecAvailable()) {
    // Each FEC packet takes a fresh sequence number from the stream that it protects.
    std::optional<RedPacket> fec =
        producer.GetFecPacket(settings.red_payload_type, settings.fec_payload_type,
                              rtp_sender_.IncrementSequenceNumber(stream_index), header_length);
    // A failure is remembered in the result, but the remaining FEC packets are still sent.
    result |= SendCounted(fec->data(), header_length, fec_options, fec_overhead_bitrate_);
  }
  return result;
}

int32_t RTPSenderVideo::SendCounted(std::span<uint8_t> packet, size_t header_length,
                                    const SendOptions& options, Bitrate& counter) {
  const int32_t result = rtp_sender_.SendToNetwork(packet, header_length, options);
  // A packet that the RTP sender refuses doesn't count towards the bitrate.
  if (result == 0) counter.Update(packet.size());
  return result;
}

int32_t RTPSenderVideo::SendRTPIntraRequest() {
  // An RTCP length field counts 32-bit words less one, so these 8 bytes, two words, give 1.
  std::array<uint8_t, 8> request = {kRtpVersion2, 192, 0, 1};
  RtpUtility::AssignUWord32ToBuffer(&request[4], rtp_sender_.SSRC());
  // The whole request is passed as header, which leaves no payload.
  return rtp_sender_.SendToNetwork(request, request.size(), {});
}

StorageType RTPSenderVideo::StorageFor(RetransmissionMode kind) const {
  return retransmission_settings_ & kind ? kAllowRetransmission : kDontRetransmit;
}

int32_t RTPSenderVideo::SetSelectiveRetransmissions(uint8_t settings) {
  retransmission_settings_ = settings;
  return 0;
}

int32_t RTPSenderVideo::SetPacedSenderStatus(bool enable) {
  pacing_enabled_ = enable;
  return 0;
}

RTPSenderVideo::Ulpfec RTPSenderVideo::ulpfec() const {
  std::scoped_lock hold(ulpfec_lock_);
  return ulpfec_;
}

int32_t RTPSenderVideo::SetGenericFECStatus(bool enable, uint8_t red_payload_type, uint8_t fec_payload_type) {
  std::scoped_lock hold(ulpfec_lock_);
  // The whole struct is replaced, so SetFecParameters has to be called after this for its values
  // to last.
  ulpfec_ = {.enabled = enable, .red_payload_type = red_payload_type, .fec_payload_type = fec_payload_type};
  return 0;
}

int32_t RTPSenderVideo::GenericFECStatus(bool& enabled, uint8_t& red_payload_type,
                                         uint8_t& fec_payload_type) const {
  std::scoped_lock hold(ulpfec_lock_);
  enabled = ulpfec_.enabled;
  red_payload_type = ulpfec_.red_payload_type;
  fec_payload_type = ulpfec_.fec_payload_type;
  return 0;
}

int32_t RTPSenderVideo::SetFecParameters(const FecProtectionParams& delta, const FecProtectionParams& key) {
  std::scoped_lock hold(ulpfec_lock_);
  ulpfec_.delta = delta;
  ulpfec_.key = key;
  return 0;
}

uint16_t RTPSenderVideo::FECPacketOverhead() const {
  // With ULPFEC off, media packets may use this space themselves.
  return ulpfec().enabled ? ForwardErrorCorrection::PacketOverhead() + Red::kHeaderSize : 0;
}

void RTPSenderVideo::ProcessBitrate() {
  video_bitrate_.Process();
  fec_overhead_bitrate_.Process();
}

}  // namespace VoctaRTC
