#include "common/clock.h"

#include <time.h>

#include <atomic>
#include <chrono>

namespace vocta::rtc {
namespace {

uint64_t realSteadyMs() {
  timespec now;
  clock_gettime(CLOCK_BOOTTIME, &now);
  return static_cast<uint64_t>(now.tv_sec) * 1000 + static_cast<uint64_t>(now.tv_nsec) / 1'000'000;
}

uint64_t realWallClockMs() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

std::atomic<uint64_t (*)()> g_now = realSteadyMs;
std::atomic<uint64_t (*)()> g_wallClock = realWallClockMs;

}  // namespace

uint64_t steadyMs() { return g_now.load(std::memory_order_relaxed)(); }

uint64_t wallClockMs() { return g_wallClock.load(std::memory_order_relaxed)(); }

void setSteadyClock(uint64_t (*now)()) { g_now = now ? now : realSteadyMs; }

void setWallClock(uint64_t (*now)()) { g_wallClock = now ? now : realWallClockMs; }

}  // namespace vocta::rtc
