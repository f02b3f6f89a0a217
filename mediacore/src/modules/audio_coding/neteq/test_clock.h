/*
 * Answers its readings from one millisecond count that moves only when somebody writes it; the NTP
 * seconds and fractions stay at zero.
 */
#pragma once

#include <cstdint>

#include "system_wrappers/clock.h"

namespace VoctaRTC {

// Time that the test moves.
struct TestClock final : Clock {
  int64_t TimeInMilliseconds() override { return now; }
  int64_t TimeInMicroseconds() override { return now * 1000; }
  void CurrentNtp(uint32_t& seconds, uint32_t& fractions) override { seconds = fractions = 0; }
  int64_t CurrentNtpInMilliseconds() override { return now; }

  int64_t now = 0;  // ms
};

}  // namespace VoctaRTC
