#include "common/clock.h"

#include <atomic>
#include <chrono>

namespace vocta::rtc {
namespace {

uint64_t realSteadyMs() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

std::atomic<uint64_t (*)()> g_now = realSteadyMs;

}  // namespace

uint64_t steadyMs() { return g_now.load(std::memory_order_relaxed)(); }

uint64_t wallClockMs() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

void setSteadyClock(uint64_t (*now)()) { g_now = now ? now : realSteadyMs; }

}  // namespace vocta::rtc
