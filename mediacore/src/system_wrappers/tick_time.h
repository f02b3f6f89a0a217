#pragma once

#include <cstdint>

namespace VoctaRTC {

// The monotonic clock, for intervals and time-outs. It goes on while the machine sleeps, unlike
// std::chrono::steady_clock: their times don't compare.
class TickTime {
 public:
  // Returns nanoseconds.
  static int64_t QueryOsForTicks();

  static int64_t Milliseconds() { return QueryOsForTicks() / 1'000'000; }
  static int64_t Microseconds() { return QueryOsForTicks() / 1'000; }

  // For tests: from now on time stands still and moves only by AdvanceFakeClock, in the whole process.
  static void UseFakeClock(int64_t start_ms);
  static void AdvanceFakeClock(int64_t ms);
  static void UseRealClock();
};

// For tests: the clock is fake while this lives.
struct ScopedFakeClock {
  explicit ScopedFakeClock(int64_t start_ms = 100'000) { TickTime::UseFakeClock(start_ms); }
  ~ScopedFakeClock() { TickTime::UseRealClock(); }
};

}  // namespace VoctaRTC
