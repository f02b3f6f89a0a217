#include "network/test_loop.h"

#include <event2/event.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

namespace {

std::atomic<int64_t> g_aheadNs = 0;

bool isMonotonic(clockid_t clock) {
  return clock == CLOCK_MONOTONIC || clock == CLOCK_MONOTONIC_COARSE || clock == CLOCK_MONOTONIC_RAW ||
         clock == CLOCK_BOOTTIME;
}

}  // namespace

// Stands before the C library's, for the event library and the C++ clocks too.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
  constexpr int64_t kSecondNs = 1'000'000'000;
  const auto result = static_cast<int>(syscall(SYS_clock_gettime, clock, time));
  if (result == 0 && isMonotonic(clock)) {
    const int64_t nanoseconds = time->tv_nsec + g_aheadNs.load(std::memory_order_relaxed);
    time->tv_sec += nanoseconds / kSecondNs;
    time->tv_nsec = nanoseconds % kSecondNs;
  }
  return result;
}

namespace vocta::rtc {

bool runUntil(NetworkEngine& engine, const std::function<bool()>& done) {
  constexpr uint32_t kPatienceMs = 10'000;
  bool isTooLate = false;
  const auto limit = engine.createTimer([&] { isTooLate = true; }, 0, false);
  limit->restart(kPatienceMs);
  while (!done() && !isTooLate) event_base_loop(engine.eventBase(), EVLOOP_ONCE);
  return done();
}

void advance(NetworkEngine& engine, uint32_t ms, uint32_t stepMs) {
  constexpr int64_t kMillisecondNs = 1'000'000;
  while (ms > 0) {
    const uint32_t step = std::min(ms, stepMs);
    g_aheadNs += step * kMillisecondNs;
    ms -= step;
    event_base_loop(engine.eventBase(), EVLOOP_NONBLOCK);
  }
}

}  // namespace vocta::rtc
