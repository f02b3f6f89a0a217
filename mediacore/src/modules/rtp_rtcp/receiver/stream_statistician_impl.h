/*
 * Holds the state behind a stream's receive statistics, split by lifetime: Counters start again
 * with ResetStatistics, while the last arrival, the last timestamp and the reordering threshold
 * live on. The last report sits inside Counters, so a reset also drops the base of the next loss
 * figure, and MakeReport never subtracts an old packet count from a fresh one.
 */
#pragma once

#include <mutex>
#include <optional>

#include "modules/rtp_rtcp/bitrate/bitrate.h"
#include "modules/rtp_rtcp/receiver/receive_statistics.h"

namespace VoctaRTC {

class StreamStatisticianImpl final : public StreamStatistician {
 public:
  explicit StreamStatisticianImpl(Clock& clock) : clock_(clock), bitrate_(&clock) {}

  void IncomingPacket(const RTPHeader& header, size_t bytes, bool retransmitted);
  void SetMaxReorderingThreshold(int32_t threshold);
  void ProcessBitrate() { bitrate_.Process(); }

  bool GetStatistics(Statistics* statistics, bool reset) override;
  void GetDataCounters(uint32_t* bytes, uint32_t* packets) const override;
  uint32_t BitrateReceived() const override { return bitrate_.BitrateNow(); }
  void ResetStatistics() override;
  bool IsRetransmitOfOldPacket(const RTPHeader& header, int32_t min_rtt_ms) const override;
  bool IsPacketInOrder(uint16_t sequence_number) const override;
  void LastReceiveTimeNtp(uint32_t* seconds, uint32_t* fraction) const override;

 private:
  // One moment on two clocks: ms serves the retransmission check, and the NTP pair is converted to
  // RTP ticks for the jitter.
  struct Arrival {
    int64_t ms = 0;
    uint32_t ntp_seconds = 0;
    uint32_t ntp_fraction = 0;
  };
  struct Report {
    Statistics statistics = {};
    // With the next field, the base that MakeReport subtracts to get the packets received and
    // expected since.
    uint32_t packets = 0;
    uint16_t highest_sequence_number = 0;
  };
  // What a reset clears.
  struct Counters {
    bool started = false;
    uint16_t first_sequence_number = 0;
    uint16_t highest_sequence_number = 0;
    // Becomes the upper 16 bits of the extended highest sequence number.
    uint16_t wraps = 0;
    uint32_t bytes = 0;
    uint32_t in_order_packets = 0;
    uint32_t retransmitted_packets = 0;
    // In RTP ticks times 16.
    uint32_t jitter_q4 = 0;
    std::optional<Report> last_report = std::nullopt;

    uint32_t packets() const { return in_order_packets + retransmitted_packets; }
  };

  Arrival Now() const;
  bool InOrder(uint16_t sequence_number) const;
  void AddInOrder(const RTPHeader& header);
  void UpdateJitter(const RTPHeader& header, const Arrival& arrival);
  Report MakeReport() const;

  Clock& clock_;
  Bitrate bitrate_;
  mutable std::mutex lock_;
  // In packets; one at least this far behind the highest counts as in order.
  int32_t max_reordering_threshold_ = 50;
  std::optional<Arrival> last_arrival_;  // of a packet in order
  uint32_t last_timestamp_ = 0;
  uint32_t packet_overhead_ = kRtpHeaderSize;  // smoothed
  Counters counters_;
};

}  // namespace VoctaRTC
