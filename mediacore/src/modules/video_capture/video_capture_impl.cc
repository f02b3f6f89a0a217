#include "modules/video_capture/video_capture_impl.h"

#include <libyuv/convert.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "system_wrappers/clock.h"
#include "system_wrappers/logging/event_tracer.h"
#include "system_wrappers/logging/jtag.h"
#include "system_wrappers/logging/trace.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

constexpr int64_t kProcessIntervalMs = 300;
constexpr int64_t kFrameRateReportIntervalMs = 1000;
constexpr int64_t kSlowFrameMs = 10;
constexpr int32_t kMinPreDecimatedRate = 15;

}  // namespace

VideoCaptureImpl::VideoCaptureImpl(int32_t id, std::string device_unique_id)
    : device_unique_id_(std::move(device_unique_id)),
      id_(id),
      last_capture_time_ms_(TickTime::Milliseconds()),
      ntp_delta_ms_(Clock::GetRealTimeClock()->CurrentNtpInMilliseconds() - last_capture_time_ms_),
      last_process_ms_(last_capture_time_ms_),
      last_frame_rate_report_ms_(last_capture_time_ms_) {
  pre_decimator_.EnableTemporalDecimation(false);
}

int32_t VideoCaptureImpl::Release() {
  const int32_t left = --references_;
  if (left == 0) delete this;
  return left;
}

int32_t VideoCaptureImpl::ChangeUniqueId(int32_t id) {
  id_ = id;
  return 0;
}

int32_t VideoCaptureImpl::StartCapture(const VideoCaptureCapability& capability) {
  SetRequestedCapability(capability);
  started_ = true;
  return 0;
}

int32_t VideoCaptureImpl::StopCapture() {
  started_ = false;
  return 0;
}

VideoCaptureCapability VideoCaptureImpl::RequestedCapability() {
  std::scoped_lock hold(callback_lock_);
  return requested_;
}

int32_t VideoCaptureImpl::SetCaptureDelay(int32_t delay_ms) {
  capture_delay_ms_ = delay_ms;
  return 0;
}

int32_t VideoCaptureImpl::SetCaptureRotation(int degrees) {
  return degrees >= 0 && degrees < 360 && degrees % 90 == 0 ? Set(rotation_, degrees) : 0;
}

int32_t VideoCaptureImpl::EnableFrameRateCallback(bool enable) {
  std::scoped_lock hold(callback_lock_);
  frame_rate_report_enabled_ = enable;
  if (enable) last_frame_rate_report_ms_ = TickTime::Milliseconds();
  return 0;
}

int32_t VideoCaptureImpl::EnableCapturePreDecimator(bool enable) {
  std::scoped_lock hold(callback_lock_);
  pre_decimator_.EnableTemporalDecimation(enable);
  return 0;
}

template <typename Fill>
int32_t VideoCaptureImpl::TakeFrame(const VideoCaptureCapability& frame_info, int64_t capture_time_ms,
                                    const Fill& fill) {
  Trace::Add(kTraceStream, kTraceVideoCapture, id_, "IncomingFrame width %d, height %d", frame_info.width,
             frame_info.height);
  jtagLockedIncreaseCounter(kJtagCamOutFrames);
  const int64_t start_ms = TickTime::Milliseconds();

  std::scoped_lock hold(callback_lock_);
  TraceEvent(TracePhase::kInstant, "VC::IncomingFrame", {{"capture_time", capture_time_ms}});
  jtagLockedWriteRegister(kJtagCameraSize, frame_info.width << 16 | frame_info.height);
  if (PreDecimatorDrops()) return 0;
  if (!fill()) return -1;
  const int32_t result = DeliverCapturedFrame(capture_time_ms);

  if (const int64_t took_ms = TickTime::Milliseconds() - start_ms; took_ms > kSlowFrameMs) {
    Trace::Add(kTraceDebug, kTraceVideoCapture, id_, "Too long processing time of Incoming frame: %ums",
               static_cast<uint32_t>(took_ms));
  }
  return result;
}

int32_t VideoCaptureImpl::IncomingFrame(const uint8_t* data, int32_t length,
                                        const VideoCaptureCapability& frame_info, int64_t capture_time_ms) {
  return TakeFrame(frame_info, capture_time_ms, [&] {
    if (frame_info.codecType == kVideoCodecTexture) return FillFromTexture(length, frame_info);
    return frame_info.codecType == kVideoCodecUnknown && FillFromPixels(data, length, frame_info);
  });
}

int32_t VideoCaptureImpl::IncomingBiPlanarFrame(const uint8_t* luma, const uint8_t* chroma,
                                                const VideoCaptureCapability& frame_info) {
  return TakeFrame(frame_info, /*capture_time_ms=*/0, [&] {
    if (!SizeCaptureFrame(frame_info)) return false;
    I420VideoFrame& out = capture_frame_;
    const int result =
        libyuv::NV12ToI420(luma, frame_info.strideY, chroma, frame_info.strideUV, out.buffer(kYPlane),
                           out.stride(kYPlane), out.buffer(kUPlane), out.stride(kUPlane), out.buffer(kVPlane),
                           out.stride(kVPlane), out.width(), out.height());
    return FinishConversion(result, RawVideoType::kNV12);
  });
}

