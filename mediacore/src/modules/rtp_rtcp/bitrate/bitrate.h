#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>

namespace VoctaRTC {

class Clock;

// Counts packets, and averages their rate over the last ten intervals between calls of Process. Rates are in
// bit/s and packets/s. Callable from any thread.
class Bitrate {
 public:
  explicit Bitrate(Clock* clock) : clock_(*clock) {}

  void Update(size_t bytes);
  // Ends an interval of 100 ms or more; one of more than 10 s is thrown away.
  void Process();

  uint32_t BitrateLast() const;
  // Includes the bytes that came since the last interval.
  uint32_t BitrateNow() const;
  uint32_t PacketRate() const;
  int64_t time_last_rate_update() const;

 private:
  struct Sample {
    int64_t packet_rate = 0;
    int64_t bitrate = 0;
    int64_t interval_ms = 0;
  };

  uint32_t Mean(int64_t Sample::*rate) const;

  Clock& clock_;
  mutable std::mutex lock_;
  std::array<Sample, 10> samples_;
  size_t next_index_ = 0;
  int64_t time_last_rate_update_ = 0;
  int64_t byte_count_ = 0;
  int64_t packet_count_ = 0;
};

}  // namespace VoctaRTC
