#pragma once

#include <cstdint>
#include <optional>

namespace VoctaRTC {

// How much longer than the previous frame a frame was under way.
class VCMInterFrameDelay {
 public:
  void Reset() { *this = {}; }

  // Returns the difference in ms; 0 for the first frame, and none for one that is older than the previous.
  std::optional<int64_t> CalculateDelay(uint32_t timestamp, int64_t arrival_ms) {
    int64_t delay_ms = 0;
    if (previous_arrival_ms_) {
      const auto ticks = static_cast<int32_t>(timestamp - previous_timestamp_);
      if (ticks < 0) return std::nullopt;
      timestamp_diff_ms_ = static_cast<uint32_t>(ticks / 90.0 + 0.5);
      delay_ms = arrival_ms - *previous_arrival_ms_ - timestamp_diff_ms_;
    }
    previous_timestamp_ = timestamp;
    previous_arrival_ms_ = arrival_ms;
    return delay_ms;
  }

  // The time between the last two frames.
  uint32_t CurrentTimeStampDiffMs() const { return timestamp_diff_ms_; }

 private:
  std::optional<int64_t> previous_arrival_ms_;
  uint32_t previous_timestamp_ = 0;
  uint32_t timestamp_diff_ms_ = 0;
};

}  // namespace VoctaRTC
