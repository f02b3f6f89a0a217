/*
 * Keeps a running average in which old frames fade out and, apart from it, plain sums that are
 * divided by the frame count on demand; each new frame goes into both, and ResetShortTermAvgData
 * clears just the sums.
 */
#include "modules/video_coding/media_optimization/content_metrics_processing.h"

#include <algorithm>

namespace VoctaRTC {

void VCMContentMetricsProcessing::Reset() {
  long_term_ = {};
  short_term_ = {};
  ResetShortTermAvgData();
}

void VCMContentMetricsProcessing::ResetShortTermAvgData() {
  short_term_frames_ = 0;
  motion_sum_ = 0;
  spatial_error_sum_ = 0;
}

void VCMContentMetricsProcessing::UpdateFrameRate(uint32_t frame_rate) {
  constexpr float kLongTermS = 10;
  // At 30 frames per second a new frame weighs 1 / 300. A rate of 0 counts as 1, which gives 1 /
  // 10 instead of a division by zero.
  new_frame_weight_ = 1 / (std::max(frame_rate, 1u) * kLongTermS);
}

void VCMContentMetricsProcessing::UpdateContentData(const VideoContentMetrics& metrics) {
  for (const auto value : {&VideoContentMetrics::motionMagnitude, &VideoContentMetrics::spatialPredErr,
                           &VideoContentMetrics::spatialPredErrH, &VideoContentMetrics::spatialPredErrV}) {
    long_term_.*value = new_frame_weight_ * metrics.*value + (1 - new_frame_weight_) * long_term_.*value;
  }
  ++short_term_frames_;
  motion_sum_ += metrics.motionMagnitude;
  spatial_error_sum_ += metrics.spatialPredErr;
}

const VideoContentMetrics* VCMContentMetricsProcessing::ShortTermAvgData() {
  if (short_term_frames_ == 0) return nullptr;
  short_term_.motionMagnitude = motion_sum_ / short_term_frames_;
  short_term_.spatialPredErr = spatial_error_sum_ / short_term_frames_;
  // The next call overwrites what this points to.
  return &short_term_;
}

}  // namespace VoctaRTC
