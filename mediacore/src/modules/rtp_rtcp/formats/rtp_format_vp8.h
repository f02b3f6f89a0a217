#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "common_rtp/rtp_records.h"

// VP8 in RTP (RFC 7741).
namespace VoctaRTC {

// Cuts a frame, as one partition, into payloads of nearly equal size.
class RtpFormatVp8 {
 public:
  struct Packet {
    size_t length = 0;
    bool last = false;
    int32_t remaining = 0;  // packets behind this one
  };

  // The frame is lent.
  RtpFormatVp8(std::span<const uint8_t> frame, const RTPVideoHeaderVP8& header, int32_t max_payload_length);

  // Writes the next payload. Returns its partition, which is 0, or -1 when none is left or no data fits.
  int32_t NextPacket(uint8_t* buffer, Packet* packet);

 private:
  void Describe(const RTPVideoHeaderVP8& header);
  size_t FragmentSize(size_t remaining_bytes) const;

  std::span<const uint8_t> rest_;
  std::array<uint8_t, 6> descriptor_ = {};  // of the next packet
  size_t descriptor_length_ = 0;
  int64_t room_ = 0;
  int32_t packets_left_ = 0;
};

namespace RtpUtility {

struct RTPPayload {
  RtpVideoCodecTypes type = kRtpVideoNone;
  bool key_frame = false;         // only a frame's first packet tells
  RTPVideoHeaderVP8 header = {};  // a field that is absent has its value for none
  uint16_t width = 0;             // of a key frame
  uint16_t height = 0;
  std::span<const uint8_t> data = {};  // behind the descriptor; not empty
};

class RTPPayloadParser {
 public:
  RTPPayloadParser(RtpVideoCodecTypes type, std::span<const uint8_t> payload, int32_t id)
      : type_(type), payload_(payload), id_(id) {}

  // Knows VP8 only.
  bool Parse(RTPPayload& parsed) const;

 private:
  const RtpVideoCodecTypes type_;
  const std::span<const uint8_t> payload_;
  const int32_t id_;
};

}  // namespace RtpUtility
}  // namespace VoctaRTC
