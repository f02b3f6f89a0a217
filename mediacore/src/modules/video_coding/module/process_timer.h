#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "system_wrappers/clock.h"

namespace VoctaRTC {

// When a piece of periodic work is due.
class VCMProcessTimer {
 public:
  VCMProcessTimer(uint32_t period_ms, Clock& clock)
      : clock_(clock), period_ms_(period_ms), latest_ms_(clock.TimeInMilliseconds()) {}

  uint32_t Period() const { return period_ms_; }
  int32_t TimeUntilProcess() const {
    return std::max<int64_t>(latest_ms_ + period_ms_ - clock_.TimeInMilliseconds(), 0);
  }
  void Processed() { latest_ms_ = clock_.TimeInMilliseconds(); }

  // Returns true and begins the next period when the work is due.
  bool TakeTurn() {
    if (TimeUntilProcess() > 0) return false;
    Processed();
    return true;
  }

 private:
  Clock& clock_;
  const uint32_t period_ms_;
  std::atomic<int64_t> latest_ms_;
};

}  // namespace VoctaRTC
