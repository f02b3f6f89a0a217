#include "modules/video_coding/media_optimization/qm_method.h"

#include <algorithm>
#include <cstdlib>

namespace VoctaRTC {
namespace {

// By ImageType.
constexpr int64_t kImagePixels[] = {25344, 57024, 76800, 101376, 172800, 307200, 518400, 921600, 2073600};

VCMQmMethod::ContentLevel Level(float value, float low_below, float high_above) {
  if (value < low_below) return VCMQmMethod::kLow;
  return value > high_above ? VCMQmMethod::kHigh : VCMQmMethod::kDefault;
}

}  // namespace

void VCMQmMethod::ResetQM() {
  motion_ = 0;
  motion_level_ = spatial_level_ = kDefault;
  content_class_ = 0;
}

uint8_t VCMQmMethod::ComputeContentClass() {
  float spatial = 0;
  if (metrics_) {
    motion_ = metrics_->motionMagnitude;
    spatial = (metrics_->spatialPredErr + metrics_->spatialPredErrH + metrics_->spatialPredErrV) / 3;
  }
  const float scale = image_type_ > kVGA ? 0.9f : 1;
  motion_level_ = Level(motion_, 0.03f, 0.075f);
  spatial_level_ = Level(spatial, 0.02f * scale, 0.035f * scale);
  content_class_ = 3 * motion_level_ + spatial_level_;
  return content_class_;
}

VCMQmMethod::ImageType VCMQmMethod::GetImageType(int32_t width, int32_t height) {
  const auto distance = [&](int64_t pixels) { return std::abs(pixels - int64_t{width} * height); };
  return static_cast<ImageType>(std::ranges::min_element(kImagePixels, {}, distance) - kImagePixels);
}

VCMQmMethod::RateLevel VCMQmMethod::FrameRateLevel(float frame_rate) {
  if (frame_rate <= 10) return kFrameRateLow;
  if (frame_rate <= 15) return kFrameRateMiddleLow;
  return frame_rate <= 25 ? kFrameRateMiddleHigh : kFrameRateHigh;
}

float VCMQmRobustness::AdjustFecFactor(uint8_t delta_code_rate, float kbps, float frame_rate, uint32_t rtt_ms,
                                       uint8_t loss) {
  if (metrics_) ComputeContentClass();
  return 1;
}

}  // namespace VoctaRTC
