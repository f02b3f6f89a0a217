#pragma once

#include <cstdint>

#include "common_rtp/rtp_records.h"

namespace VoctaRTC {

// The receiver's statistics of a stream (RFC 3550).
class Rtcp {
 public:
  void Init(uint16_t first_sequence_number);
  // To be called for every received packet.
  void Update(uint16_t sequence_number, uint32_t rtp_timestamp, uint32_t receive_timestamp);
  // `no_reset` leaves the present report period open.
  void GetStatistics(bool no_reset, RtcpStatistics* statistics);

 private:
  uint16_t cycles_ = 0;  // how often the sequence numbers wrapped around
  uint16_t highest_sequence_number_ = 0;
  uint16_t base_sequence_number_ = 0;
  uint32_t received_ = 0;
  uint32_t received_at_report_ = 0;
  uint32_t expected_at_report_ = 0;
  uint32_t jitter_ = 0;  // Q4
  uint32_t transit_ = 0;
};

}  // namespace VoctaRTC
