#include "system_wrappers/clock.h"

#include <gtest/gtest.h>

#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

class FixedClock final : public RealTimeClock {
 public:
  FixedClock(int64_t seconds, int64_t microseconds) : time_{seconds, microseconds} {}

 private:
  TimeVal CurrentTimeVal() override { return time_; }

  const TimeVal time_;
};

TEST(ClockTest, NtpTime) {
  const struct {
    int64_t seconds, microseconds;
    uint32_t ntp_seconds, ntp_fractions;
    int64_t ntp_ms;
  } cases[] = {
      {0, 500'000, 2208988800u, 2147483648u, 2208988800500},
      {1, 1'250'000, 2208988802u, 1073741824u, 2208988802250},
      // The seconds have 32 bits and begin again in 2036.
      {2085978496, 0, 0, 0, 0},
  };
  for (const auto& expected : cases) {
    FixedClock clock(expected.seconds, expected.microseconds);
    uint32_t seconds, fractions;
    clock.CurrentNtp(seconds, fractions);
    EXPECT_EQ(seconds, expected.ntp_seconds);
    EXPECT_EQ(fractions, expected.ntp_fractions);
    EXPECT_EQ(clock.CurrentNtpInMilliseconds(), expected.ntp_ms);
  }
  EXPECT_EQ(Clock::NtpToMs(1, 2147483648u), 1500);
  EXPECT_EQ(Clock::NtpToMs(0, 4294967295u), 1000);
}

TEST(ClockTest, FakeTicksMoveByHand) {
  TickTime::UseFakeClock(5000);
  EXPECT_EQ(Clock::GetRealTimeClock()->TimeInMilliseconds(), 5000);
  TickTime::AdvanceFakeClock(20);
  EXPECT_EQ(Clock::GetRealTimeClock()->TimeInMicroseconds(), 5'020'000);
  TickTime::UseRealClock();
}

}  // namespace
}  // namespace VoctaRTC
