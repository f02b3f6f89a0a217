/*
 * Measures a stream's arrival rate and the drift of its delay from timestamps and arrival times.
 * Each packet first feeds the means in TrackDelay, then either starts a measurement or is added to
 * the running one by DoBandwidthEstimation. A measurement ends with a result or at a wrap and the
 * next packet starts another, while the means go on until the SSRC changes.
 */
#include "modules/rtp_rtcp/packet_fec/rate_meter.h"

#include <algorithm>

namespace VoctaRTC {
namespace {

constexpr int64_t kTicksPerMs = 90;
constexpr int64_t kMeasuredTicks = 1000 * kTicksPerMs;
constexpr int kMeasuredPackets = 90;

}  // namespace

void RateMeter::Means::Add(int64_t value) {
  if (added_ < baseline_.size()) baseline_[added_] = value;
  recent_[added_++ % recent_.size()] = value;
}

int64_t RateMeter::Means::Mean(const Ring& ring) const {
  const auto count = static_cast<int64_t>(std::min(added_, ring.size()));
  int64_t mean = 0;
  // Divides before adding, so the sum stays in the range of a single value. Half the count rounds:
  // with 4 values, 10 gives (2 + 10) / 4 = 3. An empty ring skips the loop and its division.
  for (const int64_t value : std::span(ring).first(count)) mean += (count / 2 + value) / count;
  return mean;
}

std::optional<RateMeter::Result> RateMeter::BandwidthEstimation(const RecvPacketInfo& packet, size_t length,
                                                                int64_t arrival) {
  if (packet.ssrc != ssrc_) {
    *this = {};
    ssrc_ = packet.ssrc;
    unwrapped_timestamp_ = packet.timestamp;
  }
  TrackDelay(packet, arrival);
  if (measurement_) return DoBandwidthEstimation(packet, length, arrival);
  measurement_ = {.start_arrival = arrival,
                  .first_timestamp = packet.timestamp,
                  .highest_timestamp = packet.timestamp,
                  .first_sequence_number = packet.seq,
                  .highest_sequence_number = packet.seq};
  return std::nullopt;
}

// A mean across the timestamps' wrap would be of no time at all.
void RateMeter::TrackDelay(const RecvPacketInfo& packet, int64_t arrival) {
  // The cast takes the shorter way round: from 4294967290 to a timestamp of 4 is +10, which gives
  // 4294967300.
  unwrapped_timestamp_ += static_cast<int32_t>(packet.timestamp - unwrapped_timestamp_);
  timestamps_.Add(unwrapped_timestamp_);
  arrivals_.Add(arrival);
}

std::optional<RateMeter::Result> RateMeter::DoBandwidthEstimation(const RecvPacketInfo& packet, size_t length,
                                                                  int64_t arrival) {
  Measurement& running = *measurement_;
  const bool wrapped = int64_t{running.highest_timestamp} - packet.timestamp > int64_t{1} << 31 ||
                       running.highest_sequence_number - packet.seq > 1 << 15;
  if (wrapped) {
    EndMeasurement();
    return std::nullopt;
  }
  running.highest_timestamp = std::max(running.highest_timestamp, packet.timestamp);
  running.highest_sequence_number = std::max(running.highest_sequence_number, packet.seq);
  running.bytes += static_cast<int64_t>(length);

  const int64_t elapsed = arrival - running.start_arrival;
  const int64_t captured = running.highest_timestamp - running.first_timestamp;
  const int packets = running.highest_sequence_number - running.first_sequence_number;
  // The divisors below must not be 0: under 90 ticks the milliseconds are 0, and packets of one
  // frame share a timestamp.
  if (elapsed < kTicksPerMs || captured == 0) return std::nullopt;
  if (elapsed < kMeasuredTicks && packets < kMeasuredPackets) return std::nullopt;

  const auto trend = static_cast<int32_t>(timestamps_.SinceBaseline() - arrivals_.SinceBaseline());
  // 125000 bytes in 1000 ms are 1000000 bit/s. With 90000 ticks captured and 99000 elapsed, the
  // deviation is -10 percent.
  const Result result{.bits_per_second = running.bytes * 8000 / (elapsed / kTicksPerMs),
                      .rate_deviation_percent = static_cast<int32_t>((captured - elapsed) * 100 / captured),
                      .delay_trend_ms = static_cast<int32_t>(trend / kTicksPerMs),
                      .highest_sequence_number = running.highest_sequence_number};
  EndMeasurement();
  return result;
}

}  // namespace VoctaRTC
