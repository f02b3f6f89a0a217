#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "system_wrappers/tick_time.h"

namespace VoctaRTC {

// Says when periodic work is due. Periods that were missed are due at once, one after the other.
class TimeScheduler {
 public:
  explicit TimeScheduler(int64_t period_ms) : period_ms_(period_ms) {}

  // Notes that the work has been done once.
  void UpdateScheduler() {
    if (!last_ms_) {
      last_ms_ = TickTime::Milliseconds();
    } else if (pending_ > 0) {
      --pending_;
    } else {
      const int64_t periods = std::max<int64_t>(1, (TickTime::Milliseconds() - *last_ms_) / period_ms_);
      *last_ms_ += periods * period_ms_;
      pending_ = periods - 1;
    }
  }

  int64_t TimeToNextUpdate() const {
    if (!last_ms_ || pending_ > 0) return 0;
    return std::max<int64_t>(0, period_ms_ - (TickTime::Milliseconds() - *last_ms_));
  }

 private:
  const int64_t period_ms_;
  std::optional<int64_t> last_ms_;
  int64_t pending_ = 0;
};

}  // namespace VoctaRTC
