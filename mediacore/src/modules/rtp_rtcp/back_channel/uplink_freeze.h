#pragma once

#include <cstdint>
#include <utility>

namespace VoctaRTC {

// How often and how long the uplink was too weak for a broadcast.
class UplinkFreeze {
 public:
  // The estimate needs time to climb, so the start of a stream doesn't count.
  explicit UplinkFreeze(int64_t now_ms = 0) : mark_ms_(now_ms + 35000) {}

  void Update(bool starved, int64_t now_ms) {
    if (starved == frozen_) return;
    if (frozen_) {
      Count(now_ms);
      frozen_ = false;
    } else if (now_ms > mark_ms_) {
      mark_ms_ = now_ms;
      frozen_ = true;
    }
  }

  // These two count from when they were last taken. A freeze that goes on is counted each time that the time
  // is taken.
  int32_t TakeTimeMs(int64_t now_ms) {
    if (frozen_) {
      Count(now_ms);
      mark_ms_ = now_ms;
    }
    return static_cast<int32_t>(std::exchange(time_ms_, 0));
  }
  uint32_t TakeCount() { return std::exchange(count_, 0); }

 private:
  void Count(int64_t now_ms) {
    time_ms_ += now_ms - mark_ms_;
    ++count_;
  }

  bool frozen_ = false;
  int64_t mark_ms_;  // while frozen, since when; otherwise no freeze begins before it
  int64_t time_ms_ = 0;
  uint32_t count_ = 0;
};

}  // namespace VoctaRTC
