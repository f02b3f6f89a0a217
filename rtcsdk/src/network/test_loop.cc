#include "network/test_loop.h"

#include <event2/event.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "common/clock.h"

namespace {

constexpr int64_t kMillisecondNs = 1'000'000;
constexpr int64_t kSecondNs = 1'000'000'000;

// The program's time is the later of the two: where it stands, and the machine's time plus the offset.
std::atomic<int64_t> g_nowNs = 0;
std::atomic<int64_t> g_offsetNs = 0;

int64_t machineNs() {
  timespec time{};
  syscall(SYS_clock_gettime, CLOCK_MONOTONIC, &time);
  return time.tv_sec * kSecondNs + time.tv_nsec;
}

int64_t nowNs() {
  const int64_t running = machineNs() + g_offsetNs.load(std::memory_order_relaxed);
  int64_t now = g_nowNs.load(std::memory_order_relaxed);
  while (now < running && !g_nowNs.compare_exchange_weak(now, running, std::memory_order_relaxed)) {
  }
  return std::max(now, running);
}

void runOnAfter(int64_t pauseNs) {
  g_offsetNs.store(nowNs() - machineNs() - pauseNs, std::memory_order_relaxed);
}

// Doesn't stop the clock for ever: whoever waits in vain for another thread must come to the end of its
// patience.
void stopClock() { runOnAfter(5 * kSecondNs); }

[[gnu::constructor]] void stopClockAtStart() { stopClock(); }

bool isMonotonic(clockid_t clock) {
  return clock == CLOCK_MONOTONIC || clock == CLOCK_MONOTONIC_COARSE || clock == CLOCK_MONOTONIC_RAW ||
         clock == CLOCK_BOOTTIME;
}

}  // namespace

// This function stands before the C library's, for the event library and the C++ clocks too.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
  if (!isMonotonic(clock)) return static_cast<int>(syscall(SYS_clock_gettime, clock, time));
  const int64_t now = nowNs();
  *time = {.tv_sec = now / kSecondNs, .tv_nsec = now % kSecondNs};
  return 0;
}

namespace vocta::rtc {

bool runUntil(NetworkEngine& engine, const std::function<bool()>& done) {
  constexpr uint32_t kPatienceMs = 10'000;
  bool isTooLate = false;
  const auto limit = engine.createTimer([&] { isTooLate = true; }, 0, false);
  limit->restart(kPatienceMs);
  // What is on its way over loopback arrives in no time.
  runOnAfter(500 * kMillisecondNs);
  while (!done() && !isTooLate) event_base_loop(engine.eventBase(), EVLOOP_ONCE);
  stopClock();
  return done();
}

void advance(NetworkEngine& engine, uint32_t ms, uint32_t stepMs) {
  while (ms > 0) {
    const uint32_t step = std::min(ms, stepMs);
    g_nowNs.fetch_add(step * kMillisecondNs, std::memory_order_relaxed);
    stopClock();
    ms -= step;
    event_base_loop(engine.eventBase(), EVLOOP_NONBLOCK);
  }
}

void letWallClockFollow(bool on) {
  static std::atomic<uint64_t> offsetMs;
  offsetMs = 1'700'000'000'000 - steadyMs();
  setWallClock(on ? +[] { return steadyMs() + offsetMs; } : nullptr);
}

}  // namespace vocta::rtc
