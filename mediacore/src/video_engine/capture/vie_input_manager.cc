#include "video_engine/capture/vie_input_manager.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace VoctaRTC {

ViEInputManager::ViEInputManager(int engine_id, ProcessThread& process_thread)
    : engine_id_(engine_id), trace_{ViEId(engine_id)}, process_thread_(process_thread) {
  trace_(kTraceMemory, "%s", __func__);
}

ViEInputManager::~ViEInputManager() { trace_(kTraceMemory, "~ViEInputManager"); }

// --- Cameras

VideoCaptureModule::DeviceInfo& ViEInputManager::DeviceInfo() {
  if (!device_info_) device_info_ = VideoCaptureFactory::CreateDeviceInfo(trace_.id);
  return *device_info_;
}

int ViEInputManager::NumberOfCaptureDevices() {
  trace_(kTraceDebugInfo, "%s", __func__);
  std::scoped_lock hold(device_info_lock_);
  return static_cast<int>(DeviceInfo().NumberOfDevices());
}

int ViEInputManager::GetDeviceName(uint32_t number, char* name, uint32_t name_length, char* unique_id,
                                   uint32_t unique_id_length) {
  trace_(kTraceDebugInfo, "%s(device_number: %d)", __func__, number);
  std::scoped_lock hold(device_info_lock_);
  return DeviceInfo().GetDeviceName(number, name, name_length, unique_id, unique_id_length);
}

int ViEInputManager::NumberOfCaptureCapabilities(const char* unique_id) {
  trace_(kTraceDebugInfo, "%s(device_unique_id: %s)", __func__, unique_id);
  std::scoped_lock hold(device_info_lock_);
  return DeviceInfo().NumberOfCapabilities(unique_id);
}

int ViEInputManager::GetCaptureCapability(const char* unique_id, uint32_t number,
                                          vocta::media::IVideoEngine::CaptureCapability& capability) {
  trace_(kTraceDebugInfo, "%s(device_unique_id: %s, number: %d)", __func__, unique_id, number);
  std::scoped_lock hold(device_info_lock_);
  VideoCaptureCapability found;
  if (const int error = DeviceInfo().GetCapability(unique_id, number, found)) return error;
  capability = {.width = found.width,
                .height = found.height,
                .maxFPS = found.maxFrameRate,
                .rawType = static_cast<int32_t>(found.rawType),
                .codecType = found.codecType,
                .expectedCaptureDelay = found.expectedCaptureDelay,
                .interlaced = found.interlaced};
  return 0;
}

int ViEInputManager::GetOrientation(const char* unique_id, int& degrees) {
  constexpr std::pair<VideoCaptureRotation, int> kDegrees[] = {
      {kCameraRotate0, 0}, {kCameraRotate90, 90}, {kCameraRotate180, 180}, {kCameraRotate270, 270}};
  trace_(kTraceDebugInfo, "%s(device_unique_id: %s)", __func__, unique_id);
  std::scoped_lock hold(device_info_lock_);
  VideoCaptureRotation orientation = kCameraRotate0;
  const int result = DeviceInfo().GetOrientation(unique_id, orientation);
  for (const auto& [rotation, its_degrees] : kDegrees) {
    if (rotation == orientation) degrees = its_degrees;
  }
  return result;
}

int ViEInputManager::DisplayCaptureSettingsDialogBox(const char* unique_id, const char* title,
                                                     void* parent_window, uint32_t x, uint32_t y) {
  std::scoped_lock hold(device_info_lock_);
  return DeviceInfo().DisplayCaptureSettingsDialogBox(unique_id, title, parent_window, x, y);
}

// --- Capturers

int ViEInputManager::CreateCaptureDevice(const char* unique_id, int& capture_id) {
  trace_(kTraceDebugInfo, "%s(device_unique_id: %s)", __func__, unique_id);
  std::scoped_lock hold(map_lock_);
  if (IsInUse(unique_id)) return kViECaptureDeviceAlreadyAllocated;
  if (const int error = FindCamera(unique_id)) return error;
  const int result = AddDevice(unique_id, capture_id);
  if (result == kViECaptureDeviceUnknownError) {
    trace_(kTraceError, "%s: Could not create capture module for %s", __func__, unique_id);
  } else if (result == 0) {
    trace_(kTraceDebugInfo, "%s(device_unique_id: %s, capture_id: %d)", __func__, unique_id, capture_id);
  }
  return result;
}

bool ViEInputManager::IsInUse(std::string_view unique_id) const {
  return std::ranges::any_of(capturers_, [&](const auto& entry) {
    const char* const name = entry.second->CurrentDeviceName();
    return name && *name && unique_id.starts_with(name);
  });
}

