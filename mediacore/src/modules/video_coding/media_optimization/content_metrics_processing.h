#pragma once

#include <cstdint>

#include "common_video/video_content_metrics.h"

namespace VoctaRTC {

// Averages the content metrics of the frames: over about ten seconds, and since the last rate update.
class VCMContentMetricsProcessing {
 public:
  void Reset();
  void ResetShortTermAvgData();
  void UpdateFrameRate(uint32_t frame_rate);
  void UpdateContentData(const VideoContentMetrics& metrics);

  // Both stay valid as long as this object.
  const VideoContentMetrics* LongTermAvgData() const { return &long_term_; }
  // Gives motion and the first spatial error only; returns null without a frame since the last reset.
  const VideoContentMetrics* ShortTermAvgData();

 private:
  float new_frame_weight_ = 1.0f / 150;
  VideoContentMetrics long_term_;
  VideoContentMetrics short_term_;
  uint32_t short_term_frames_ = 0;
  float motion_sum_ = 0;
  float spatial_error_sum_ = 0;
};

}  // namespace VoctaRTC
