/*
 * Keeps a running mean and variance of the round-trip samples and uses them to decide when the
 * largest sample no longer holds. Update folds in a sample and tests it against both. Collect
 * gathers five contrary samples and then restarts the mean, the maximum and the weights from them.
 */
#include "modules/video_coding/timing/rtt_filter.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr uint32_t kMaxRttMs = 3000;
constexpr int kMaxFilterLength = 35;
constexpr double kJumpDeviations = 2.5;
constexpr double kDriftDeviations = 3.5;

}  // namespace

void VCMRttFilter::Update(uint32_t rtt_ms) {
  got_non_zero_ |= rtt_ms != 0;
  // Leading zeros are skipped; after the first non-zero sample a zero counts like any other.
  if (!got_non_zero_) return;
  const uint32_t sample = std::min(rtt_ms, kMaxRttMs);

  // The first sample meets an old weight of 0 and sets the mean alone; from length 35 on, the old
  // weight stays at 34/35.
  const double old_weight = (filter_length_ - 1.0) / filter_length_;
  filter_length_ = std::min(filter_length_ + 1, kMaxFilterLength);
  const double old_average = average_;
  const double old_variance = variance_;
  average_ = old_weight * average_ + (1 - old_weight) * sample;
  variance_ = old_weight * variance_ + (1 - old_weight) * (sample - average_) * (sample - average_);
  max_ = std::max(max_, sample);

  const double deviation = std::sqrt(variance_);
  if (std::abs(sample - average_) > kJumpDeviations * deviation) {
    const bool up = sample > average_;
    if (std::exchange(jump_is_up_, up) != up) jump_.count = 0;
    if (Collect(jump_, sample)) {
      Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Detected an RTT jump");
    } else {
      // An unconfirmed jump must not pull the mean or widen the variance, or its later samples
      // would sooner pass as normal. A raised max_ stays.
      average_ = old_average;
      variance_ = old_variance;
    }
  } else {
    jump_.count = 0;
    if (max_ - average_ <= kDriftDeviations * deviation) {
      drift_.count = 0;
    } else if (Collect(drift_, sample)) {
      Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_, "Detected an RTT drift");
    }
  }
  Trace::Add(kTraceDebug, kTraceVideoCoding, trace_id_,
             "RttFilter Update: sample=%u avgRtt=%f varRtt=%f maxRtt=%u", sample, average_, variance_, max_);
}

bool VCMRttFilter::Collect(Evidence& evidence, uint32_t sample) {
  evidence.samples[evidence.count++] = sample;
  if (evidence.count < kDetectionSamples) return false;
  evidence.count = 0;
  average_ = std::accumulate(evidence.samples.begin(), evidence.samples.end(), 0.0) / kDetectionSamples;
  max_ = std::ranges::max(evidence.samples);
  // The five samples then weigh 5/6 in the next mean.
  filter_length_ = kDetectionSamples + 1;
  return true;
}

}  // namespace VoctaRTC
