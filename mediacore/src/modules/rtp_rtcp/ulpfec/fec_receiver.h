#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "modules/rtp_rtcp/rtp_rtcp_defines.h"

namespace VoctaRTC {

// Unwraps RED packets and rebuilds lost media from the ULPFEC packets among them. Results are 0 or -1.
class FecReceiver {
 public:
  // The callback gets every media packet through OnRecoveredPacket, and may call back in.
  static std::unique_ptr<FecReceiver> Create(int32_t id, RtpData* callback);

  virtual ~FecReceiver() = default;
  // `packet` is the whole RTP packet. Call ProcessReceivedFec after each.
  virtual int32_t AddReceivedRedPacket(const RTPHeader& header, std::span<const uint8_t> packet,
                                       uint8_t ulpfec_payload_type) = 0;
  // Stops when the callback refuses a packet; the next call goes on there.
  virtual int32_t ProcessReceivedFec() = 0;
};

}  // namespace VoctaRTC
