#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "modules/rtp_rtcp/packet_fec/picture_reporter.h"
#include "modules/rtp_rtcp/packet_fec/rate_meter.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc::testing {

// How a broadcaster's video arrives at the relay. Receivers of other calls tell a sender that themselves; a
// broadcaster hears it from the relay alone.
class UplinkMeter {
 public:
  using Datagram = std::vector<uint8_t>;

  // Returns the back-channel datagrams that the packet gives reason for. Both streams share the line and the
  // sequence numbers.
  std::vector<Datagram> add(const VosVideoPacket& packet);

 private:
  std::optional<Datagram> reportNetwork(const VosVideoPacket& packet);
  std::optional<Datagram> reportPicture(const VosVideoPacket& packet);

  VoctaRTC::RateMeter m_rate;
  uint64_t m_senderMs = 0;  // its clock, which wraps in the packets
  uint64_t m_arrivalMs = 0;
  uint16_t m_highestSeq = 0;
  int m_packets = 0;  // since the last report, with those that are missing
  int m_missing = 0;

  VoctaRTC::PictureReporter m_pictures;
  uint32_t m_frameNumber = 0;
  int m_framePackets = 0;  // that have come of it
};

}  // namespace vocta::rtc::testing
