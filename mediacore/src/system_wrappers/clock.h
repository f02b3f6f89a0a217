#pragma once

#include <cstdint>

namespace VoctaRTC {

class Clock {
 public:
  // Seconds from 1900-01-01, where NTP starts, to 1970-01-01.
  static constexpr uint32_t kNtpEpochOffset = 2208988800u;

  // One object for the process, never destroyed.
  static Clock* GetRealTimeClock();

  static int64_t NtpToMs(uint32_t seconds, uint32_t fractions);

  virtual ~Clock() = default;

  // These two never jump, as the wall-clock time does when somebody sets it.
  virtual int64_t TimeInMilliseconds() = 0;
  virtual int64_t TimeInMicroseconds() = 0;

  // Wall-clock time; a fraction is 1/2^32 second.
  virtual void CurrentNtp(uint32_t& seconds, uint32_t& fractions) = 0;
  virtual int64_t CurrentNtpInMilliseconds() = 0;
};

// All of Clock but the source of its wall-clock time.
class RealTimeClock : public Clock {
 public:
  int64_t TimeInMilliseconds() override;
  int64_t TimeInMicroseconds() override;
  void CurrentNtp(uint32_t& seconds, uint32_t& fractions) override;
  int64_t CurrentNtpInMilliseconds() override;

 protected:
  struct TimeVal {
    int64_t seconds;  // since 1970
    int64_t microseconds;
  };
  virtual TimeVal CurrentTimeVal() = 0;

 private:
  struct NtpTime {
    uint32_t seconds;
    double fraction;
  };
  NtpTime CurrentNtpTime();
};

}  // namespace VoctaRTC
