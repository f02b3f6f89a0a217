#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "modules/desktop_capture/screen_capturer.h"
#include "modules/desktop_capture/window_capturer.h"
#include "modules/video_capture/video_capture.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/threads/process_thread.h"
#include "system_wrappers/threads/thread_wrapper.h"
#include "video_engine/capture/capture_enhancer.h"
#include "video_engine/capture/overuse_frame_detector.h"
#include "video_engine/picture_size.h"
#include "video_engine/vie_frame_provider_base.h"

namespace VoctaRTC {

// The unique ids of the desktop's two devices.
inline constexpr char kScreenCaptureId[] = "Screen Capture";
inline constexpr char kWindowCaptureId[] = "Window Capture";
inline constexpr int kDesktopFrameRate = 10;

class ViECaptureObserver {
 public:
  virtual void BrightnessAlarm(int capture_id, Brightness brightness) = 0;
  virtual void CapturedFrameRate(int capture_id, uint8_t frame_rate) = 0;
  virtual void NoPictureAlarm(int id, bool cleared) = 0;

 protected:
  ~ViECaptureObserver() = default;
};

// The front end of a local source: a camera, the screen, a window, or an external device, which gives black
// pictures. On a thread of its own it cuts each frame to the target's aspect and hands it to the frame
// callbacks. A camera never waits for them: its newer frame replaces one that wasn't delivered yet.
//
// The control operations are for one thread at a time.
class ViECapturer final : public ViEFrameProviderBase,
                          public DesktopCapturer::Callback,
                          public VideoCaptureDataCallback,
                          public VideoCaptureFeedBack {
 public:
  // Both return null on failure. The first takes a reference of its own. `unique_id` is a camera's, one of
  // the two above, or null for an external device.
  static std::unique_ptr<ViECapturer> CreateViECapture(int capture_id, int engine_id,
                                                       VideoCaptureModule& module,
                                                       ProcessThread& process_thread);
  static std::unique_ptr<ViECapturer> CreateViECapture(int capture_id, int engine_id, const char* unique_id,
                                                       ProcessThread& process_thread);
  ~ViECapturer() override;

  // Unless the capability has both a size and a rate, the callbacks' preferences count, also as they change.
  // Results are the capture module's.
  int32_t Start(const VideoCaptureCapability& capability);
  int32_t Stop();
  bool Started() { return module_->CaptureStarted(); }
  bool CaptureCapabilityFixed() const;
  const VideoCaptureCapability& RequestedCapability() const { return requested_capability_; }
  const char* CurrentDeviceName() const { return module_->CurrentDeviceName(); }

  void SetTargetWidthHeight(PictureSize size);
  // Both sides are -1 before the first frame.
  PictureSize GetIncomingSize();

  // Leaves `size` as it is unless this captures the desktop. The sides of a window that is gone are -1.
  void GetWindowSize(PictureSize& size);
  void SetWindowID(WindowId id);
  void StartScreenCapture();
  void StartWindowCapture();

  int32_t SetCaptureRotation(int degrees) { return module_->SetCaptureRotation(degrees); }
  int32_t EnableCapturePreDecimator(bool enable) { return module_->EnableCapturePreDecimator(enable); }
  int32_t SetCaptureDelay(int32_t delay_ms) { return module_->SetCaptureDelay(delay_ms); }

  int32_t EnableDeflickering(bool enable) { return enhancer_.EnableDeflickering(enable); }
  int32_t EnableDenoising(bool enable) { return enhancer_.EnableDenoising(enable); }
  int32_t EnableBrightnessAlarm(bool enable) { return enhancer_.EnableBrightnessAlarm(enable); }

  // Returns -1 when there is an observer already.
  int32_t RegisterObserver(ViECaptureObserver& observer);
  int32_t DeRegisterObserver();
  bool IsObserverRegistered();

  void OnIncomingCapturedFrame(int32_t id, I420VideoFrame& frame) override;
  void OnCaptureDelayChanged(int32_t id, int32_t delay_ms) override;
  std::unique_ptr<SharedMemory> CreateSharedMemory(size_t) override { return nullptr; }
  void OnCaptureCompleted(std::unique_ptr<DesktopFrame> frame) override;
  void OnCaptureFrameRate(int32_t id, uint32_t frame_rate) override;
  void OnNoPictureAlarm(int32_t id, VideoCaptureAlarm alarm) override;

 private:
  static constexpr PictureSize kNoSize = {-1, -1};

  ViECapturer(int capture_id, int engine_id, ProcessThread& process_thread);

  VideoCaptureRef OpenDevice(const char* unique_id);
  bool Init(VideoCaptureRef module);
  int FrameCallbackChanged() override;
  VideoCaptureCapability ChooseCapability() const;
  uint32_t TimerPeriodMs() const;

  // The capture thread's steps.
  bool ViECaptureProcess();
  bool SwapCapturedAndDeliverFrameIfAvailable();
  void CreateCaptureFrame(PictureSize size);
  void CaptureBlackFrame();
  void UpdateCropFrameSize();
  void DeliverI420Frame(I420VideoFrame& frame);
  void ReportBrightness();

  ProcessThread& process_thread_;
  VideoCaptureRef module_;
  bool is_timer_driven_ = false;  // anything but a camera
  std::atomic<bool> ticking_ = false;
  std::unique_ptr<ScreenCapturer> screen_;
  std::unique_ptr<WindowCapturer> window_;
  VideoCaptureCapability requested_capability_;

  CriticalSection capture_lock_;
  I420VideoFrame capture_frame_;
  PictureSize incoming_size_ = kNoSize;
  PictureSize target_size_ = kNoSize;
  PictureSize crop_size_ = kNoSize;

  // Used by the capture thread alone.
  I420VideoFrame deliver_frame_;
  Brightness brightness_ = kBrightnessNormal;
  Brightness reported_brightness_ = kBrightnessNormal;

  CriticalSection observer_lock_;
  ViECaptureObserver* observer_ = nullptr;

  CaptureEnhancer enhancer_;
  OveruseFrameDetector overuse_detector_;
  const std::unique_ptr<EventWrapper> capture_event_ = EventWrapper::Create();
  const std::unique_ptr<ThreadWrapper> capture_thread_;  // last: its end waits for the thread
};

}  // namespace VoctaRTC
