#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "modules/video_capture/video_capture.h"
#include "modules/video_processing/frame_rate_history.h"
#include "modules/video_processing/video_decimator.h"
#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// What happens to a frame after its source. By itself it is the external module.
class VideoCaptureImpl : public VideoCaptureModule {
 public:
  // The module begins with one reference.
  explicit VideoCaptureImpl(int32_t id, std::string device_unique_id = {});

  int32_t AddRef() override { return ++references_; }
  int32_t Release() override;

  int32_t ChangeUniqueId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

  int32_t RegisterCaptureDataCallback(VideoCaptureDataCallback& callback) override {
    return Set(data_callback_, &callback);
  }
  int32_t DeRegisterCaptureDataCallback() override { return Set(data_callback_, nullptr); }
  int32_t RegisterCaptureCallback(VideoCaptureFeedBack& callback) override {
    return Set(feedback_, &callback);
  }
  int32_t DeRegisterCaptureCallback() override { return Set(feedback_, nullptr); }

  int32_t StartCapture(const VideoCaptureCapability& capability) override;
  int32_t StopCapture() override;
  const char* CurrentDeviceName() const override { return device_unique_id_.c_str(); }
  bool CaptureStarted() override { return started_; }
  int32_t CaptureSettings(VideoCaptureCapability& settings) override { return -1; }

  int32_t SetCaptureDelay(int32_t delay_ms) override;
  int32_t CaptureDelay() override { return reported_capture_delay_ms_; }
  int32_t SetCaptureRotation(int degrees) override;
  VideoCaptureEncodeInterface* GetEncodeInterface(const VideoCodec& codec) override { return nullptr; }
  int32_t EnableFrameRateCallback(bool enable) override;
  int32_t EnableNoPictureAlarm(bool enable) override { return Set(alarm_enabled_, enable); }
  int32_t EnableCapturePreDecimator(bool enable) override;

  int32_t IncomingFrame(const uint8_t* data, int32_t length, const VideoCaptureCapability& frame_info,
                        int64_t capture_time_ms) override;
  int32_t IncomingFrameI420(const VideoFrameI420& frame, int64_t capture_time_ms) override;
  // IncomingFrame for an NV12 picture whose planes lie apart, with the strides of `frame_info`.
  int32_t IncomingBiPlanarFrame(const uint8_t* luma, const uint8_t* chroma,
                                const VideoCaptureCapability& frame_info);

 protected:
  VideoCaptureCapability RequestedCapability();
  void SetRequestedCapability(const VideoCaptureCapability& capability) { Set(requested_, capability); }

  std::atomic<bool> started_ = false;

 private:
  template <typename Member, typename Value>
  int32_t Set(Member& member, const Value& value) {
    std::scoped_lock hold(callback_lock_);
    member = value;
    return 0;
  }

  // `fill` makes the capture frame, and says whether it could.
  template <typename Fill>
  int32_t TakeFrame(const VideoCaptureCapability& frame_info, int64_t capture_time_ms, const Fill& fill);
  bool PreDecimatorDrops();
  bool SizeCaptureFrame(const VideoCaptureCapability& frame_info);
  bool FillFromTexture(int32_t texture_id, const VideoCaptureCapability& frame_info);
  bool FillFromPixels(const uint8_t* data, int32_t length, const VideoCaptureCapability& frame_info);
  bool FinishConversion(int result, RawVideoType type);
  int32_t DeliverCapturedFrame(int64_t capture_time_ms);

  void UpdateAlarm();
  uint32_t CalculateFrameRate(int64_t now_ms) const;

  const std::string device_unique_id_;
  std::atomic<int32_t> references_ = 1;
  std::atomic<int32_t> id_;
  std::atomic<int32_t> capture_delay_ms_ = 0;
  std::atomic<int32_t> reported_capture_delay_ms_ = 0;

  // Guards all below; held while a frame is converted and while a callback runs.
  CriticalSection callback_lock_;
  VideoCaptureDataCallback* data_callback_ = nullptr;
  VideoCaptureFeedBack* feedback_ = nullptr;
  VideoCaptureCapability requested_ = {
      .width = 640, .height = 480, .maxFrameRate = 30, .rawType = RawVideoType::kI420};
  int rotation_ = 0;
  VPMVideoDecimator pre_decimator_;
  I420VideoFrame capture_frame_;
  int64_t last_capture_time_ms_;
  const int64_t ntp_delta_ms_;  // NTP time less TickTime

  FrameRateHistory frame_times_;
  int64_t last_process_ms_;
  int64_t newest_frame_at_last_process_ms_ = 0;
  bool frame_rate_report_enabled_ = false;
  int64_t last_frame_rate_report_ms_;
  bool alarm_enabled_ = false;
  VideoCaptureAlarm alarm_ = kAlarmCleared;
};

}  // namespace VoctaRTC
