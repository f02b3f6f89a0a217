#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace VoctaRTC {

// The rates at which frames and bits enter the jitter buffer, computed at most once a second.
class IncomingRates {
 public:
  struct Rates {
    uint32_t frame_rate = 0;
    uint32_t bps = 0;
  };

  IncomingRates() = default;
  explicit IncomingRates(int64_t now_ms) : computed_ms_(now_ms) {}

  void AddFrame() { ++frames_; }
  void AddBytes(size_t bytes) { bits_ += 8 * bytes; }

  Rates Get(int64_t now_ms) {
    const int64_t elapsed_ms = std::max<int64_t>(now_ms - computed_ms_, 1);
    if (elapsed_ms < 1000 && last_.frame_rate > 0 && last_.bps > 0) return last_;

    const uint32_t previous_frame_rate = last_.frame_rate;
    last_ = {};
    if (frames_ > 0) {
      last_ = {.frame_rate = std::max(1u, static_cast<uint32_t>(frames_ * 1000.0 / elapsed_ms + 0.5)),
               .bps = static_cast<uint32_t>(10 * (100 * bits_ / elapsed_ms))};
    }
    const uint32_t smoothed_frame_rate = frames_ > 0 ? (previous_frame_rate + last_.frame_rate) / 2 : 0;
    frames_ = bits_ = 0;
    computed_ms_ = now_ms;
    return {.frame_rate = smoothed_frame_rate, .bps = last_.bps};
  }

 private:
  int64_t computed_ms_ = 0;
  int64_t frames_ = 0;
  int64_t bits_ = 0;
  Rates last_;
};

}  // namespace VoctaRTC
