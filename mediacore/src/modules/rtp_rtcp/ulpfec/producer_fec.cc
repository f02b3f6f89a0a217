/*
 * Groups outgoing media packets, has the codec compute their FEC packets, and hands these out
 * wrapped in RED. Packets pile up in media_packets_ until a marker bit ends a frame and
 * GroupIsFull agrees; then the codec fills pending_fec_packets_, and GetFecPacket takes them one
 * by one. The group stays until its last FEC packet is fetched, because each one copies its RTP
 * header from the last media packet kept.
 */
#include "modules/rtp_rtcp/ulpfec/producer_fec.h"

#include <algorithm>

#include "modules/rtp_rtcp/formats/rtp_utility.h"

namespace VoctaRTC {
namespace {

// In Q8. Rounding gives a small group more FEC than was asked for; it waits while that is this much more.
constexpr int kMaxExcessOverhead = 50;
// Above this factor, groups get a few packets at least, to make good use of their FEC.
constexpr int kHighProtectionThreshold = 80;
constexpr int kMinMediaPacketsForHighProtection = 4;

}  // namespace

void RedPacket::CreateHeader(std::span<const uint8_t> rtp_header, uint8_t red_payload_type,
                             uint8_t block_payload_type) {
  length_ = 0;
  AssignPayload(rtp_header);
  RtpUtility::SetPayloadType(data_.data(), red_payload_type);
  // The mask drops the marker bit, which BuildRedPacket passes along in this byte. A clear top bit
  // says that this is the last block.
  data_[length_++] = block_payload_type & kRtpPayloadTypeMask;
}

void RedPacket::SetSeqNum(uint16_t sequence_number) {
  RtpUtility::AssignUWord16ToBuffer(&data_[RtpUtility::kSequenceNumberOffset], sequence_number);
}

void RedPacket::AssignPayload(std::span<const uint8_t> block) {
  std::ranges::copy(block, data_.begin() + length_);
  length_ += block.size();
}

RedPacket ProducerFec::BuildRedPacket(std::span<const uint8_t> packet, size_t header_length,
                                      uint8_t red_payload_type) {
  RedPacket red;
  red.CreateHeader(packet.first(header_length), red_payload_type, packet[1]);
  red.AssignPayload(packet.subspan(header_length));
  return red;
}

void ProducerFec::SetFecParameters(const FecProtectionParams& params, int important_packets) {
  next_params_ = params;
  next_params_.protection_factor = std::clamp(params.protection_factor, 0, 255);
  important_packet_count_ = std::min(important_packets, ForwardErrorCorrection::kMaxMediaPackets);
  min_media_packets_ =
      params.protection_factor > kHighProtectionThreshold ? kMinMediaPacketsForHighProtection : 1;
}

int32_t ProducerFec::AddRtpPacketAndGenerateFec(std::span<const uint8_t> packet) {
  // Also ensures that byte 1 can be read and that Append has room.
  if (packet.size() < kRtpHeaderSize || packet.size() > kIpPacketSize) return -1;
  if (media_packets_.empty()) group_params_ = next_params_;
  // Packets past the 48th go without FEC, but their marker bit can still end the group.
  if (std::ssize(media_packets_) < ForwardErrorCorrection::kMaxMediaPackets) {
    media_packets_.emplace_back().Append(packet);
  }
  if (!(packet[1] & kRtpMarkerBit)) return 0;
  ++frames_in_group_;
  if (!GroupIsFull()) return 0;
  const int32_t result = fec_.GenerateFEC(
      media_packets_, static_cast<uint8_t>(group_params_.protection_factor), important_packet_count_,
      group_params_.use_uep_protection, group_params_.mask_type, &pending_fec_packets_);
  // Without FEC packets, as at factor 0, GetFecPacket would never end the group.
  if (!FecAvailable()) EndGroup();
  return result;
}

bool ProducerFec::GroupIsFull() const {
  if (frames_in_group_ == group_params_.max_fec_frames) return true;
  const auto packets = static_cast<int>(media_packets_.size());
  // Groups with two or more packets per frame need one packet more. The overhead must fit too: one
  // FEC packet for three media packets is 256 / 3 = 85, at factor 20 an excess of 65, so the group
  // waits.
  const int needed = packets < 2 * frames_in_group_ ? min_media_packets_ : min_media_packets_ + 1;
  return packets >= needed && Overhead() - group_params_.protection_factor < kMaxExcessOverhead;
}

int ProducerFec::Overhead() const {
  const auto packets = static_cast<int>(media_packets_.size());
  if (packets == 0) return 0;
  return (ForwardErrorCorrection::GetNumberOfFecPackets(packets, group_params_.protection_factor) << 8) /
         packets;
}

std::optional<RedPacket> ProducerFec::GetFecPacket(uint8_t red_payload_type, uint8_t fec_payload_type,
                                                   uint16_t sequence_number, size_t header_length) {
  if (!FecAvailable()) return std::nullopt;
  RedPacket red;
  red.CreateHeader(std::span(media_packets_.back().data).first(header_length), red_payload_type,
                   fec_payload_type);
  red.SetSeqNum(sequence_number);
  // The copied header may be that of a frame's last packet, marker bit included.
  red.ClearMarkerBit();
  red.AssignPayload(pending_fec_packets_.front()->bytes());
  pending_fec_packets_.pop_front();
  if (!FecAvailable()) EndGroup();
  return red;
}

void ProducerFec::EndGroup() {
  media_packets_.clear();
  frames_in_group_ = 0;
}

}  // namespace VoctaRTC
