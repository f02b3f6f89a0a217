/*
 * Maps an RTP timestamp to the sender's wall clock along a line through two measurements.
 * RtpToNtpMs first unwraps the timestamps to 64 bits against the oldest measurement, which puts
 * them on one scale, then takes the slope from CalculateFrequency and solves for the time.
 */
#include "modules/rtp_rtcp/rtcp/rtp_to_ntp.h"

#include "system_wrappers/clock.h"

namespace VoctaRTC::synchronization {

int CheckForWrapArounds(uint32_t new_timestamp, uint32_t old_timestamp) {
  // From 0xFFFFFFF0 to 10 the 32-bit distance is +26 though the number is smaller, so the result
  // is 1; the reverse gives -1. From 10 to 5 is a plain step back, 0.
  if (new_timestamp < old_timestamp) return static_cast<int32_t>(new_timestamp - old_timestamp) > 0 ? 1 : 0;
  return static_cast<int32_t>(old_timestamp - new_timestamp) > 0 ? -1 : 0;
}

bool CompensateForWrapAround(uint32_t new_timestamp, uint32_t old_timestamp, int64_t* unwrapped) {
  const int64_t wraps = CheckForWrapArounds(new_timestamp, old_timestamp);
  if (wraps < 0) return false;
  *unwrapped = new_timestamp + (wraps << 32);
  return true;
}

bool CalculateFrequency(int64_t ntp_ms1, uint32_t rtp_timestamp1, int64_t ntp_ms2, uint32_t rtp_timestamp2,
                        double* frequency_khz) {
  // Keeps the divisor above zero, and so rejects a list with a single measurement, which is both
  // newest and oldest.
  if (ntp_ms1 <= ntp_ms2) return false;
  *frequency_khz = (rtp_timestamp1 - rtp_timestamp2) / static_cast<double>(ntp_ms1 - ntp_ms2);
  return true;
}

bool RtpToNtpMs(int64_t rtp_timestamp, const RtcpList& measurements, int64_t* ntp_ms) {
  if (measurements.empty()) return false;
  const RtcpMeasurement& newest = measurements.front();
  const RtcpMeasurement& oldest = measurements.back();
  const int64_t newest_ms = Clock::NtpToMs(newest.ntp_seconds, newest.ntp_fraction);
  const int64_t oldest_ms = Clock::NtpToMs(oldest.ntp_seconds, oldest.ntp_fraction);
  int64_t newest_ticks;
  int64_t ticks;
  double khz;
  if (!CompensateForWrapAround(newest.rtp_timestamp, oldest.rtp_timestamp, &newest_ticks) ||
      !CompensateForWrapAround(static_cast<uint32_t>(rtp_timestamp), oldest.rtp_timestamp, &ticks) ||
      !CalculateFrequency(newest_ms, newest.rtp_timestamp, oldest_ms, oldest.rtp_timestamp, &khz) ||
      khz == 0) {
    return false;
  }
  // With 0 ticks at 1000 ms and 90000 at 2000 ms, khz is 90 and the offset -90000; timestamp
  // 135000 then gives 225000 / 90 = 2500 ms. The 0.5 rounds.
  const double offset = static_cast<double>(newest_ticks) - khz * static_cast<double>(newest_ms);
  const double result = (static_cast<double>(ticks) - offset) / khz + 0.5;
  // Converting a double outside the range of int64_t would be undefined.
  if (result < 0 || result >= 0x1p63) return false;
  *ntp_ms = static_cast<int64_t>(result);
  return true;
}

}  // namespace VoctaRTC::synchronization
