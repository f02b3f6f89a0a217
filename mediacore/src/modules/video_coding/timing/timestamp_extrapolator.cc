/*
 * Fits a line through the arrivals of RTP timestamps, so that the local time of another timestamp
 * can be read from it. Update unwraps a timestamp, measures its distance from the line, lets
 * DelayChanged judge that distance and then corrects the line; ExtrapolateLocalTime inverts the
 * line. The fit lives in state_ under lock_, which writers take alone and readers share.
 */
#include "modules/video_coding/timing/timestamp_extrapolator.h"

#include <algorithm>
#include <mutex>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kMaxSilenceMs = 10000;
constexpr int kStartupUpdates = 2;

// The limits of the detection of a changed delay, in ticks.
constexpr double kMaxResidual = 7000;
constexpr double kUsualResidual = 6600;
constexpr double kAlarmSum = 60000;

}  // namespace

VCMTimestampExtrapolator::VCMTimestampExtrapolator(Clock& clock, int32_t trace_id)
    : clock_(clock), trace_id_(trace_id) {
  Restart();
}

void VCMTimestampExtrapolator::Reset() {
  std::scoped_lock hold(lock_);
  Restart();
}

// Callers hold lock_, except the constructor, whose object no other thread can see yet.
void VCMTimestampExtrapolator::Restart() {
  const int64_t now_ms = clock_.TimeInMilliseconds();
  state_ = {.start_ms = now_ms, .previous_ms = now_ms};
}

void VCMTimestampExtrapolator::Update(int64_t now_ms, uint32_t timestamp, bool trace) {
  std::scoped_lock hold(lock_);
  if (now_ms - state_.previous_ms > kMaxSilenceMs) {
    Restart();
  } else {
    state_.previous_ms = now_ms;
  }
  const double time = now_ms - state_.start_ms;
  LineEstimate& line = state_.line;
  if (state_.updates == 0) {
    // Puts the line through the first frame: an arrival 20 ms after the start gives an offset of
    // -1800 and so a residual of 0.
    line.offset = -line.slope * time;
    state_.first_unwrapped = state_.previous_unwrapped = state_.previous_timestamp = timestamp;
  }
  const int64_t unwrapped = Unwrap(timestamp);
  if (unwrapped < state_.previous_unwrapped) return;

  const double residual = unwrapped - state_.first_unwrapped - line.At(time);
  // DelayChanged stands first because it has to sum the residuals of the start-up too. The large
  // variance frees the offset to move quickly to the new delay.
  if (DelayChanged(residual, trace) && state_.updates == kStartupUpdates) {
    line.covariance[1][1] = kUnknownOffsetVariance;
  }
  line.Update(time, residual, 1);
  state_.previous_timestamp = timestamp;
  state_.previous_unwrapped = unwrapped;
  state_.updates = std::min(state_.updates + 1, kStartupUpdates);
  if (trace) {
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "w[0]=%f w[1]=%f ts=%u tMs=%u", line.slope,
               line.offset, timestamp, static_cast<uint32_t>(now_ms - state_.start_ms));
  }
}

int64_t VCMTimestampExtrapolator::ExtrapolateLocalTime(uint32_t timestamp) const {
  std::shared_lock hold(lock_);
  if (state_.updates == 0) return -1;
  const int64_t unwrapped = Unwrap(timestamp);
  // One frame gives no slope yet, so 90 ticks per ms are counted from the latest one.
  if (state_.updates < kStartupUpdates) {
    return state_.previous_ms + static_cast<int64_t>((unwrapped - state_.previous_unwrapped) / 90.0 + 0.5);
  }
  const LineEstimate& line = state_.line;
  if (line.slope < 1e-3) return state_.start_ms;
  return static_cast<int64_t>(state_.start_ms +
                              (unwrapped - state_.first_unwrapped - line.offset) / line.slope + 0.5);
}

int64_t VCMTimestampExtrapolator::Unwrap(uint32_t timestamp) const {
  // The signed difference counts across the wrap: from 4294967290 to 4 it is +10. This holds for
  // steps below 2^31 ticks, more than six hours.
  return state_.previous_unwrapped + static_cast<int32_t>(timestamp - state_.previous_timestamp);
}

bool VCMTimestampExtrapolator::DelayChanged(double residual, bool trace) {
  residual = std::clamp(residual, -kMaxResidual, kMaxResidual);
  // A residual clamped to 7000 adds only 400, so an alarm takes at least 151 frames; a residual of
  // 0 takes 6600 off again.
  state_.early_sum = std::max(state_.early_sum + residual - kUsualResidual, 0.0);
  state_.late_sum = std::min(state_.late_sum + residual + kUsualResidual, 0.0);
  const bool alarm = state_.early_sum > kAlarmSum || state_.late_sum < -kAlarmSum;
  if (trace) {
    Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
               alarm ? "g1=%f g2=%f alarm=1" : "g1=%f g2=%f alarm=0", state_.early_sum, state_.late_sum);
  }
  if (alarm) state_.early_sum = state_.late_sum = 0;
  return alarm;
}

}  // namespace VoctaRTC
