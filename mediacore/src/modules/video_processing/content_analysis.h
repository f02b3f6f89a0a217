#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "common_video/video_content_metrics.h"
#include "modules/video_processing/content_sums.h"

namespace VoctaRTC {

// Measures how much detail and motion a stream's luma has, leaving out a border.
class VPMContentAnalysis {
 public:
  // Without `runtime_cpu_detection` it uses the plain routines.
  explicit VPMContentAnalysis(bool runtime_cpu_detection);

  // Returns null for a frame that is 32 pixels wide or high, or less. The first frame of a size has no
  // motion.
  const VideoContentMetrics* ComputeContentMetrics(const I420VideoFrame& frame);
  const VideoContentMetrics* ContentMetrics() const { return metrics_ ? &*metrics_ : nullptr; }
  void Release();

 private:
  int RowStep() const;
  int RowLength() const;
  void MeasureDetail(const I420VideoFrame& frame);
  float MeasureMotion(const I420VideoFrame& frame) const;

  const ContentKernels& kernels_;
  int width_ = 0;
  int height_ = 0;
  std::vector<uint8_t> previous_luma_;  // without padding; empty before the first frame of a size
  std::optional<VideoContentMetrics> metrics_;
};

}  // namespace VoctaRTC
