#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common_rtp/rtp_records.h"

namespace VoctaRTC {

// Finds the decoder's data in an RTP payload.
class RtpDepacketizer {
 public:
  struct ParsedPayload {
    std::span<const uint8_t> payload;  // in the packet, or in `rewritten`
    FrameType frame_type = kFrameEmpty;
    RTPVideoHeader video;
    std::vector<uint8_t> rewritten;  // keeps its memory when the record is used again
  };

  // Makes one for H.264 (RFC 6184: single NAL units, STAP-A and FU-A); returns null for any other type.
  static std::unique_ptr<RtpDepacketizer> Create(RtpVideoCodecTypes type);

  virtual ~RtpDepacketizer() = default;
  virtual bool Parse(ParsedPayload* parsed, std::span<const uint8_t> payload) const = 0;
};

}  // namespace VoctaRTC
