#pragma once

#include <cstdint>
#include <functional>

#include "network/network_engine.h"

// For tests of what runs on the engine's loop: they wait for events, and move the time by hand. In
// between, the monotonic clocks of the whole program stand still, so that a busy machine changes nothing.
namespace vocta::rtc {

// Runs the loop until `done` holds, and the clocks too if that takes a while; false when it still doesn't
// hold after ten seconds.
bool runUntil(NetworkEngine& engine, const std::function<bool()>& done);

// Lets `ms` pass at once for the whole program: its monotonic clocks jump on in steps, and the loop runs
// after each, so that timers fire in their order and as often as they would.
void advance(NetworkEngine& engine, uint32_t ms, uint32_t stepMs = 10);

// While this is on, the SDK's wall clock moves with the others, from the start of its second 1,700,000,000.
void letWallClockFollow(bool on);

}  // namespace vocta::rtc
