#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "modules/rtp_rtcp/ulpfec/forward_error_correction.h"

namespace VoctaRTC {

// An RTP packet with one RED block.
class RedPacket {
 public:
  // The RTP header's payload type becomes that of RED.
  void CreateHeader(std::span<const uint8_t> rtp_header, uint8_t red_payload_type,
                    uint8_t block_payload_type);
  void SetSeqNum(uint16_t sequence_number);
  void ClearMarkerBit() { data_[1] &= ~kRtpMarkerBit; }
  void AssignPayload(std::span<const uint8_t> block);

  std::span<uint8_t> data() { return std::span(data_).first(length_); }
  size_t length() const { return length_; }

 private:
  std::array<uint8_t, kPacketBufferSize> data_;
  size_t length_ = 0;
};

// Collects media packets into groups of whole frames, and makes their FEC packets. The caller serialises all
// calls, and fetches all FEC packets before it adds the next media packet.
class ProducerFec {
 public:
  static RedPacket BuildRedPacket(std::span<const uint8_t> packet, size_t header_length,
                                  uint8_t red_payload_type);

  explicit ProducerFec(ForwardErrorCorrection* fec) : fec_(*fec) {}

  // The parameters count from the next group on.
  void SetFecParameters(const FecProtectionParams& params, int important_packets);
  // Returns 0, or -1 when the group can't be protected.
  int32_t AddRtpPacketAndGenerateFec(std::span<const uint8_t> packet);

  bool FecAvailable() const { return !pending_fec_packets_.empty(); }
  // Puts the next FEC packet behind the header of the group's last media packet.
  std::optional<RedPacket> GetFecPacket(uint8_t red_payload_type, uint8_t fec_payload_type,
                                        uint16_t sequence_number, size_t header_length);

  // FEC packets for each media packet if the group ended now, in Q8.
  int Overhead() const;

 private:
  bool GroupIsFull() const;
  void EndGroup();

  ForwardErrorCorrection& fec_;
  std::vector<ForwardErrorCorrection::Packet> media_packets_;
  std::deque<const ForwardErrorCorrection::Packet*> pending_fec_packets_;
  int frames_in_group_ = 0;
  int important_packet_count_ = 0;
  int min_media_packets_ = 1;
  FecProtectionParams group_params_;
  FecProtectionParams next_params_;
};

}  // namespace VoctaRTC
