/*
 * Declares the chain that fits frames to what the encoder wants, built from a decimator, a
 * resampler and a content analysis. The setters mostly pass straight through to the part
 * concerned, while PreprocessFrame runs the parts in order. It holds no lock of its own, so calls
 * must be kept apart from outside.
 */
#pragma once

#include <cstdint>

#include "common_video/i420_video_frame.h"
#include "modules/video_processing/content_analysis.h"
#include "modules/video_processing/spatial_resampler.h"
#include "modules/video_processing/video_decimator.h"

namespace VoctaRTC {

// Brings frames to the rate, orientation and size of the encoder. VideoProcessingModule tells what the
// operations do, and locks them.
class VPMFramePreprocessor {
 public:
  void ChangeUniqueId(int32_t id) { id_ = id; }
  // Also turns the analysis off, so it has to be enabled again afterwards.
  void Reset();

  void EnableTemporalDecimation(bool enable) { decimator_.EnableTemporalDecimation(enable); }
  // Turning it off keeps the last metrics, which ContentMetrics() goes on returning.
  void EnableContentAnalysis(bool enable) { analysis_enabled_ = enable; }
  void SetInputFrameResampleMode(VideoFrameResampling mode) { resampler_.SetInputFrameResampleMode(mode); }
  int32_t SetMaxFramerate(uint32_t frame_rate) { return decimator_.SetMaxFramerate(frame_rate); }
  int32_t SetTargetResolution(uint32_t width, uint32_t height, uint32_t frame_rate);

  uint32_t Decimatedframe_rate() { return decimator_.Decimatedframe_rate(); }
  uint32_t DecimatedWidth() const { return resampler_.TargetWidth(); }
  uint32_t DecimatedHeight() const { return resampler_.TargetHeight(); }

  // On success `*out` is null if the frame needed no change. Otherwise it points to a frame owned
  // by this object, to be used before the next call.
  int32_t PreprocessFrame(const I420VideoFrame& frame, I420VideoFrame** out, int rotation, int target_width,
                          int target_height);
  int32_t PerformFrameControl(const I420VideoFrame& frame);
  const VideoContentMetrics* ContentMetrics() const { return analysis_.ContentMetrics(); }

 private:
  bool Reorient(const I420VideoFrame& frame, int rotation, bool other_orientation);

  int32_t id_ = 0;
  VPMVideoDecimator decimator_;
  VPMSimpleSpatialResampler resampler_;
  VPMContentAnalysis analysis_{/*runtime_cpu_detection=*/true};
  bool analysis_enabled_ = false;
  uint32_t frame_count_ = 0;  // while the analysis is on
  // Kept apart from the resampled frame, since one call may read this one while it fills the
  // other.
  I420VideoFrame reoriented_frame_;
  I420VideoFrame resampled_frame_;
};

}  // namespace VoctaRTC
