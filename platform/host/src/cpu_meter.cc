/*
 * Measures processor load as the difference between two readings of running totals: the process's
 * time against the monotonic clock, and the busy ticks in /proc/stat against all ticks. Each
 * reading is stored as the base for the next. A simulated host skips all this and reports the load
 * set in the environment.
 */
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <string>
#include <utility>

#include "platform/host.h"
#include "platform/simulated_host.h"

namespace host {
namespace {

uint64_t nanoseconds(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return time.tv_sec * 1'000'000'000ull + time.tv_nsec;
}

struct SystemTicks {
  uint64_t total = 0;
  uint64_t busy = 0;
};

SystemTicks systemTicks() {
  // Ticks that all cores spent as: user, nice, system, idle, waiting for a disk, ...
  constexpr int kIdle = 3, kDiskWait = 4, kStates = 8;
  std::ifstream file("/proc/stat");
  std::string label;
  // The first line sums up all cores; its label has to be skipped to reach the numbers.
  file >> label;
  SystemTicks result;
  for (int state = 0; state < kStates; ++state) {
    uint64_t ticks = 0;
    file >> ticks;
    result.total += ticks;
    if (state != kIdle && state != kDiskWait) result.busy += ticks;
  }
  return result;
}

int32_t load(uint64_t part, uint64_t whole) {
  // 25 ms of 100 ms give 2500. A process busy on two cores reaches 20000. Two readings within the
  // same tick give 0 instead of a division by zero.
  return whole ? static_cast<int32_t>(10'000.0 * static_cast<double>(part) / static_cast<double>(whole)) : 0;
}

}  // namespace

CpuMeter::Load CpuMeter::read() {
  if (isSimulated()) {
    const char* text = std::getenv(kSimulatedLoadVariable);
    const int32_t simulated = text ? std::atoi(text) : 0;
    return {simulated, simulated};
  }
  const uint64_t wallNs = nanoseconds(CLOCK_MONOTONIC);
  const uint64_t processNs = nanoseconds(CLOCK_PROCESS_CPUTIME_ID);
  const SystemTicks system = systemTicks();
  const uint64_t passedNs = wallNs - std::exchange(m_wallNs, wallNs);
  const uint64_t usedNs = processNs - std::exchange(m_processNs, processNs);
  const uint64_t ticks = system.total - std::exchange(m_systemTicks, system.total);
  const uint64_t busyTicks = system.busy - std::exchange(m_busyTicks, system.busy);
  return {load(usedNs, passedNs), load(busyTicks, ticks)};
}

}  // namespace host
