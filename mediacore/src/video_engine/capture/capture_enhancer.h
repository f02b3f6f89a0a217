#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "modules/video_processing/video_processing.h"
#include "video_engine/video_trace.h"

namespace VoctaRTC {

enum Brightness : int32_t { kBrightnessNormal = 0, kBrightnessBright = 1, kBrightnessDark = 2 };

// The optional steps that a captured frame goes through. All are off at first; the processing module exists
// while one is on.
class CaptureEnhancer {
 public:
  explicit CaptureEnhancer(const ViETrace& trace) : trace_(trace) {}

  // These return 0, or -1; the first two also return -1 when the step is in that state already.
  int32_t EnableDeflickering(bool enable);
  int32_t EnableBrightnessAlarm(bool enable);
  int32_t EnableDenoising(bool enable);

  // Returns the brightness as last found.
  Brightness Process(I420VideoFrame& frame);

 private:
  int32_t Switch(bool& step, bool enable);
  void Deflicker(I420VideoFrame& frame);
  void DetectBrightness(const I420VideoFrame& frame);

  const ViETrace trace_;
  std::mutex lock_;
  std::unique_ptr<VideoProcessingModule> module_;
  bool deflickers_ = false;
  bool denoises_ = false;
  bool detects_brightness_ = false;
  Brightness brightness_ = kBrightnessNormal;
};

}  // namespace VoctaRTC
