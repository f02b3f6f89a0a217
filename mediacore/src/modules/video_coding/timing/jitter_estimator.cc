#include "modules/video_coding/timing/jitter_estimator.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr double kSizeWeight = 0.97;
constexpr double kMaxSizeDecay = 0.9999;
constexpr int kStartupSizes = 5;
constexpr int kStartupSamples = 30;
constexpr int kMaxNoiseFilterLength = 400;
constexpr double kDelayOutlierDeviations = 15;
constexpr double kSizeOutlierDeviations = 3;
constexpr double kNoiseDeviations = 2.33;
constexpr double kNoiseOffsetMs = 30;
constexpr double kMinSlope = 1e-6;
constexpr double kSlopeProcessNoise = 2.5e-10;
constexpr double kOffsetProcessNoise = 1e-10;
constexpr double kMaxEstimateMs = 10000;
constexpr double kOperatingSystemJitterMs = 10;
constexpr int kNackLimit = 3;

}  // namespace

void VCMJitterEstimator::UpdateEstimate(int64_t frame_delay_ms, uint32_t frame_bytes, bool incomplete) {
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
             "Jitter estimate updated with: frameSize=%d frameDelayMS=%d", static_cast<int>(frame_bytes),
             static_cast<int>(frame_delay_ms));
  if (frame_bytes == 0) return;
  UpdateFrameSizes(frame_bytes, incomplete);
  const double previous_bytes = std::exchange(previous_bytes_, frame_bytes);
  if (previous_bytes == 0) return;

  const double size_change = frame_bytes - previous_bytes;
  const double deviation = frame_delay_ms - channel_.At(size_change);
  const double outlier_limit = kDelayOutlierDeviations * std::sqrt(noise_variance_);
  // A huge frame may be as late as it likes: that speaks of a wrong slope.
  const bool huge = frame_bytes > average_bytes_ + kSizeOutlierDeviations * std::sqrt(size_variance_);
  if (std::abs(deviation) < outlier_limit || huge) {
    UpdateRandomJitter(deviation, incomplete);
    // A small frame that queued behind a large one says nothing of the channel.
    if ((!incomplete || deviation >= 0) && size_change > -0.25 * max_bytes_) {
      UpdateChannel(deviation, size_change);
    }
  } else {
    UpdateRandomJitter(std::copysign(outlier_limit, deviation), incomplete);
  }

  if (startup_count_ < kStartupSamples) {
    ++startup_count_;
  } else {
    filtered_estimate_ = CalculateEstimate();
  }
  TraceState();
}

void VCMJitterEstimator::UpdateMaxFrameSize(uint32_t frame_bytes) {
  max_bytes_ = std::max<double>(max_bytes_, frame_bytes);
}

void VCMJitterEstimator::FrameNacked() { nack_count_ = std::min(nack_count_ + 1, kNackLimit); }

uint32_t VCMJitterEstimator::GetJitterEstimate(double rtt_multiplier) {
  double jitter_ms = std::max(filtered_estimate_, CalculateEstimate() + kOperatingSystemJitterMs);
  if (nack_count_ == kNackLimit) jitter_ms += rtt_.RttMs() * rtt_multiplier;
  return static_cast<uint32_t>(jitter_ms + 0.5);
}

void VCMJitterEstimator::UpdateFrameSizes(double frame_bytes, bool incomplete) {
  if (first_sizes_count_ <= kStartupSizes) {
    if (first_sizes_count_++ == kStartupSizes) average_bytes_ = first_sizes_sum_ / kStartupSizes;
    first_sizes_sum_ += frame_bytes;
  }
  if (!incomplete || frame_bytes > average_bytes_) {
    const double average = kSizeWeight * average_bytes_ + (1 - kSizeWeight) * frame_bytes;
    // Key frames stay out of the average.
    if (frame_bytes < average_bytes_ + 2 * std::sqrt(size_variance_)) average_bytes_ = average;
    const double square = (frame_bytes - average) * (frame_bytes - average);
    size_variance_ = std::max(1.0, kSizeWeight * size_variance_ + (1 - kSizeWeight) * square);
  }
  max_bytes_ = std::max(kMaxSizeDecay * max_bytes_, frame_bytes);
}

void VCMJitterEstimator::UpdateRandomJitter(double deviation_ms, bool incomplete) {
  const double old_weight = (noise_filter_length_ - 1.0) / noise_filter_length_;
  noise_filter_length_ = std::min(noise_filter_length_ + 1, kMaxNoiseFilterLength);
  const double square = (deviation_ms - noise_average_) * (deviation_ms - noise_average_);
  const double variance = old_weight * noise_variance_ + (1 - old_weight) * square;
  if (incomplete && variance <= noise_variance_) return;
  noise_average_ = old_weight * noise_average_ + (1 - old_weight) * deviation_ms;
  noise_variance_ = std::max(variance, 1.0);
}

void VCMJitterEstimator::UpdateChannel(double deviation_ms, double size_change) {
  channel_.covariance[0][0] += kSlopeProcessNoise;
  channel_.covariance[1][1] += kOffsetProcessNoise;
  // Frames of nearly equal size say little about the slope.
  const double noise = (300 * std::exp(-std::abs(size_change) / max_bytes_) + 1) * std::sqrt(noise_variance_);
  channel_.Update(size_change, deviation_ms, noise);
  channel_.slope = std::max(channel_.slope, kMinSlope);
}

double VCMJitterEstimator::CalculateEstimate() {
  const double random_ms = std::max(1.0, kNoiseDeviations * std::sqrt(noise_variance_) - kNoiseOffsetMs);
  double estimate = channel_.slope * (max_bytes_ - average_bytes_) + random_ms;
  if (estimate < 1) estimate = previous_estimate_ <= 0.01 ? 1 : previous_estimate_;
  previous_estimate_ = std::min(estimate, kMaxEstimateMs);
  return previous_estimate_;
}

void VCMJitterEstimator::TraceState() {
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Framesize statistics: max=%f average=%f", max_bytes_,
             average_bytes_);
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "The estimated slope is: theta=(%f, %f)",
             channel_.slope, channel_.offset);
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Random jitter: mean=%f variance=%f", noise_average_,
             noise_variance_);
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Current jitter estimate: %f", filtered_estimate_);
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Current max RTT: %u", rtt_.RttMs());
}

}  // namespace VoctaRTC
