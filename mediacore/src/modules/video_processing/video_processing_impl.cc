#include <mutex>

#include "modules/video_processing/brightness_detection.h"
#include "modules/video_processing/deflickering.h"
#include "modules/video_processing/denoising.h"
#include "modules/video_processing/frame_preprocessor.h"
#include "modules/video_processing/video_processing.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

// Puts the four tools under one lock.
class VideoProcessingModuleImpl final : public VideoProcessingModule {
 public:
  explicit VideoProcessingModuleImpl(int32_t id) {
    ChangeUniqueId(id);
    Trace::Add(kTraceMemory, kTraceVideoProcessing, id_, "Created");
  }
  ~VideoProcessingModuleImpl() override { Trace::Add(kTraceMemory, kTraceVideoProcessing, id_, "Destroyed"); }

  int32_t ChangeUniqueId(int32_t id) override {
    std::scoped_lock hold(lock_);
    id_ = id;
    deflickering_.ChangeUniqueId(id);
    denoising_.ChangeUniqueId(id);
    brightness_detection_.ChangeUniqueId(id);
    preprocessor_.ChangeUniqueId(id);
    return kVpmOk;
  }
  int32_t TimeUntilNextProcess() override { return -1; }
  int32_t Process() override { return -1; }

  void Reset() override {
    std::scoped_lock hold(lock_);
    deflickering_.Reset();
    denoising_.Reset();
    brightness_detection_.Reset();
    preprocessor_.Reset();
  }

  int32_t Deflickering(I420VideoFrame* frame, FrameStats* stats) override {
    std::scoped_lock hold(lock_);
    return deflickering_.ProcessFrame(frame, stats);
  }
  int32_t Denoising(I420VideoFrame* frame) override {
    std::scoped_lock hold(lock_);
    return denoising_.ProcessFrame(frame);
  }
  int32_t BrightnessDetection(const I420VideoFrame& frame, const FrameStats& stats) override {
    std::scoped_lock hold(lock_);
    return brightness_detection_.ProcessFrame(frame, stats);
  }

  void EnableTemporalDecimation(bool enable) override {
    std::scoped_lock hold(lock_);
    preprocessor_.EnableTemporalDecimation(enable);
  }
  int32_t SetTargetResolution(uint32_t width, uint32_t height, uint32_t frame_rate) override {
    std::scoped_lock hold(lock_);
    return preprocessor_.SetTargetResolution(width, height, frame_rate);
  }
  int32_t SetMaxFramerate(uint32_t frame_rate) override {
    std::scoped_lock hold(lock_);
    return preprocessor_.SetMaxFramerate(frame_rate);
  }
  uint32_t Decimatedframe_rate() override {
    std::scoped_lock hold(lock_);
    return preprocessor_.Decimatedframe_rate();
  }
  uint32_t DecimatedWidth() const override {
    std::scoped_lock hold(lock_);
    return preprocessor_.DecimatedWidth();
  }
  uint32_t DecimatedHeight() const override {
    std::scoped_lock hold(lock_);
    return preprocessor_.DecimatedHeight();
  }
  void SetInputFrameResampleMode(VideoFrameResampling mode) override {
    std::scoped_lock hold(lock_);
    preprocessor_.SetInputFrameResampleMode(mode);
  }
  int32_t PreprocessFrame(const I420VideoFrame& frame, I420VideoFrame** out, int rotation, int target_width,
                          int target_height) override {
    std::scoped_lock hold(lock_);
    return preprocessor_.PreprocessFrame(frame, out, rotation, target_width, target_height);
  }
  int32_t PerformFrameControl(const I420VideoFrame& frame) override {
    std::scoped_lock hold(lock_);
    return preprocessor_.PerformFrameControl(frame);
  }
  const VideoContentMetrics* ContentMetrics() const override {
    std::scoped_lock hold(lock_);
    return preprocessor_.ContentMetrics();
  }
  void EnableContentAnalysis(bool enable) override {
    std::scoped_lock hold(lock_);
    preprocessor_.EnableContentAnalysis(enable);
  }

 private:
  mutable std::mutex lock_;
  int32_t id_ = 0;
  VPMDeflickering deflickering_;
  VPMDenoising denoising_;
  VPMBrightnessDetection brightness_detection_;
  VPMFramePreprocessor preprocessor_;
};

}  // namespace

std::unique_ptr<VideoProcessingModule> VideoProcessingModule::Create(int32_t id) {
  return std::make_unique<VideoProcessingModuleImpl>(id);
}

}  // namespace VoctaRTC
