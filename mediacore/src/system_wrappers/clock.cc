#include "system_wrappers/clock.h"

#include <sys/time.h>

#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr double kFractionsPerSecond = 4294967296.0;
constexpr double kFractionsPerMs = kFractionsPerSecond / 1000;

class UnixRealTimeClock final : public RealTimeClock {
 private:
  TimeVal CurrentTimeVal() override {
    timeval now;
    gettimeofday(&now, nullptr);
    return {now.tv_sec, now.tv_usec};
  }
};

}  // namespace

Clock* Clock::GetRealTimeClock() {
  static Clock* const clock = new UnixRealTimeClock;
  return clock;
}

int64_t Clock::NtpToMs(uint32_t seconds, uint32_t fractions) {
  return int64_t{seconds} * 1000 + static_cast<int64_t>(fractions / kFractionsPerMs + 0.5);
}

int64_t RealTimeClock::TimeInMilliseconds() { return TickTime::Milliseconds(); }

int64_t RealTimeClock::TimeInMicroseconds() { return TickTime::Microseconds(); }

void RealTimeClock::CurrentNtp(uint32_t& seconds, uint32_t& fractions) {
  const NtpTime now = CurrentNtpTime();
  seconds = now.seconds;
  fractions = static_cast<uint32_t>(static_cast<int64_t>(now.fraction * kFractionsPerSecond + 0.5));
}

int64_t RealTimeClock::CurrentNtpInMilliseconds() {
  const NtpTime now = CurrentNtpTime();
  return int64_t{now.seconds} * 1000 + static_cast<int64_t>(now.fraction * 1000 + 0.5);
}

RealTimeClock::NtpTime RealTimeClock::CurrentNtpTime() {
  const TimeVal now = CurrentTimeVal();
  NtpTime ntp{static_cast<uint32_t>(now.seconds + kNtpEpochOffset), now.microseconds / 1e6};
  // Some sources leave whole seconds in the microseconds.
  if (ntp.fraction >= 1) {
    ntp.fraction -= 1;
    ++ntp.seconds;
  } else if (ntp.fraction < -1) {
    ntp.fraction += 1;
    --ntp.seconds;
  }
  return ntp;
}

}  // namespace VoctaRTC
