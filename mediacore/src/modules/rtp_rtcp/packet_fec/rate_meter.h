#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "modules/rtp_rtcp/packet_fec/evp_packet.h"

namespace VoctaRTC {

// Measures how fast a stream arrives, over a second or 90 packets, and how its delay has moved since it
// began. Times are in ticks of 90 kHz.
class RateMeter {
 public:
  struct Result {
    int64_t bits_per_second = 0;
    int32_t rate_deviation_percent = 0;  // negative when it arrives more slowly than it was captured
    int32_t delay_trend_ms = 0;          // negative when the delay has grown
    uint16_t highest_sequence_number = 0;
  };

  // Returns a result when the packet ends a measurement.
  std::optional<Result> BandwidthEstimation(const RecvPacketInfo& packet, size_t length, int64_t arrival);
  void EndMeasurement() { measurement_.reset(); }

 private:
  // The mean of the last ten values, and of the first ten.
  class Means {
   public:
    void Add(int64_t value);
    int64_t SinceBaseline() const { return Mean(recent_) - Mean(baseline_); }

   private:
    using Ring = std::array<int64_t, 10>;
    int64_t Mean(const Ring& ring) const;

    Ring recent_ = {};
    Ring baseline_ = {};
    size_t added_ = 0;
  };

  struct Measurement {
    int64_t start_arrival;
    uint32_t first_timestamp;
    uint32_t highest_timestamp;
    uint16_t first_sequence_number;
    uint16_t highest_sequence_number;
    int64_t bytes = 0;  // without the first packet, which came before the time began
  };

  void TrackDelay(const RecvPacketInfo& packet, int64_t arrival);
  std::optional<Result> DoBandwidthEstimation(const RecvPacketInfo& packet, size_t length, int64_t arrival);

  std::optional<uint32_t> ssrc_;
  int64_t unwrapped_timestamp_ = 0;
  Means arrivals_;
  Means timestamps_;
  std::optional<Measurement> measurement_;
};

}  // namespace VoctaRTC
