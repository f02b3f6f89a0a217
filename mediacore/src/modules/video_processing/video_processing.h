#pragma once

#include <cstdint>
#include <memory>

#include "common_video/i420_video_frame.h"
#include "common_video/video_content_metrics.h"
#include "modules/video_processing/video_processing_defines.h"
#include "system_wrappers/threads/module.h"

namespace VoctaRTC {

// Works on the raw frames of one stream between capture and encoding. Callable from any thread; it needs no
// process thread. Results are VpmResult values, and an operation that fails leaves the frame as it was.
class VideoProcessingModule : public Module {
 public:
  static std::unique_ptr<VideoProcessingModule> Create(int32_t id);
  static void Destroy(std::unique_ptr<VideoProcessingModule> module) {}

  static int32_t GetFrameStats(FrameStats* stats, const I420VideoFrame& frame);
  static void ClearFrameStats(FrameStats* stats) { *stats = {}; }
  static bool ValidFrameStats(const FrameStats& stats) { return stats.pixelCount != 0; }
  // Makes pale colours a little stronger.
  static int32_t ColorEnhancement(I420VideoFrame* frame);
  // Adds `delta` to the luma, which stays within 0 and 255.
  static int32_t Brighten(I420VideoFrame* frame, int delta);

  // Forgets all earlier frames and all settings.
  virtual void Reset() = 0;

  // Evens out the flicker of lamps on mains power. Needs the frames' RTP timestamps. Clears `stats` when it
  // has changed the frame.
  virtual int32_t Deflickering(I420VideoFrame* frame, FrameStats* stats) = 0;
  // Smooths the luma over time where the picture stands still. Returns the number of pixels replaced.
  virtual int32_t Denoising(I420VideoFrame* frame) = 0;
  // Returns a BrightnessWarning, from the third such frame in a row on.
  virtual int32_t BrightnessDetection(const I420VideoFrame& frame, const FrameStats& stats) = 0;

  // The pre-processor

  // The decimation is on at first.
  virtual void EnableTemporalDecimation(bool enable) = 0;
  // No value may be 0. The rate is at most the maximum, which is 30 at first.
  virtual int32_t SetTargetResolution(uint32_t width, uint32_t height, uint32_t frame_rate) = 0;
  virtual int32_t SetMaxFramerate(uint32_t frame_rate) = 0;
  // Returns the rate at which frames leave the pre-processor.
  virtual uint32_t Decimatedframe_rate() = 0;
  virtual uint32_t DecimatedWidth() const = 0;
  virtual uint32_t DecimatedHeight() const = 0;
  virtual void SetInputFrameResampleMode(VideoFrameResampling mode) = 0;

  // Drops the frame to keep the target rate (kVpmFrameDropped), or turns it clockwise by `rotation` degrees,
  // crops it to landscape or portrait like `target_width` x `target_height`, and scales it to the size of
  // SetTargetResolution. *out is the result, valid until the next call, or null where `frame` serves as it
  // is.
  virtual int32_t PreprocessFrame(const I420VideoFrame& frame, I420VideoFrame** out, int rotation,
                                  int target_width, int target_height) = 0;
  // Only decides whether to drop the frame, for frames without pixels.
  virtual int32_t PerformFrameControl(const I420VideoFrame& frame) = 0;

  // Returns the metrics of the frame analysed last, or null; they are valid until the next PreprocessFrame or
  // Reset.
  virtual const VideoContentMetrics* ContentMetrics() const = 0;
  // Analyses every second frame. Off at first.
  virtual void EnableContentAnalysis(bool enable) = 0;
};

}  // namespace VoctaRTC
