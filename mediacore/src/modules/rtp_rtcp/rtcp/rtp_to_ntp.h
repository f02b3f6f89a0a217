#pragma once

#include <cstdint>
#include <list>

// Converts a stream's RTP timestamps to its sender's wall clock. A failure leaves the output alone.
namespace VoctaRTC::synchronization {

// One moment on both clocks.
struct RtcpMeasurement {
  uint32_t ntp_seconds = 0;
  uint32_t ntp_fraction = 0;
  uint32_t rtp_timestamp = 0;
};

// Newest first.
using RtcpList = std::list<RtcpMeasurement>;

// Goes along the line through the newest and the oldest measurement; both clocks must have moved between
// them. The low 32 bits of the timestamp count.
bool RtpToNtpMs(int64_t rtp_timestamp, const RtcpList& measurements, int64_t* ntp_ms);

// Returns 1 when the counter has wrapped since the old timestamp, -1 when the new one lies before a wrap,
// else 0.
int CheckForWrapArounds(uint32_t new_timestamp, uint32_t old_timestamp);
bool CompensateForWrapAround(uint32_t new_timestamp, uint32_t old_timestamp, int64_t* unwrapped);
// The frequency is in ticks per ms; the first pair has to be the later one.
bool CalculateFrequency(int64_t ntp_ms1, uint32_t rtp_timestamp1, int64_t ntp_ms2, uint32_t rtp_timestamp2,
                        double* frequency_khz);

}  // namespace VoctaRTC::synchronization
