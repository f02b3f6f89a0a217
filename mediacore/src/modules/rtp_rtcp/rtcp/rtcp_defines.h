#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// RTCP is configured and can be queried, but no packet of it is sent or read: peers exchange their feedback
// over the back channel.
namespace VoctaRTC {

inline constexpr size_t kMaxCnameLength = 255;

constexpr int32_t RtcpIntervalMs(bool audio) { return audio ? 5000 : 1000; }

enum RTCPMethod : int32_t { kRtcpOff = 0, kRtcpCompound = 1, kRtcpNonCompound = 2 };

enum RTCPPacketType : uint32_t {
  kRtcpReport = 0x1,
  kRtcpSr = 0x2,
  kRtcpBye = 0x8,
  kRtcpPli = 0x10,
  kRtcpNack = 0x20,
  kRtcpFir = 0x40,
  kRtcpSli = 0x4000,
  kRtcpRpsi = 0x8000,
};

// A reception report (RFC 3550).
struct RTCPReportBlock {
  uint32_t remote_ssrc = 0;   // of the reporter
  uint32_t source_ssrc = 0;   // of the stream
  uint8_t fraction_lost = 0;  // in 1/256
  uint32_t cumulative_lost = 0;
  uint32_t extended_highest_sequence_number = 0;
  uint32_t jitter = 0;
  uint32_t last_sr = 0;              // the middle 32 bits of its NTP time
  uint32_t delay_since_last_sr = 0;  // in 1/65536 s
};

// A sender report (RFC 3550).
struct RTCPSenderInfo {
  uint32_t ntp_seconds = 0;
  uint32_t ntp_fraction = 0;
  uint32_t rtp_timestamp = 0;
  uint32_t packet_count = 0;
  uint32_t octet_count = 0;
};

// The VoIP metrics of RFC 3611.
struct RTCPVoIPMetric {
  uint8_t loss_rate = 0;
  uint8_t discard_rate = 0;
  uint8_t burst_density = 0;
  uint8_t gap_density = 0;
  uint16_t burst_duration = 0;
  uint16_t gap_duration = 0;
  uint16_t round_trip_delay = 0;
  uint16_t end_system_delay = 0;
  uint8_t signal_level = 0;
  uint8_t noise_level = 0;
  uint8_t rerl = 0;
  uint8_t gmin = 0;
  uint8_t r_factor = 0;
  uint8_t external_r_factor = 0;
  uint8_t mos_lq = 0;
  uint8_t mos_cq = 0;
  uint8_t receiver_configuration = 0;
  uint16_t jitter_buffer_nominal = 0;
  uint16_t jitter_buffer_maximum = 0;
  uint16_t jitter_buffer_absolute_maximum = 0;
};

// Limits of the bit rate that receivers have asked for (RFC 5104).
struct TMMBRLimit {
  uint32_t ssrc = 0;
  uint32_t bitrate_kbps = 0;
  uint32_t packet_overhead = 0;
};
using TMMBRSet = std::vector<TMMBRLimit>;

class RtcpIntraFrameObserver {
 public:
  virtual ~RtcpIntraFrameObserver() = default;
  virtual void OnReceivedIntraFrameRequest(uint32_t ssrc) = 0;
  virtual void OnLocalSsrcChanged(uint32_t old_ssrc, uint32_t new_ssrc) = 0;
};

class RtcpBandwidthObserver {
 public:
  virtual ~RtcpBandwidthObserver() = default;
  virtual void OnReceivedEstimatedBitrate(uint32_t bitrate_bps) = 0;
  virtual void OnReceivedRtcpReceiverReport(std::span<const RTCPReportBlock> blocks, uint16_t rtt_ms,
                                            int64_t now_ms) = 0;
};

// For the other events of received RTCP, of which there are none.
class RtcpFeedback {
 public:
  virtual ~RtcpFeedback() = default;
};

class RttObserver {
 public:
  virtual ~RttObserver() = default;
  virtual void OnRttUpdate(uint32_t rtt_ms) = 0;
};

}  // namespace VoctaRTC
