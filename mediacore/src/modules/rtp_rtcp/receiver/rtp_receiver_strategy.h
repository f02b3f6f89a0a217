#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "modules/rtp_rtcp/receiver/rtp_receiver.h"

namespace VoctaRTC {

// What an RTP receiver does differently for each medium. Results are 0 or -1.
class RTPReceiverStrategy {
 public:
  struct PayloadChange {
    bool reset_statistics = false;
    bool discard = false;  // the packet doesn't count as a change of the payload type
  };

  static std::unique_ptr<RTPReceiverStrategy> CreateVideoStrategy(int32_t id, RtpData* data_callback);

  virtual ~RTPReceiverStrategy() = default;

  // Completes the header and delivers the payload, which comes without its padding.
  virtual int32_t ParseRtpPacket(VrtcRTPHeader& header, const PayloadUnion& specifics, bool is_red,
                                 std::span<const uint8_t> payload, int64_t now_ms, bool is_first_packet) = 0;
  virtual PayloadChange CheckPayloadChanged(int8_t payload_type) = 0;
  virtual int32_t OnNewPayloadTypeCreated(std::string_view name, int8_t payload_type, uint32_t frequency) = 0;
  virtual int32_t InvokeOnInitializeDecoder(RtpFeedback& feedback, int32_t id, int8_t payload_type,
                                            const RtpUtility::Payload& payload) const = 0;
  virtual bool ShouldReportCsrcChanges(uint8_t payload_type) const = 0;
  virtual int32_t GetPayloadTypeFrequency() const = 0;
  // Whether a stream that has gone silent may still be alive. Video sends no silence, so it answers 0.
  virtual int32_t ProcessDeadOrAlive(uint16_t last_payload_length) const = 0;
  virtual int32_t Energy(std::span<uint8_t> energies) const = 0;
  virtual TelephoneEventHandler* GetTelephoneEventHandler() = 0;
};

}  // namespace VoctaRTC
