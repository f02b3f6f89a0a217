/*
 * Tracks the sequence numbers and transit times of one stream and derives loss and jitter from
 * them on request. Init() has to come before the first Update(), since losses are counted from its
 * sequence number.
 */
#include "modules/audio_coding/neteq/statistics/rtcp.h"

#include <algorithm>
#include <cstdlib>

namespace VoctaRTC {

void Rtcp::Init(uint16_t first_sequence_number) {
  *this = Rtcp();
  base_sequence_number_ = highest_sequence_number_ = first_sequence_number;
}

void Rtcp::Update(uint16_t sequence_number, uint32_t rtp_timestamp, uint32_t receive_timestamp) {
  ++received_;
  // The signed 16-bit difference puts 0 one step after 65535. A number that is ahead and yet
  // smaller therefore means a wrap, while a late packet changes nothing here.
  if (static_cast<int16_t>(sequence_number - highest_sequence_number_) >= 0) {
    if (sequence_number < highest_sequence_number_) ++cycles_;
    highest_sequence_number_ = sequence_number;
  }
  const uint32_t transit = rtp_timestamp - receive_timestamp;
  if (received_ > 1) {
    const int64_t change = std::abs(int64_t{static_cast<int32_t>(transit - transit_)});
    jitter_ += static_cast<int32_t>(((change << 4) - jitter_ + 8) >> 4);
  }
  transit_ = transit;
}

void Rtcp::GetStatistics(bool no_reset, RtcpStatistics* statistics) {
  const uint32_t highest = uint32_t{cycles_} << 16 | highest_sequence_number_;
  const uint32_t expected = highest - base_sequence_number_ + 1;
  const uint32_t expected_now = expected - expected_at_report_;
  const auto lost_now = static_cast<int32_t>(expected_now - (received_ - received_at_report_));

  statistics->extended_highest_sequence_number = highest;
  statistics->cumulative_lost =
      received_ > 0 && expected > received_ ? std::min(expected - received_, 0xFFFFFFu) : 0;
  // In units of 1/256. The loss of all packets would give 256, which doesn't fit a byte, and
  // duplicates can make `lost_now` negative, which counts as 0.
  statistics->fraction_lost =
      received_ > 0 && expected_now > 0 && lost_now > 0
          ? static_cast<uint8_t>(std::min<uint64_t>(uint64_t(lost_now) * 256 / expected_now, 255))
          : 0;
  statistics->jitter = jitter_ >> 4;

  if (no_reset) return;
  expected_at_report_ = expected;
  received_at_report_ = received_;
}

}  // namespace VoctaRTC
