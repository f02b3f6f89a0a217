#pragma once

#include <cstdint>

namespace vocta::rtc {

// Milliseconds on a clock that never goes back. It goes on while the machine sleeps, unlike
// std::chrono::steady_clock: their times don't compare.
uint64_t steadyMs();

// Milliseconds since 1970, as the machine believes.
uint64_t wallClockMs();

// Lets a test move the time by hand; null gives the real clock back.
void setSteadyClock(uint64_t (*now)());
void setWallClock(uint64_t (*now)());

}  // namespace vocta::rtc
