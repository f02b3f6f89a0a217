/*
 * Counts the packets and bytes of a received RTP stream and derives loss and jitter for reception
 * reports. IncomingPacket feeds the counters; after the first packet, one that InOrder accepts
 * goes on to AddInOrder, which moves the highest sequence number and passes new timestamps to
 * UpdateJitter. GetStatistics has MakeReport turn the counters into a report, with loss measured
 * against the report before. The public methods here take lock_, which isn't recursive, and the
 * private ones rely on it being held, so the public ones must not call one another.
 */
#include "modules/rtp_rtcp/receiver/stream_statistician_impl.h"

#include <algorithm>
#include <cmath>

#include "modules/rtp_rtcp/formats/rtp_utility.h"
#include "system_wrappers/clock.h"

namespace VoctaRTC {
namespace {

// A larger change of the transit time, 5 s of video, is a jump of the timestamps.
constexpr int64_t kMaxTransitChange = 450000;

}  // namespace

StreamStatisticianImpl::Arrival StreamStatisticianImpl::Now() const {
  Arrival now{.ms = clock_.TimeInMilliseconds()};
  clock_.CurrentNtp(now.ntp_seconds, now.ntp_fraction);
  return now;
}

void StreamStatisticianImpl::IncomingPacket(const RTPHeader& header, size_t bytes, bool retransmitted) {
  std::scoped_lock hold(lock_);
  bitrate_.Update(bytes);
  if (!counters_.started) {
    counters_ = {.started = true,
                 .first_sequence_number = header.sequence_number,
                 .highest_sequence_number = header.sequence_number,
                 .bytes = static_cast<uint32_t>(bytes),
                 .in_order_packets = 1};
    last_arrival_ = Now();
    return;
  }
  counters_.bytes += static_cast<uint32_t>(bytes);
  if (InOrder(header.sequence_number)) {
    AddInOrder(header);
  } else {
    // The flag matters only here: a retransmission that advances the sequence counts as in order,
    // and so does a late packet or duplicate without the flag.
    ++(retransmitted ? counters_.retransmitted_packets : counters_.in_order_packets);
  }
  packet_overhead_ = (15 * packet_overhead_ + header.header_length + header.padding_length) >> 4;
}

void StreamStatisticianImpl::AddInOrder(const RTPHeader& header) {
  const Arrival arrival = Now();
  ++counters_.in_order_packets;
  // Has to run before the highest number is replaced. Going from 65535 to 0 is in order yet
  // smaller, which marks a wrap.
  if (header.sequence_number < counters_.highest_sequence_number) ++counters_.wraps;
  counters_.highest_sequence_number = header.sequence_number;
  // Packets that share a timestamp give one jitter sample. last_timestamp_ and last_arrival_ must
  // still describe the previous packet here.
  if (header.timestamp != last_timestamp_) UpdateJitter(header, arrival);
  last_timestamp_ = header.timestamp;
  last_arrival_ = arrival;
}

// RFC 3550, 6.4.1.
void StreamStatisticianImpl::UpdateJitter(const RTPHeader& header, const Arrival& arrival) {
  const auto ticks = [&](const Arrival& time) {
    return RtpUtility::ConvertNTPTimeToRTP(time.ntp_seconds, time.ntp_fraction,
                                           header.payload_type_frequency);
  };
  // Unsigned arithmetic lets either clock wrap, and the signed cast then recovers a small change
  // in either direction.
  const uint32_t difference = (ticks(arrival) - ticks(*last_arrival_)) - (header.timestamp - last_timestamp_);
  const int64_t change = std::abs(int64_t{static_cast<int32_t>(difference)});
  // The stored value is 16 times the jitter, so the gain of 1/16 keeps its fraction; the 8 rounds.
  // From 0, a change of 160 ticks gives (2560 + 8) >> 4 = 160, a jitter of 10 ticks.
  if (change < kMaxTransitChange) counters_.jitter_q4 += (16 * change - counters_.jitter_q4 + 8) >> 4;
}

bool StreamStatisticianImpl::InOrder(uint16_t sequence_number) const {
  // The 16-bit casts make distances wrap: after 65535, number 0 is 1 ahead. With a threshold of 50
  // and a highest number of 1000, 951 to 1000 are out of order, while 950 is far enough back to
  // count as in order again.
  const int64_t ahead = sequence_number - counters_.highest_sequence_number;
  return !last_arrival_ || static_cast<int16_t>(ahead) > 0 ||
         static_cast<int16_t>(ahead + max_reordering_threshold_) <= 0;
}

bool StreamStatisticianImpl::GetStatistics(Statistics* statistics, bool reset) {
  std::scoped_lock hold(lock_);
  if (counters_.first_sequence_number == 0 && counters_.bytes == 0) return false;
  // A new report becomes the base of the next loss interval. Without reset the last one is handed
  // out again, and there is none before the first call with reset.
  if (reset) counters_.last_report = MakeReport();
  if (!counters_.last_report) return false;
  *statistics = counters_.last_report->statistics;
  return true;
}

StreamStatisticianImpl::Report StreamStatisticianImpl::MakeReport() const {
  const uint16_t highest = counters_.highest_sequence_number;
  // The first base is one below the first number, so that packet is itself expected. First 100,
  // highest 109 and 8 packets give 10 expected, 2 missing and a fraction of 255 * 2 / 10 = 51.
  const Report last = counters_.last_report.value_or(
      Report{.highest_sequence_number = static_cast<uint16_t>(counters_.first_sequence_number - 1)});
  // A number that is smaller has wrapped, unless it lies so far back that the sender has begun again.
  const auto ahead = static_cast<uint16_t>(highest - last.highest_sequence_number);
  const uint32_t expected = highest >= last.highest_sequence_number || ahead < 0x8000 ? ahead : 0;
  // Duplicates and late packets can outnumber the expected ones; the min keeps the unsigned
  // subtraction from going below zero.
  const uint32_t missing = expected - std::min(counters_.packets() - last.packets, expected);

  Statistics statistics = last.statistics;
  statistics.fraction_lost = expected > 0 ? 255 * missing / expected : 0;
  statistics.cumulative_lost += missing;
  statistics.extended_highest_sequence_number = uint32_t{counters_.wraps} << 16 | highest;
  statistics.jitter = counters_.jitter_q4 >> 4;
  statistics.max_jitter = std::max(statistics.max_jitter, statistics.jitter);
  return {.statistics = statistics, .packets = counters_.packets(), .highest_sequence_number = highest};
}

bool StreamStatisticianImpl::IsRetransmitOfOldPacket(const RTPHeader& header, int32_t min_rtt_ms) const {
  std::scoped_lock hold(lock_);
  // InOrder accepts everything until a packet has arrived, so last_arrival_ is set past this line.
  // A frequency below 1000 would make the divisor ticks_per_ms zero.
  if (InOrder(header.sequence_number) || header.payload_type_frequency < 1000) return false;
  const uint32_t ticks_per_ms = header.payload_type_frequency / 1000;
  const int64_t due_ms = static_cast<int32_t>((header.timestamp - last_timestamp_) / ticks_per_ms);
  const float deviation_ms = std::sqrt(static_cast<float>(counters_.jitter_q4 >> 4)) / ticks_per_ms;
  const int allowance_ms =
      min_rtt_ms != 0 ? min_rtt_ms / 3 + 1 : std::max(static_cast<int>(2 * deviation_ms), 1);
  return clock_.TimeInMilliseconds() - last_arrival_->ms > due_ms + allowance_ms;
}

bool StreamStatisticianImpl::IsPacketInOrder(uint16_t sequence_number) const {
  std::scoped_lock hold(lock_);
  return InOrder(sequence_number);
}

void StreamStatisticianImpl::GetDataCounters(uint32_t* bytes, uint32_t* packets) const {
  std::scoped_lock hold(lock_);
  if (bytes) *bytes = counters_.bytes;
  if (packets) *packets = counters_.packets();
}

void StreamStatisticianImpl::ResetStatistics() {
  std::scoped_lock hold(lock_);
  // The last arrival survives, so LastReceiveTimeNtp keeps answering.
  counters_ = {};
}

void StreamStatisticianImpl::SetMaxReorderingThreshold(int32_t threshold) {
  std::scoped_lock hold(lock_);
  max_reordering_threshold_ = threshold;
}

void StreamStatisticianImpl::LastReceiveTimeNtp(uint32_t* seconds, uint32_t* fraction) const {
  std::scoped_lock hold(lock_);
  const Arrival arrival = last_arrival_.value_or(Arrival{});
  *seconds = arrival.ntp_seconds;
  *fraction = arrival.ntp_fraction;
}

}  // namespace VoctaRTC
