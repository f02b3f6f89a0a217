/*
 * Steers a target rate with three states: increase, hold and decrease. Update stores an input, and
 * UpdateBandwidthEstimate uses it once: ChangeState picks the state, then the rate is raised, kept
 * or cut. A cut also records the incoming rate as an average maximum, and the distance to that
 * maximum sets the region, which in turn sets the back-off factor and the speed of the next rise.
 * It has no lock, so its calls must not overlap.
 */
#include "modules/rtp_rtcp/bitrate/remote_rate_control.h"

#include <algorithm>
#include <cmath>

namespace VoctaRTC {
namespace {

constexpr int64_t kStartUpMs = 500;

// After a long pause between updates the increase has no bound.
uint32_t Truncated(double bitrate) { return static_cast<uint32_t>(std::min<double>(bitrate, UINT32_MAX)); }

}  // namespace

RateControlRegion RemoteRateControl::Update(const RateControlInput& input, int64_t now) {
  if (!valid_ && input.incoming_bitrate > 0) {
    if (!time_first_incoming_estimate_) time_first_incoming_estimate_ = now;
    valid_ = now - *time_first_incoming_estimate_ > kStartUpMs;
    // The target starts at the rate that is really coming in.
    if (valid_) current_bitrate_ = input.incoming_bitrate;
  }
  // Over-use that hasn't been acted on yet must not be lost to a calmer input.
  const bool over_use_waits = updated_ && input_.bandwidth_state == kBwOverusing;
  input_ = input;
  if (over_use_waits) input_.bandwidth_state = kBwOverusing;
  updated_ = true;
  return region_;
}

uint32_t RemoteRateControl::UpdateBandwidthEstimate(int64_t now) {
  if (updated_) current_bitrate_ = ChangeBitRate(now);
  updated_ = false;
  return current_bitrate_;
}

bool RemoteRateControl::TimeToReduceFurther(int64_t now, uint32_t incoming_bitrate) const {
  // A cut takes about a round trip to show, so the next waits that long, within 10 to 200 ms.
  if (now - last_bitrate_change_ >= std::clamp(rtt_, 10u, 200u)) return true;
  // Doesn't wait when the target is more than about 2.05 times the incoming rate, such as 206000
  // against 100000. The 64-bit difference can go below zero without wrapping.
  return valid_ &&
         int64_t{current_bitrate_} - incoming_bitrate > static_cast<int64_t>(1.05 * incoming_bitrate);
}

uint32_t RemoteRateControl::ChangeBitRate(int64_t now) {
  // The first call has no earlier time and adds an interval of 0.
  avg_change_period_ =
      0.9f * avg_change_period_ + 0.1f * static_cast<float>(now - last_change_.value_or(now));
  last_change_ = now;
  ChangeState(now);
  if (state_ == kRcIncrease) return Increase(now);
  if (state_ == kRcHold) {
    max_hold_rate_ = std::max(max_hold_rate_, input_.incoming_bitrate);
    return UnlessTooHigh(current_bitrate_, now);
  }
  // One over-use makes one cut. From hold, the next normal input leads to an increase.
  state_ = kRcHold;
  last_bitrate_change_ = now;
  return UnlessTooHigh(Decrease(), now);
}

void RemoteRateControl::ChangeState(int64_t now) {
  if (input_.bandwidth_state == kBwOverusing) {
    state_ = kRcDecrease;
  } else if (input_.bandwidth_state == kBwUnderusing) {
    state_ = kRcHold;
  } else if (state_ == kRcHold) {
    state_ = kRcIncrease;
    // The rise is timed from here, so the first step has a factor of 1 and adds just 1000 bit/s.
    last_bitrate_change_ = now;
  }
}

uint32_t RemoteRateControl::Increase(int64_t now) {
  // An incoming rate this far above the average shows that the old maximum no longer holds.
  // MaxKbpsPlus needs an average, so that is tested first.
  if (avg_max_kbps_ && IncomingKbps() > MaxKbpsPlus(3)) {
    ChangeRegion(kRcMaxUnknown);
    avg_max_kbps_.reset();
  } else if (avg_max_kbps_ && IncomingKbps() > MaxKbpsPlus(2.5f)) {
    ChangeRegion(kRcAboveMax);
  }
  const double response_time = std::floor(avg_change_period_ + 0.5f) + rtt_ + 300.0;
  const double increased = current_bitrate_ * RateIncreaseFactor(now, response_time) + 1000;
  // What came in while the queue drained is what the path can carry.
  const float held = beta_ * static_cast<float>(max_hold_rate_);
  max_hold_rate_ = 0;
  last_bitrate_change_ = now;
  if (held <= increased) return UnlessTooHigh(Truncated(increased), now);
  // The held rate becomes the new maximum and is returned without the check in UnlessTooHigh.
  avg_max_kbps_ = held / 1000;
  ChangeRegion(kRcNearMax);
  return Truncated(held);
}

uint32_t RemoteRateControl::Decrease() {
  if (input_.incoming_bitrate < kMinBitrate) return kMinBitrate;
  uint32_t bitrate = Truncated(beta_ * static_cast<float>(input_.incoming_bitrate) + 0.5);
  // A cut must not raise the target. With a target of 180000 and 400000 coming in, 90 % would be
  // 360000, so the result is capped at 180000.
  if (bitrate > current_bitrate_) {
    if (region_ != kRcMaxUnknown && avg_max_kbps_) bitrate = Truncated(beta_ * *avg_max_kbps_ * 1000 + 0.5);
    bitrate = std::min(bitrate, current_bitrate_);
  }
  // Comes after the rate is worked out, so this cut still uses the old factor and only the next
  // uses 0.95.
  ChangeRegion(kRcNearMax);
  // Far below the average, the maximum is learned anew from this rate instead of creeping down by
  // 5 % a time.
  if (avg_max_kbps_ && IncomingKbps() < MaxKbpsPlus(-3)) avg_max_kbps_.reset();
  UpdateMaxBitRateEstimate();
  return bitrate;
}

uint32_t RemoteRateControl::UnlessTooHigh(uint32_t bitrate, int64_t now) {
  const bool substantial = input_.incoming_bitrate > 100'000 || bitrate > 150'000;
  // Keeps the target from running away from what the sender really sends: with 200000 coming in, a
  // new rate above 300000 is refused and the old one stays. Small rates are exempt.
  if (!substantial || bitrate <= 1.5 * input_.incoming_bitrate) return bitrate;
  last_bitrate_change_ = now;
  return current_bitrate_;
}

// Returns the factor for each second. The sooner a change shows and the quieter the path, the higher it is.
double RemoteRateControl::RateIncreaseFactor(int64_t now, double response_time) const {
  const double midpoint = -6700.0 / (33 * 33) * input_.noise_variance + 800;
  double alpha = 1.005 + 0.0407 / (1 + std::exp(0.0025 * (0.85 * response_time - midpoint)));
  alpha = std::clamp(alpha, 1.005, 1.3);
  if (last_bitrate_change_ >= 0) {
    alpha = std::pow(alpha, static_cast<double>(now - last_bitrate_change_) / 1000);
  }
  // A factor of 1.04 becomes 1.02 near the maximum and 1.12 when it is unknown, and stays 1.04
  // above it.
  if (region_ == kRcNearMax) return (alpha + 1) / 2;
  return region_ == kRcMaxUnknown ? alpha + 2 * (alpha - 1) : alpha;
}

void RemoteRateControl::UpdateMaxBitRateEstimate() {
  const float kbps = IncomingKbps();
  const float average = avg_max_kbps_ ? 0.95f * *avg_max_kbps_ + 0.05f * kbps : kbps;
  // Divided by the average, which MaxKbpsPlus multiplies back in: an average of 200 and a variance
  // of 0.5 make one deviation 10 kbit/s.
  const float variance = (average - kbps) * (average - kbps) / std::max(average, 1.0f);
  avg_max_kbps_ = average;
  var_max_bitrate_ = std::clamp(0.95f * var_max_bitrate_ + 0.05f * variance, 0.4f, 2.5f);
}

void RemoteRateControl::ChangeRegion(RateControlRegion region) {
  region_ = region;
  beta_ = region == kRcNearMax ? 0.95f : 0.9f;
}

float RemoteRateControl::MaxKbpsPlus(float deviations) const {
  return *avg_max_kbps_ + deviations * std::sqrt(var_max_bitrate_ * *avg_max_kbps_);
}

}  // namespace VoctaRTC
