#include "video_engine/capture/capture_enhancer.h"

#include "common_rtp/rtp_records.h"

namespace VoctaRTC {

int32_t CaptureEnhancer::EnableDeflickering(bool enable) {
  std::scoped_lock hold(lock_);
  if (enable && deflickers_) return trace_.Fail("%s: deflickering already enabled", __func__);
  if (!enable && !deflickers_) return trace_.Fail("%s: deflickering not enabled", __func__);
  return Switch(deflickers_, enable);
}

int32_t CaptureEnhancer::EnableBrightnessAlarm(bool enable) {
  std::scoped_lock hold(lock_);
  if (enable && detects_brightness_) return trace_.Fail("%s: BrightnessAlarm already enabled", __func__);
  if (!enable && !detects_brightness_) return -1;
  return Switch(detects_brightness_, enable);
}

int32_t CaptureEnhancer::EnableDenoising(bool enable) {
  std::scoped_lock hold(lock_);
  return Switch(denoises_, enable);
}

int32_t CaptureEnhancer::Switch(bool& step, bool enable) {
  if (enable && !module_) {
    module_ = VideoProcessingModule::Create(trace_.id);
    if (!module_) return trace_.Fail("%s: could not create video processing module", __func__);
  }
  step = enable;
  if (!deflickers_ && !denoises_ && !detects_brightness_) module_.reset();
  return 0;
}

Brightness CaptureEnhancer::Process(I420VideoFrame& frame) {
  std::scoped_lock hold(lock_);
  if (deflickers_) Deflicker(frame);
  if (denoises_) module_->Denoising(&frame);
  if (detects_brightness_) DetectBrightness(frame);
  return brightness_;
}

void CaptureEnhancer::Deflicker(I420VideoFrame& frame) {
  // Frames get their RTP time only on their way to the encoder, and this goes by it.
  constexpr uint32_t kTicksPerMs = kVideoPayloadTypeFrequency / 1000;
  frame.set_timestamp(static_cast<uint32_t>(frame.render_time_ms()) * kTicksPerMs);
  FrameStats stats;
  if (VideoProcessingModule::GetFrameStats(&stats, frame) == kVpmOk) {
    module_->Deflickering(&frame, &stats);
  } else {
    trace_(kTraceStream, "%s: could not get frame stats for captured frame", __func__);
  }
}

void CaptureEnhancer::DetectBrightness(const I420VideoFrame& frame) {
  FrameStats stats;
  if (VideoProcessingModule::GetFrameStats(&stats, frame) != kVpmOk) return;
  switch (module_->BrightnessDetection(frame, stats)) {
    case kNoWarning:
      brightness_ = kBrightnessNormal;
      break;
    case kDarkWarning:
      brightness_ = kBrightnessDark;
      break;
    case kBrightWarning:
      brightness_ = kBrightnessBright;
      break;
    default:
      trace_(kTraceError, "%s: Brightness detection failed", __func__);
  }
}

}  // namespace VoctaRTC