int32_t VideoCaptureImpl::IncomingFrameI420(const VideoFrameI420& frame, int64_t capture_time_ms) {
  std::scoped_lock hold(callback_lock_);
  const int chroma_rows = (frame.height + 1) / 2;
  if (capture_frame_.CreateFrame(frame.height * frame.y_pitch, frame.y_plane, chroma_rows * frame.u_pitch,
                                 frame.u_plane, chroma_rows * frame.v_pitch, frame.v_plane, frame.width,
                                 frame.height, frame.y_pitch, frame.u_pitch, frame.v_pitch) != 0) {
    Trace::Add(kTraceError, kTraceVideoCapture, id_, "Failed to create I420VideoFrame");
    return -1;
  }
  DeliverCapturedFrame(capture_time_ms);
  return 0;
}

bool VideoCaptureImpl::PreDecimatorDrops() {
  pre_decimator_.SetTargetframe_rate(std::max(requested_.maxFrameRate, kMinPreDecimatedRate));
  pre_decimator_.UpdateIncomingframe_rate();
  return pre_decimator_.DropFrame();
}

bool VideoCaptureImpl::SizeCaptureFrame(const VideoCaptureCapability& frame_info) {
  const int width = frame_info.width;
  const int chroma_width = (width + 1) / 2;
  if (capture_frame_.CreateEmptyFrame(width, std::abs(frame_info.height), width, chroma_width,
                                      chroma_width) == 0) {
    return true;
  }
  Trace::Add(kTraceError, kTraceVideoCapture, id_, "Failed to allocate I420 frame.");
  return false;
}

bool VideoCaptureImpl::FillFromTexture(int32_t texture_id, const VideoCaptureCapability& frame_info) {
  if (!SizeCaptureFrame(frame_info)) return false;
  capture_frame_.texture().id = texture_id;
  Trace::Add(kTraceError, kTraceVideoCapture, id_, "%s, DeliverCapturedFrame textureid=%d", "IncomingFrame",
             texture_id);
  return true;
}

bool VideoCaptureImpl::FillFromPixels(const uint8_t* data, int32_t length,
                                      const VideoCaptureCapability& frame_info) {
  const VideoType type = RawVideoTypeToCommonVideoVideoType(frame_info.rawType);
  const int source_width = frame_info.strideY != 0 ? frame_info.strideY : frame_info.width;
  const int source_height = frame_info.paddedHeightY != 0 ? frame_info.paddedHeightY : frame_info.height;
  // The padding is read over, so it must be there too.
  if (type != VideoType::kMJPG && length < CalcBufferSize(type, source_width, std::abs(source_height)))
    return false;
  if (!SizeCaptureFrame(frame_info)) return false;
  const int result = ConvertToI420(type, data, 0, 0, source_width, source_height, length, 0, &capture_frame_);
  return FinishConversion(result, frame_info.rawType);
}

bool VideoCaptureImpl::FinishConversion(int result, RawVideoType type) {
  capture_frame_.set_rotation(rotation_);
  capture_frame_.texture().id = 0;
  if (result == 0) return true;
  Trace::Add(kTraceError, kTraceVideoCapture, id_, "Failed to convert capture frame from type %d to I420",
             static_cast<int>(type));
  return false;
}

int32_t VideoCaptureImpl::DeliverCapturedFrame(int64_t capture_time_ms) {
  const int64_t now_ms = TickTime::Milliseconds();
  frame_times_.Add(now_ms);
  // The RTP timestamp is made of it, and two frames must not share one.
  const int64_t render_time_ms = capture_time_ms != 0 ? capture_time_ms - ntp_delta_ms_ : now_ms;
  if (std::exchange(last_capture_time_ms_, render_time_ms) == render_time_ms) return -1;
  capture_frame_.set_render_time_ms(render_time_ms);

  const int32_t delay_ms = capture_delay_ms_;
  const bool delay_changed = reported_capture_delay_ms_.exchange(delay_ms) != delay_ms;
  if (!data_callback_) return 0;
  if (delay_changed) data_callback_->OnCaptureDelayChanged(id_, delay_ms);
  data_callback_->OnIncomingCapturedFrame(id_, capture_frame_);
  return 0;
}

int32_t VideoCaptureImpl::TimeUntilNextProcess() {
  std::scoped_lock hold(callback_lock_);
  return static_cast<int32_t>(kProcessIntervalMs - (TickTime::Milliseconds() - last_process_ms_));
}

int32_t VideoCaptureImpl::Process() {
  std::scoped_lock hold(callback_lock_);
  const int64_t now_ms = last_process_ms_ = TickTime::Milliseconds();
  UpdateAlarm();
  if (now_ms - last_frame_rate_report_ms_ > kFrameRateReportIntervalMs) {
    if (frame_rate_report_enabled_ && feedback_)
      feedback_->OnCaptureFrameRate(id_, CalculateFrameRate(now_ms));
    last_frame_rate_report_ms_ = now_ms;
  }
  return 0;
}

void VideoCaptureImpl::UpdateAlarm() {
  const int64_t newest_ms = frame_times_.newest();
  const bool no_frames = std::exchange(newest_frame_at_last_process_ms_, newest_ms) == newest_ms;
  const VideoCaptureAlarm alarm = no_frames ? kAlarmRaised : kAlarmCleared;
  if (!alarm_enabled_ || !feedback_ || alarm == alarm_) return;
  alarm_ = alarm;
  feedback_->OnNoPictureAlarm(id_, alarm);
}

uint32_t VideoCaptureImpl::CalculateFrameRate(int64_t now_ms) const {
  const auto [frames, duration_ms] = frame_times_.WindowAt(now_ms);
  if (duration_ms < 1) return frames;
  return static_cast<uint32_t>(frames * 1000.0f / static_cast<float>(duration_ms) + 0.5f);
}

}  // namespace VoctaRTC
