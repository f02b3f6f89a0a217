#pragma once

#include <cstdint>
#include <optional>

#include "modules/rtp_rtcp/bitrate/bwe_defines.h"

namespace VoctaRTC {

// Raises the estimate while the path is normal, holds it while a queue drains, and sets it below the incoming
// rate on over-use. Rates are in bit/s, times in ms.
class RemoteRateControl {
 public:
  void Reset() { *this = {}; }
  void SetRtt(uint32_t rtt) { rtt_ = rtt; }

  // The input waits for UpdateBandwidthEstimate; over-use isn't replaced by a later state.
  RateControlRegion Update(const RateControlInput& input, int64_t now);
  uint32_t UpdateBandwidthEstimate(int64_t now);

  bool ValidEstimate() const { return valid_; }
  uint32_t LatestEstimate() const { return current_bitrate_; }
  // Whether the rate is to fall again while over-use goes on.
  bool TimeToReduceFurther(int64_t now, uint32_t incoming_bitrate) const;

 private:
  static constexpr uint32_t kMinBitrate = 30'000;
  static constexpr uint32_t kMaxBitrate = 30'000'000;

  enum RateControlState { kRcHold, kRcIncrease, kRcDecrease };

  uint32_t ChangeBitRate(int64_t now);
  void ChangeState(int64_t now);
  uint32_t Increase(int64_t now);
  uint32_t Decrease();
  // Returns the present rate when the new one has run too far ahead of what comes in.
  uint32_t UnlessTooHigh(uint32_t bitrate, int64_t now);
  double RateIncreaseFactor(int64_t now, double response_time) const;
  void UpdateMaxBitRateEstimate();
  void ChangeRegion(RateControlRegion region);

  float IncomingKbps() const { return static_cast<float>(input_.incoming_bitrate) / 1000; }
  // The average maximum, this many standard deviations further.
  float MaxKbpsPlus(float deviations) const;

  uint32_t current_bitrate_ = kMaxBitrate;
  uint32_t max_hold_rate_ = 0;
  std::optional<float> avg_max_kbps_;
  float var_max_bitrate_ = 0.4f;  // divided by the average
  RateControlState state_ = kRcHold;
  RateControlRegion region_ = kRcMaxUnknown;
  int64_t last_bitrate_change_ = -1;
  RateControlInput input_;
  bool updated_ = false;
  std::optional<int64_t> time_first_incoming_estimate_;
  bool valid_ = false;
  float avg_change_period_ = 1000;
  std::optional<int64_t> last_change_;
  float beta_ = 0.9f;
  uint32_t rtt_ = 200;
};

}  // namespace VoctaRTC
