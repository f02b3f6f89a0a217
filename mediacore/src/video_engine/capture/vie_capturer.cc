#include "video_engine/capture/vie_capturer.h"

#include <libyuv/convert.h>
#include <libyuv/planar_functions.h>

#include <algorithm>
#include <string_view>

#include "profile/device_profile.h"
#include "system_wrappers/logging/jtag.h"
#include "system_wrappers/tick_time.h"
#include "video_engine/capture/frame_cropping.h"
#include "video_engine/capture/yuv_processor.h"

namespace VoctaRTC {
namespace {

constexpr float kNormalUseStdDevMs = 12;
constexpr float kOveruseStdDevMs = 22;
constexpr uint32_t kThreadWaitMs = 100;
constexpr FrameFormat kDefaultFormat = {352, 288, 30};

FrameFormat FormatOf(const VideoCaptureCapability& capability) {
  return {capability.width, capability.height, capability.maxFrameRate};
}

}  // namespace

// --- Life

std::unique_ptr<ViECapturer> ViECapturer::CreateViECapture(int capture_id, int engine_id,
                                                           VideoCaptureModule& module,
                                                           ProcessThread& process_thread) {
  std::unique_ptr<ViECapturer> capturer(new ViECapturer(capture_id, engine_id, process_thread));
  module.AddRef();
  return capturer->Init(VideoCaptureRef(&module)) ? std::move(capturer) : nullptr;
}

std::unique_ptr<ViECapturer> ViECapturer::CreateViECapture(int capture_id, int engine_id,
                                                           const char* unique_id,
                                                           ProcessThread& process_thread) {
  std::unique_ptr<ViECapturer> capturer(new ViECapturer(capture_id, engine_id, process_thread));
  return capturer->Init(capturer->OpenDevice(unique_id)) ? std::move(capturer) : nullptr;
}

ViECapturer::ViECapturer(int capture_id, int engine_id, ProcessThread& process_thread)
    : ViEFrameProviderBase(capture_id, engine_id),
      process_thread_(process_thread),
      enhancer_(trace_),
      overuse_detector_(*Clock::GetRealTimeClock(), kNormalUseStdDevMs, kOveruseStdDevMs),
      capture_thread_(ThreadWrapper::CreateThread([this] { return ViECaptureProcess(); }, kHighPriority,
                                                  "ViECaptureThread")) {
  trace_(kTraceMemory, "ViECapturer::ViECapturer(capture_id: %d, engine_id: %d)", capture_id, engine_id);
  if (capture_thread_->Start()) trace_(kTraceDebugInfo, "%s: thread started: %u", __func__, capture_id);
  process_thread_.RegisterModule(&overuse_detector_);
}

ViECapturer::~ViECapturer() {
  trace_(kTraceMemory, "ViECapturer::~ViECapturer() - capture_id: %d, engine_id: %d", Id(), trace_.id >> 16);
  process_thread_.DeRegisterModule(&overuse_detector_);
  ticking_ = false;
  capture_thread_->SetNotAlive();
  capture_event_->Set();
  if (module_) {
    process_thread_.DeRegisterModule(module_.get());
    module_->DeRegisterCaptureDataCallback();
    module_->DeRegisterCaptureCallback();
  }
  if (!capture_thread_->Stop()) {
    trace_(kTraceWarning, "%s: Not able to stop capture thread for device %d, leaking", __func__, Id());
  }
}

VideoCaptureRef ViECapturer::OpenDevice(const char* unique_id) {
  if (unique_id && unique_id == std::string_view(kScreenCaptureId)) {
    screen_ = ScreenCapturer::Create();
    if (!screen_) return nullptr;
  } else if (unique_id && unique_id == std::string_view(kWindowCaptureId)) {
    window_ = WindowCapturer::Create();
  } else if (unique_id) {
    return VideoCaptureFactory::Create(trace_.id, unique_id);
  }
  is_timer_driven_ = true;
  VideoCaptureExternal* input = nullptr;
  return VideoCaptureFactory::Create(trace_.id, input);
}

bool ViECapturer::Init(VideoCaptureRef module) {
  if (!module || process_thread_.RegisterModule(module.get()) != 0) return false;
  module_ = std::move(module);
  module_->RegisterCaptureDataCallback(*this);
  return true;
}

// --- Control

int32_t ViECapturer::Start(const VideoCaptureCapability& capability) {
  trace_(kTraceInfo, "Start");
  requested_capability_ = capability;
  const VideoCaptureCapability chosen = ChooseCapability();
  StartScreenCapture();
  StartWindowCapture();
  if (is_timer_driven_ && !ticking_.exchange(true)) capture_event_->StartTimer(true, TimerPeriodMs());
  jtagLockedWriteRegister(kJtagReqCameraSize, static_cast<uint32_t>(chosen.width) << 16 | chosen.height);
  jtagLockedWriteRegister(kJtagReqCameraFps, chosen.maxFrameRate);
  return module_->StartCapture(chosen);
}

VideoCaptureCapability ViECapturer::ChooseCapability() const {
  if (CaptureCapabilityFixed()) {
    return {.width = requested_capability_.width,
            .height = requested_capability_.height,
            .maxFrameRate = requested_capability_.maxFrameRate,
            .rawType = requested_capability_.rawType,
            .interlaced = requested_capability_.interlaced};
  }
  const FrameFormat best = GetBestFormat();
  return {.width = best.width != 0 ? best.width : kDefaultFormat.width,
          .height = best.height != 0 ? best.height : kDefaultFormat.height,
          .maxFrameRate = best.frame_rate != 0 ? best.frame_rate : kDefaultFormat.frame_rate,
          .rawType = RawVideoType::kI420};
}

uint32_t ViECapturer::TimerPeriodMs() const {
  const int frame_rate = get(vocta::profile::kMaxVideoFrameRate);
  return std::max(1000 / (screen_ || window_ || frame_rate < 1 ? kDesktopFrameRate : frame_rate), 1);
}

int32_t ViECapturer::Stop() {
  trace_(kTraceInfo, "Stop");
  requested_capability_ = {};
  if (ticking_.exchange(false)) capture_event_->StopTimer();
  return module_->StopCapture();
}

bool ViECapturer::CaptureCapabilityFixed() const { return FormatOf(requested_capability_).IsComplete(); }

int ViECapturer::FrameCallbackChanged() {
  if (!Started() || CaptureCapabilityFixed()) return 0;
  VideoCaptureCapability current;
  module_->CaptureSettings(current);
  const FrameFormat best = GetBestFormat();
  // It isn't stopped first: a camera wouldn't start again.
  if ((best.IsComplete() && best != FormatOf(current)) || current.codecType != kVideoCodecUnknown) {
    Start(requested_capability_);
  }
  return 0;
}

void ViECapturer::SetTargetWidthHeight(PictureSize size) {
  std::scoped_lock hold(capture_lock_);
  target_size_ = size;
  UpdateCropFrameSize();
}

PictureSize ViECapturer::GetIncomingSize() {
  std::scoped_lock hold(capture_lock_);
  return incoming_size_;
}

void ViECapturer::GetWindowSize(PictureSize& size) {
  if (window_) size = {window_->GetFrameWidth(), window_->GetFrameHeight()};
  if (screen_) size = {screen_->GetFrameWidth(), screen_->GetFrameHeight()};
}

void ViECapturer::SetWindowID(WindowId id) {
  if (window_) window_->SelectWindow(id);
}

void ViECapturer::StartScreenCapture() {
  std::scoped_lock hold(capture_lock_);
  if (screen_) screen_->Start(this);
}

void ViECapturer::StartWindowCapture() {
  std::scoped_lock hold(capture_lock_);
  if (window_) window_->Start(this);
}

// --- The observer. The module is told outside the observer's lock, which it takes under its own.

int32_t ViECapturer::RegisterObserver(ViECaptureObserver& observer) {
  {
    std::scoped_lock hold(observer_lock_);
    if (observer_) return trace_.Fail("%s Observer already registered", __func__);
    observer_ = &observer;
  }
  module_->RegisterCaptureCallback(*this);
  module_->EnableFrameRateCallback(true);
  module_->EnableNoPictureAlarm(true);
  return 0;
}

int32_t ViECapturer::DeRegisterObserver() {
  module_->EnableFrameRateCallback(false);
  module_->EnableNoPictureAlarm(false);
  module_->DeRegisterCaptureCallback();
  std::scoped_lock hold(observer_lock_);
  observer_ = nullptr;
  return 0;
}

bool ViECapturer::IsObserverRegistered() {
  std::scoped_lock hold(observer_lock_);
  return observer_ != nullptr;
}

void ViECapturer::OnCaptureFrameRate(int32_t, uint32_t frame_rate) {
  trace_(kTraceStream, "OnCaptureFrameRate %d", frame_rate);
  std::scoped_lock hold(observer_lock_);
  if (observer_) observer_->CapturedFrameRate(Id(), static_cast<uint8_t>(frame_rate));
}

void ViECapturer::OnNoPictureAlarm(int32_t id, VideoCaptureAlarm alarm) {
  trace_(kTraceStream, "OnNoPictureAlarm %d", alarm);
  std::scoped_lock hold(observer_lock_);
  if (observer_) observer_->NoPictureAlarm(id, alarm != kAlarmRaised);
}

// --- Frames in

void ViECapturer::OnIncomingCapturedFrame(int32_t, I420VideoFrame& frame) {
  std::scoped_lock hold(capture_lock_);
  frame.set_render_time_ms(frame.render_time_ms() - FrameDelay());
  capture_frame_.SwapFrame(&frame);
  capture_event_->Set();
  overuse_detector_.FrameCaptured(capture_frame_.width(), capture_frame_.height());
}

void ViECapturer::OnCaptureDelayChanged(int32_t, int32_t delay_ms) {
  trace_(kTraceStream, "%s(capture_id: %d) delay %d", __func__, Id(), delay_ms);
  SetFrameDelay(delay_ms);
}

void ViECapturer::OnCaptureCompleted(std::unique_ptr<DesktopFrame> frame) {
  if (!frame) return;
  std::scoped_lock hold(capture_lock_);
  target_size_ = {frame->size().width, frame->size().height};
  CreateCaptureFrame(target_size_);
  I420VideoFrame& to = capture_frame_;
  if (to.IsZeroSize()) return;
  libyuv::ARGBToI420(frame->data(), frame->stride(), to.buffer(kYPlane), to.stride(kYPlane),
                     to.buffer(kUPlane), to.stride(kUPlane), to.buffer(kVPlane), to.stride(kVPlane),
                     to.width(), to.height());
  overuse_detector_.FrameCaptured(to.width(), to.height());
}

void ViECapturer::CaptureBlackFrame() {
  CreateCaptureFrame(target_size_);
  I420VideoFrame& to = capture_frame_;
  if (to.IsZeroSize()) return;
  libyuv::I420Rect(to.buffer(kYPlane), to.stride(kYPlane), to.buffer(kUPlane), to.stride(kUPlane),
                   to.buffer(kVPlane), to.stride(kVPlane), 0, 0, to.width(), to.height(), 16, 128, 128);
}

// A size that isn't set leaves the frame empty.
void ViECapturer::CreateCaptureFrame(PictureSize size) {
  const int chroma_stride = (size.width + 1) / 2;
  capture_frame_.ResetSize();
  capture_frame_.CreateEmptyFrame(size.width, size.height, size.width, chroma_stride, chroma_stride);
  capture_frame_.set_render_time_ms(TickTime::Milliseconds());
}

// --- The capture thread

bool ViECapturer::ViECaptureProcess() {
  if (capture_event_->Wait(kThreadWaitMs) != kEventSignalled) return true;
  if (SwapCapturedAndDeliverFrameIfAvailable()) DeliverI420Frame(deliver_frame_);
  ReportBrightness();
  return true;
}

bool ViECapturer::SwapCapturedAndDeliverFrameIfAvailable() {
  std::scoped_lock hold(capture_lock_);
  if (ticking_) {
    if (screen_) screen_->Capture({});
    if (window_) window_->Capture({});
    if (!screen_ && !window_) CaptureBlackFrame();
  }
  if (capture_frame_.IsZeroSize()) return false;

  const PictureSize size = {capture_frame_.width(), capture_frame_.height()};
  if (size != incoming_size_) {
    incoming_size_ = size;
    UpdateCropFrameSize();
  }
  const bool crops = crop_size_.IsSet() && crop_size_ != size && crop_size_.width <= size.width &&
                     crop_size_.height <= size.height;
  if (!crops || FrameCropping(capture_frame_, crop_size_, deliver_frame_) != 0) {
    deliver_frame_.SwapFrame(&capture_frame_);
  }
  capture_frame_.ResetSize();
  return true;
}

void ViECapturer::UpdateCropFrameSize() {
  if (target_size_.IsSet() && incoming_size_.IsSet()) crop_size_ = CropSizeFor(incoming_size_, target_size_);
}

void ViECapturer::DeliverI420Frame(I420VideoFrame& frame) {
  brightness_ = enhancer_.Process(frame);
  thePreProcessor.Process(frame);
  trace_(kTraceStream, "%s Call DeliverFrame", __func__);
  DeliverFrame(frame, kCapturedFrame);
}

void ViECapturer::ReportBrightness() {
  if (brightness_ == reported_brightness_) return;
  std::scoped_lock hold(observer_lock_);
  if (!observer_) return;
  observer_->BrightnessAlarm(Id(), brightness_);
  reported_brightness_ = brightness_;
}

}  // namespace VoctaRTC