int ViEInputManager::FindCamera(const char* unique_id) {
  std::scoped_lock hold(device_info_lock_);
  if (!DeviceInfo().CaptureDeviceAccessible()) return kViECaptureDeviceNotAccessible;
  const uint32_t count = DeviceInfo().NumberOfDevices();
  if (count > 0 && std::strlen(unique_id) > kVideoCaptureUniqueNameLength) return -1;
  for (uint32_t number = 0; number < count; ++number) {
    char name[kVideoCaptureDeviceNameLength] = "";
    char id[kVideoCaptureUniqueNameLength] = "";
    DeviceInfo().GetDeviceName(number, name, sizeof(name), id, sizeof(id));
    if (std::string_view(id).starts_with(unique_id)) {
      trace_(kTraceDebugInfo, "%s:%d Capture device was found by unique ID: %s. Returning", __func__,
             __LINE__, unique_id);
      return 0;
    }
  }
  trace_(kTraceDebugInfo, "%s:%d Capture device NOT found by unique ID: %s. Returning", __func__, __LINE__,
         unique_id);
  return kViECaptureDeviceDoesNotExist;
}

int ViEInputManager::CreateCaptureDevice(VideoCaptureModule& module, int& capture_id) {
  const int result = AddCapturer(
      [&](int id) { return ViECapturer::CreateViECapture(id, engine_id_, module, process_thread_); },
      capture_id);
  if (result == kViECaptureDeviceUnknownError)
    trace_(kTraceError, "%s: Could attach capture module.", __func__);
  return result;
}

int ViEInputManager::CreateExternalCaptureDevice(int& capture_id) {
  const int result = AddDevice(nullptr, capture_id);
  if (result == kViECaptureDeviceUnknownError) {
    trace_(kTraceError, "%s: Could not create capture module for external capture.", __func__);
  }
  return result;
}

int ViEInputManager::CreateScreenCaptureDevice(int& capture_id) {
  return AddDesktop(kScreenCaptureId, capture_id);
}

int ViEInputManager::CreateWindowCaptureDevice(int& capture_id, WindowId window) {
  std::scoped_lock hold(map_lock_);
  if (const int error = AddDesktop(kWindowCaptureId, capture_id)) return error;
  capturers_.at(capture_id)->SetWindowID(window);
  return 0;
}

int ViEInputManager::AddDesktop(const char* unique_id, int& capture_id) {
  const int result = AddDevice(unique_id, capture_id);
  if (result == kViECaptureDeviceUnknownError) {
    trace_(kTraceError, "%s: Could not create capture module for screen capture.", __func__);
  }
  return result;
}

int ViEInputManager::AddDevice(const char* unique_id, int& capture_id) {
  return AddCapturer(
      [&](int id) { return ViECapturer::CreateViECapture(id, engine_id_, unique_id, process_thread_); },
      capture_id);
}

int ViEInputManager::AddCapturer(const MakeCapturer& make, int& capture_id) {
  std::scoped_lock hold(map_lock_);
  const std::optional<int> id = GetFreeCaptureId();
  if (!id) {
    trace_(kTraceError, "%s: Maximum supported number of capture devices already in use", __func__);
    return kViECaptureDeviceMaxNoDevicesAllocated;
  }
  std::unique_ptr<ViECapturer> capturer = make(*id);
  if (!capturer) return kViECaptureDeviceUnknownError;
  capturers_.emplace(*id, std::move(capturer));
  capture_id = *id;
  trace_(kTraceDebugInfo, "%s, capture_id: %d)", __func__, capture_id);
  return 0;
}

std::optional<int> ViEInputManager::GetFreeCaptureId() const {
  for (int id = kFirstCaptureId; id < kFirstCaptureId + kMaxCapturers; ++id) {
    if (capturers_.contains(id)) continue;
    trace_(kTraceDebugInfo, "%s: new id: %d", __func__, id);
    return id;
  }
  return std::nullopt;
}

int ViEInputManager::DestroyCaptureDevice(int capture_id) {
  trace_(kTraceDebugInfo, "%s(capture_id: %d)", __func__, capture_id);
  std::unique_ptr<ViECapturer> capturer;
  {
    const ViEManagerWriteScoped alone(*this);
    std::scoped_lock hold(map_lock_);
    auto entry = capturers_.extract(capture_id);
    if (!entry) return trace_.Fail("%s(capture_id: %d) - No such capture device id", __func__, capture_id);
    capturer = std::move(entry.mapped());
  }
  // The capturer ends without the locks, for its thread may want them.
  if (const int count = capturer->NumberOfRegisteredFrameCallbacks()) {
    trace_(kTraceWarning, "%s(capture_id: %d) - %u registered callbacks when destroying capture device",
           __func__, capture_id, count);
  }
  return 0;
}

ViECapturer* ViEInputManager::ViECapturePtr(int capture_id) const {
  std::scoped_lock hold(map_lock_);
  const auto found = capturers_.find(capture_id);
  return found == capturers_.end() ? nullptr : found->second.get();
}

ViECapturer* ViEInputManager::ViEFrameProvider(const ViEFrameCallback* callback) const {
  std::scoped_lock hold(map_lock_);
  for (const auto& [id, capturer] : capturers_) {
    if (capturer->IsFrameCallbackRegistered(callback)) return capturer.get();
  }
  return nullptr;
}

}  // namespace VoctaRTC
