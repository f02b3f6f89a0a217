/*
 * Rates a frame's detail from the differences between neighbouring pixels, and its motion from the
 * differences to the luma kept from the frame before. ComputeContentMetrics drops all state when
 * the size changes, measures detail, then motion if there is a kept frame, and last replaces the
 * kept luma. The summing is left to a set of row routines chosen once in the constructor.
 */
#include "modules/video_processing/content_analysis.h"

#include <libyuv/planar_functions.h>

#include <cmath>

#include "modules/video_processing/luma_rows.h"
#include "system_wrappers/cpu_info.h"

namespace VoctaRTC {
namespace {

constexpr int kBorder = 8;
constexpr int kLargestUselessSide = 32;

// A black picture has a luma sum of 0, and its ratios are then 0 instead of a division by zero.
float Ratio(uint64_t value, uint64_t total) {
  return total == 0 ? 0 : static_cast<float>(value) / static_cast<float>(total);
}

}  // namespace

VPMContentAnalysis::VPMContentAnalysis(bool runtime_cpu_detection)
    : kernels_(runtime_cpu_detection && Vrtc_GetCPUInfo(kSse2) ? kSse2ContentKernels : kPlainContentKernels) {
}

void VPMContentAnalysis::Release() {
  width_ = height_ = 0;
  previous_luma_ = std::vector<uint8_t>();
  metrics_.reset();
}

const VideoContentMetrics* VPMContentAnalysis::ComputeContentMetrics(const I420VideoFrame& frame) {
  if (frame.IsZeroSize()) return nullptr;
  if (frame.width() != width_ || frame.height() != height_) {
    Release();
    width_ = frame.width();
    height_ = frame.height();
  }
  // The size is stored by now and the old metrics are gone, so ContentMetrics() is null too.
  // Larger frames have at least 16 columns to measure between the borders.
  if (width_ <= kLargestUselessSide || height_ <= kLargestUselessSide) return nullptr;

  metrics_.emplace();
  MeasureDetail(frame);
  // Must come before the copy below, which overwrites the luma it compares with.
  if (!previous_luma_.empty()) metrics_->motionMagnitude = MeasureMotion(frame);
  previous_luma_.resize(static_cast<size_t>(width_) * height_);
  libyuv::CopyPlane(frame.buffer(kYPlane), frame.stride(kYPlane), previous_luma_.data(), width_, width_,
                    height_);
  return ContentMetrics();
}

int VPMContentAnalysis::RowStep() const {
  if (width_ >= 1920 && height_ >= 1080) return 4;
  return width_ >= 704 && height_ >= 576 ? 2 : 1;
}

// Rounds down to whole groups of 16 for the vector routines: a width of 1930 gives 1904, and the
// 10 columns left over before the right border aren't measured.
int VPMContentAnalysis::RowLength() const { return (width_ - 2 * kBorder) / 16 * 16; }

void VPMContentAnalysis::MeasureDetail(const I420VideoFrame& frame) {
  SpatialSums sums;
  for (int y = kBorder; y < height_ - kBorder; y += RowStep()) {
    kernels_.add_spatial(&LumaRow(frame, y)[kBorder], frame.stride(kYPlane), RowLength(), sums);
  }
  // The combined error weighs a pixel against four neighbours and the other two against a pair, so
  // the shifts by 2 and 1 bring all three to the scale of one pixel.
  metrics_->spatialPredErr = Ratio(sums.error >> 2, sums.luma);
  metrics_->spatialPredErrH = Ratio(sums.horizontal_error >> 1, sums.luma);
  metrics_->spatialPredErrV = Ratio(sums.vertical_error >> 1, sums.luma);
}

float VPMContentAnalysis::MeasureMotion(const I420VideoFrame& frame) const {
  TemporalSums sums;
  uint64_t pixels = 0;
  for (int y = kBorder; y < height_ - kBorder; y += RowStep()) {
    kernels_.add_temporal(&LumaRow(frame, y)[kBorder], &previous_luma_[y * width_ + kBorder], RowLength(),
                          sums);
    pixels += RowLength();
  }
  // Variance is the mean square less the squared mean. Dividing by its root makes motion
  // independent of contrast, and a flat picture, which has none, counts as still.
  const float mean = Ratio(sums.luma, pixels);
  const float contrast = Ratio(sums.luma_squares, pixels) - mean * mean;
  return contrast > 0 ? Ratio(sums.difference, pixels) / std::sqrt(contrast) : 0;
}

}  // namespace VoctaRTC
