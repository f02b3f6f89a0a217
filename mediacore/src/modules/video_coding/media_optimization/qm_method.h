#pragma once

#include <cstdint>

#include "common_video/video_content_metrics.h"

namespace VoctaRTC {

// Classifies content, picture size and frame rate, for the choices that depend on them.
class VCMQmMethod {
 public:
  enum ImageType { kQCIF, kHCIF, kQVGA, kCIF, kHVGA, kVGA, kQFULLHD, kWHD, kFULLHD };
  enum ContentLevel { kLow, kHigh, kDefault };
  enum RateLevel { kFrameRateLow, kFrameRateMiddleLow, kFrameRateMiddleHigh, kFrameRateHigh };

  virtual ~VCMQmMethod() = default;
  virtual void Reset() { ResetQM(); }

  // `metrics` may be null, and must otherwise live as long as it is in use.
  void UpdateContent(const VideoContentMetrics* metrics) { metrics_ = metrics; }
  void ResetQM();
  // Returns 3 x the level of motion + that of texture.
  uint8_t ComputeContentClass();

  // Returns the type with the nearest number of pixels.
  static ImageType GetImageType(int32_t width, int32_t height);
  static RateLevel FrameRateLevel(float frame_rate);

 protected:
  const VideoContentMetrics* metrics_ = nullptr;
  ImageType image_type_ = kVGA;
  float motion_ = 0;
  ContentLevel motion_level_ = kDefault;
  ContentLevel spatial_level_ = kDefault;
  uint8_t content_class_ = 0;
};

// Where the FEC methods ask whether the content calls for other protection than usual. It never does.
class VCMQmRobustness final : public VCMQmMethod {
 public:
  // The factor for the protection of delta frames.
  float AdjustFecFactor(uint8_t delta_code_rate, float kbps, float frame_rate, uint32_t rtt_ms, uint8_t loss);
  bool SetUepProtection(uint8_t code_rate, float kbps, uint8_t loss, bool delta_frame) const { return false; }
};

}  // namespace VoctaRTC
