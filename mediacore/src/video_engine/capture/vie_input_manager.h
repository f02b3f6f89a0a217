#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "mediacore/i_video_engine.h"
#include "video_engine/capture/vie_capturer.h"
#include "video_engine/vie_manager_base.h"

namespace VoctaRTC {

enum ViECaptureError : int {
  kViECaptureDeviceDoesNotExist = 12301,
  kViECaptureDeviceAlreadyAllocated = 12306,
  kViECaptureDeviceMaxNoDevicesAllocated = 12307,
  kViECaptureDeviceUnknownError = 12310,
  kViECaptureDeviceNotAccessible = 12312,
};

// Lists the cameras and owns the capturers, each under a capture id. Callable from any thread.
class ViEInputManager : public ViEManagerBase {
 public:
  static constexpr int kFirstCaptureId = 4097;
  static constexpr int kMaxCapturers = 256;

  // The capturers register with the process thread, which must outlive them.
  ViEInputManager(int engine_id, ProcessThread& process_thread);
  ~ViEInputManager();

  // Results are those of VideoCaptureModule::DeviceInfo.
  int NumberOfCaptureDevices();
  int GetDeviceName(uint32_t number, char* name, uint32_t name_length, char* unique_id,
                    uint32_t unique_id_length);
  int NumberOfCaptureCapabilities(const char* unique_id);
  int GetCaptureCapability(const char* unique_id, uint32_t number,
                           vocta::media::IVideoEngine::CaptureCapability& capability);
  int GetOrientation(const char* unique_id, int& degrees);
  int DisplayCaptureSettingsDialogBox(const char* unique_id, const char* title, void* parent_window,
                                      uint32_t x, uint32_t y);

  // Each returns 0 and the lowest free id, or a ViECaptureError; -1 for a unique id that is too long.
  int CreateCaptureDevice(const char* unique_id, int& capture_id);
  int CreateCaptureDevice(VideoCaptureModule& module, int& capture_id);
  int CreateExternalCaptureDevice(int& capture_id);
  int CreateScreenCaptureDevice(int& capture_id);
  int CreateWindowCaptureDevice(int& capture_id, WindowId window);
  // Waits for every ViEInputManagerScoped. Returns 0, or -1 for an unknown id.
  int DestroyCaptureDevice(int capture_id);

 private:
  friend class ViEInputManagerScoped;
  using MakeCapturer = std::function<std::unique_ptr<ViECapturer>(int capture_id)>;

  VideoCaptureModule::DeviceInfo& DeviceInfo();
  bool IsInUse(std::string_view unique_id) const;
  int FindCamera(const char* unique_id);
  std::optional<int> GetFreeCaptureId() const;
  int AddCapturer(const MakeCapturer& make, int& capture_id);
  int AddDevice(const char* unique_id, int& capture_id);
  int AddDesktop(const char* unique_id, int& capture_id);
  ViECapturer* ViECapturePtr(int capture_id) const;
  ViECapturer* ViEFrameProvider(const ViEFrameCallback* callback) const;

  const int engine_id_;
  const ViETrace trace_;
  ProcessThread& process_thread_;

  mutable CriticalSection map_lock_;
  std::map<int, std::unique_ptr<ViECapturer>> capturers_;

  CriticalSection device_info_lock_;  // taken inside map_lock_
  std::unique_ptr<VideoCaptureModule::DeviceInfo> device_info_;
};

// Hands out capturers, which stay while this lives. Returns null where there is none.
class ViEInputManagerScoped : public ViEManagerScopedBase {
 public:
  explicit ViEInputManagerScoped(const ViEInputManager& manager)
      : ViEManagerScopedBase(manager), manager_(manager) {}

  ViECapturer* Capture(int capture_id) const { return manager_.ViECapturePtr(capture_id); }
  ViEFrameProviderBase* FrameProvider(int capture_id) const { return Capture(capture_id); }
  // Returns the first capturer with which the callback is registered.
  ViEFrameProviderBase* FrameProvider(const ViEFrameCallback* callback) const {
    return manager_.ViEFrameProvider(callback);
  }

 private:
  const ViEInputManager& manager_;
};

}  // namespace VoctaRTC
