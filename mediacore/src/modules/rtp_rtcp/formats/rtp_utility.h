#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "common_rtp/byte_order.h"
#include "modules/rtp_rtcp/formats/rtp_header_extension.h"

namespace VoctaRTC {

class Clock;

namespace RtpUtility {

// Where the fields of an RTP header lie.
inline constexpr size_t kSequenceNumberOffset = 2;
inline constexpr size_t kTimestampOffset = 4;
inline constexpr size_t kSsrcOffset = 8;

// A view of one packet.
class RTPHeaderParser {
 public:
  explicit RTPHeaderParser(std::span<const uint8_t> packet) : packet_(packet) {}

  bool RTCP() const;
  // Fills in the packet type, the SSRC, and as the header's length that of the whole packet.
  bool ParseRtcp(RTPHeader* header) const;
  // Without a map, extensions are skipped. The rotation stays as it is unless the packet has one.
  bool Parse(RTPHeader& header, const RtpHeaderExtensionMap* map = nullptr) const;

 private:
  bool HasVersion2(size_t min_size) const;

  std::span<const uint8_t> packet_;
};

// Writes the fixed header and the CSRCs, without extensions and padding. Returns the length.
size_t WriteRtpHeader(const RTPHeader& header, uint8_t* packet);

// Keeps the marker bit.
inline void SetPayloadType(uint8_t* packet, uint8_t payload_type) {
  packet[1] = (packet[1] & kRtpMarkerBit) | (payload_type & kRtpPayloadTypeMask);
}

// Whether the first `length` characters are the same, without regard to case.
bool StringCompare(std::string_view a, std::string_view b, size_t length);
inline bool HasPrefix(std::string_view name, std::string_view prefix) {
  return StringCompare(name, prefix, prefix.size());
}

constexpr uint32_t pow2(uint8_t exponent) { return 1u << exponent % 32; }

// These wrap at 32 bits. A null clock is the real-time clock.
uint32_t ConvertNTPTimeToRTP(uint32_t seconds, uint32_t fraction, uint32_t frequency);
inline uint32_t ConvertNTPTimeToMS(uint32_t seconds, uint32_t fraction) {
  return ConvertNTPTimeToRTP(seconds, fraction, 1000);
}
uint32_t GetCurrentRTP(Clock* clock, uint32_t frequency);

}  // namespace RtpUtility
}  // namespace VoctaRTC
