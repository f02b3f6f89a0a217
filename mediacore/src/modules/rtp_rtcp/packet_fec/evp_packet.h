#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// The evp packet: an RTP header, eight bytes that place the packet in its frame, and a body. A frame is k
// data packets and m parity packets of one length, any k of which rebuild it.
namespace VoctaRTC {

inline constexpr size_t kEvpHeaderSize = 20;
inline constexpr int kMaxEvpPackets = 255;  // of a frame

// The payload types of the codecs, and what stands for them in evp packets, whose low two bits are the
// picture's rotation.
inline constexpr uint8_t kVp8StreamPayloadType = 100;
inline constexpr uint8_t kH264StreamPayloadType = 107;
inline constexpr uint8_t kEvpVp8PayloadType = 36;
inline constexpr uint8_t kEvpH264PayloadType = 40;

struct RecvPacketInfo {
  bool IsValid() const { return k >= m && k + m <= kMaxEvpPackets && index < k + m; }
  uint8_t rotation() const { return payload_type & 3; }
  // The payload type of the codec.
  uint8_t StreamPayloadType() const;

  uint32_t ssrc = 0;
  uint32_t frame_number = 0;
  int k = 0;
  int m = 0;
  int index = 0;  // the data packets come first
  uint16_t seq = 0;
  uint32_t timestamp = 0;
  uint8_t payload_type = 0;
  bool marker_bit = false;  // on the first packet of a frame
};

// Returns false when the packet is shorter than the header.
bool FEC_RTP_get_info(std::span<const uint8_t> packet, RecvPacketInfo* info);
void WriteEvpHeader(const RecvPacketInfo& info, uint8_t* packet);

}  // namespace VoctaRTC
