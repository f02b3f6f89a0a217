#include "system_wrappers/tick_time.h"

#include <time.h>

#include <atomic>

namespace VoctaRTC {
namespace {

constexpr int64_t kReal = -1;
std::atomic<int64_t> fake_ticks = kReal;

}  // namespace

int64_t TickTime::QueryOsForTicks() {
  const int64_t fake = fake_ticks.load(std::memory_order_relaxed);
  if (fake != kReal) return fake;
  timespec now;
  clock_gettime(CLOCK_BOOTTIME, &now);
  return int64_t{now.tv_sec} * 1'000'000'000 + now.tv_nsec;
}

void TickTime::UseFakeClock(int64_t start_ms) { fake_ticks = start_ms * 1'000'000; }
void TickTime::AdvanceFakeClock(int64_t ms) { fake_ticks += ms * 1'000'000; }
void TickTime::UseRealClock() { fake_ticks = kReal; }

}  // namespace VoctaRTC
