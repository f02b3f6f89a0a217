#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "modules/rtp_rtcp/packet_fec/evp_packet.h"

namespace VoctaRTC {

// What the headers of a frame's packets say of it.
struct EvpFrame {
  uint32_t frame_number = 0;
  uint32_t timestamp = 0;
  uint32_t ssrc = 0;
  uint16_t first_sequence_number = 0;
};

// All values are 0 for a frame that was refused.
struct EvpShape {
  int packets() const { return k + m; }

  int k = 0;
  int m = 0;
  size_t packet_length = 0;
};

// Cuts a frame into data packets and adds parity. The levels 1 to 9 give one parity packet to 1, 2, 3, 4, 5,
// 6, 8, 10 or 20 data packets, or to more where 255 packets wouldn't do; any other level gives none.
// `buffers` has room for 255 packets, which lie mtu + 1 bytes apart and may be that long.
EvpShape FEC_RTP_encode_a_frame(std::span<const uint8_t> frame, const EvpFrame& identity, size_t mtu,
                                int level, uint8_t* buffers);

// The sending side of the packet FEC, for one stream, with an SSRC and sequence numbers of its own.
class FecEncoder {
 public:
  static constexpr size_t kMtu = 1383;
  static constexpr size_t kMaxPacketLength = kMtu + 1;

  FecEncoder();

  // Returns the number of packets, which can be fetched until the next call; 0 for a frame that needs more
  // than 255.
  int Encode(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t frame_number, int level);
  int data_packet_count() const { return shape_.k; }
  // The packet is lent; the caller may change its header.
  std::span<uint8_t> GetPacket(int index) {
    return std::span(buffers_).subspan(index * kMaxPacketLength, shape_.packet_length);
  }

 private:
  std::vector<uint8_t> buffers_;
  const uint32_t ssrc_;
  uint16_t next_seq_;
  EvpShape shape_;
};

}  // namespace VoctaRTC
