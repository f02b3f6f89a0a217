#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "modules/rtp_rtcp/receiver/rtp_payload_registry.h"
#include "modules/rtp_rtcp/rtp_rtcp_defines.h"

namespace VoctaRTC {

class Clock;
// Only an audio receiver would have one.
class TelephoneEventHandler;

// Takes the payloads out of received RTP packets, and reports when the SSRC, the payload type or the CSRCs
// change. Packets come from one thread; everything else may be called from any.
class RtpReceiver {
 public:
  // Both callbacks may be null. What is lent here has to outlive the receiver, whose destructor reports the
  // CSRCs as removed.
  static std::unique_ptr<RtpReceiver> CreateVideoReceiver(int32_t id, Clock* clock, RtpData* data_callback,
                                                          RtpFeedback* feedback,
                                                          RTPPayloadRegistry* registry);

  virtual ~RtpReceiver() = default;

  // Returns 0 or -1, as the registry answers.
  virtual int32_t RegisterReceivePayload(std::string_view name, int8_t payload_type, uint32_t frequency,
                                         uint8_t channels, uint32_t rate) = 0;
  virtual int32_t DeRegisterReceivePayload(int8_t payload_type) = 0;

  // `payload` is all that follows the header, with the padding. H.264 is read by RFC 6184 when
  // `source_version` is above 9, else in the generic format. Returns false when the packet is refused.
  virtual bool IncomingRtpPacket(const RTPHeader& header, std::span<const uint8_t> payload,
                                 PayloadUnion specifics, bool in_order, int64_t arrival_time_ms,
                                 uint8_t source_version) = 0;

  virtual NACKMethod NACK() const = 0;
  virtual void SetNACKStatus(NACKMethod method) = 0;

  // The timestamp of the last frame that came in order, and when it began.
  virtual uint32_t Timestamp() const = 0;
  virtual int64_t LastReceivedTimeMs() const = 0;
  virtual uint32_t SSRC() const = 0;
  virtual std::vector<uint32_t> CSRCs() const = 0;

  // Video has neither: these return -1 and null.
  virtual int32_t Energy(std::span<uint8_t> energies) const = 0;
  virtual TelephoneEventHandler* GetTelephoneEventHandler() = 0;
};

}  // namespace VoctaRTC
