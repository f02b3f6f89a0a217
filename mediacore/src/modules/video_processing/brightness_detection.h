#pragma once

#include <cstdint>

#include "common_video/i420_video_frame.h"
#include "modules/video_processing/video_processing_defines.h"

namespace VoctaRTC {

// Warns when several frames in a row are too dark or too bright.
class VPMBrightnessDetection {
 public:
  void ChangeUniqueId(int32_t id) { id_ = id; }
  void Reset() { dark_frames_ = bright_frames_ = 0; }
  // Returns a BrightnessWarning, or kVpmParameterError.
  int32_t ProcessFrame(const I420VideoFrame& frame, const FrameStats& stats);

 private:
  int32_t id_ = 0;
  uint32_t dark_frames_ = 0;
  uint32_t bright_frames_ = 0;
};

}  // namespace VoctaRTC
