#include "video_engine/capture/overuse_frame_detector.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr float kMeanWeight = 0.98f;
constexpr float kVarianceWeight = 0.997f;
// A sample counts as one for each 33 ms of it.
constexpr float kSampleUnitMs = 33;
constexpr float kMaxSampleExponent = 7;

constexpr int kProcessIntervalMs = 5000;
constexpr int kChecksForOveruse = 2;
constexpr int kQuickRampUpDelayMs = 10000;
constexpr int kMaxRampUpDelayMs = 120000;
constexpr int kBackOffFactor = 2;

}  // namespace

OveruseStatistics::OveruseStatistics() : mean_(kMeanWeight), variance_(kVarianceWeight) {}

void OveruseStatistics::AddSample(float sample_ms) {
  sum_ += sample_ms;
  if (++count_ < kMinSamples) {
    mean_.Reset(kMeanWeight);
    mean_.Apply(1, InitialMean());
    variance_.Reset(kVarianceWeight);
    variance_.Apply(1, InitialVariance());
    return;
  }
  const float exponent = std::min(sample_ms / kSampleUnitMs, kMaxSampleExponent);
  mean_.Apply(exponent, sample_ms);
  const float deviation = sample_ms - Mean();
  variance_.Apply(exponent, deviation * deviation);
}

void OveruseStatistics::Reset() {
  sum_ = 0;
  count_ = 0;
}

float OveruseStatistics::StdDev() const { return std::sqrt(std::max(variance_.Value(), 0.0f)); }

OveruseFrameDetector::OveruseFrameDetector(Clock& clock, float normal_use_stddev_ms, float overuse_stddev_ms)
    : clock_(clock),
      normal_use_stddev_ms_(normal_use_stddev_ms),
      overuse_stddev_ms_(overuse_stddev_ms),
      next_process_ms_(clock.TimeInMilliseconds()) {}

void OveruseFrameDetector::FrameCaptured(int width, int height) {
  std::scoped_lock hold(lock_);
  if (std::exchange(pixels_, width * height) != width * height) {
    intervals_.Reset();
    last_capture_ms_ = 0;
  }
  const int64_t now_ms = clock_.TimeInMilliseconds();
  if (last_capture_ms_ != 0) intervals_.AddSample(static_cast<float>(now_ms - last_capture_ms_));
  last_capture_ms_ = now_ms;
}

int32_t OveruseFrameDetector::TimeUntilNextProcess() {
  std::scoped_lock hold(lock_);
  return static_cast<int32_t>(next_process_ms_ - clock_.TimeInMilliseconds());
}

int32_t OveruseFrameDetector::Process() {
  std::scoped_lock hold(lock_);
  const int64_t now_ms = clock_.TimeInMilliseconds();
  if (now_ms < next_process_ms_) return 0;
  next_process_ms_ = now_ms + kProcessIntervalMs;
  if (intervals_.Count() < OveruseStatistics::kMinSamples) return 0;

  if (IsOverusing()) {
    BackOff(now_ms);
  } else if (now_ms >= last_ramp_up_ms_ + RampUpDelayMs() && intervals_.StdDev() < normal_use_stddev_ms_) {
    last_ramp_up_ms_ = now_ms;
    in_quick_ramp_up_ = true;
  }
  Trace::Add(kTraceDebugInfo, kTraceVideo, -1,
             "Capture input stats: avg: %.2fms, std_dev: %.2fms (rampup delay: %dms, overuse: >=%.2fms, "
             "underuse: <%.2fms)",
             intervals_.Mean(), intervals_.StdDev(), RampUpDelayMs(), overuse_stddev_ms_,
             normal_use_stddev_ms_);
  return 0;
}

bool OveruseFrameDetector::IsOverusing() {
  checks_above_threshold_ = intervals_.StdDev() >= overuse_stddev_ms_ ? checks_above_threshold_ + 1 : 0;
  return checks_above_threshold_ >= kChecksForOveruse;
}

// A ramp-up that didn't last makes the next one wait longer.
void OveruseFrameDetector::BackOff(int64_t now_ms) {
  if (last_ramp_up_ms_ > last_overuse_ms_) {
    const bool has_lasted = now_ms - last_ramp_up_ms_ >= kStandardRampUpDelayMs;
    ramp_up_delay_ms_ =
        has_lasted ? kStandardRampUpDelayMs : std::min(ramp_up_delay_ms_ * kBackOffFactor, kMaxRampUpDelayMs);
  }
  last_overuse_ms_ = now_ms;
  in_quick_ramp_up_ = false;
  checks_above_threshold_ = 0;
}

int OveruseFrameDetector::RampUpDelayMs() const {
  return in_quick_ramp_up_ ? kQuickRampUpDelayMs : ramp_up_delay_ms_;
}

}  // namespace VoctaRTC
