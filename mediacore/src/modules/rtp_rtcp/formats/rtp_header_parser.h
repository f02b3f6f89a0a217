#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "modules/rtp_rtcp/rtp_rtcp_defines.h"

namespace VoctaRTC {

// Reads RTP headers with the extensions that are registered. Callable from any thread.
class RtpHeaderParser {
 public:
  static std::unique_ptr<RtpHeaderParser> Create();
  static bool IsRtcp(std::span<const uint8_t> packet);

  virtual ~RtpHeaderParser() = default;
  // On success, the header and the padding lie within the packet.
  virtual bool Parse(std::span<const uint8_t> packet, RTPHeader* header) const = 0;
  // The id is 1 to 14, and not that of another type.
  virtual bool RegisterRtpHeaderExtension(RTPExtensionType type, uint8_t id) = 0;
  virtual bool DeregisterRtpHeaderExtension(RTPExtensionType type) = 0;
};

}  // namespace VoctaRTC
