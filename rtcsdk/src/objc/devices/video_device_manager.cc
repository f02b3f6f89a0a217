/*
 * Handles cameras as engine parameters, as the audio manager does for sound, but calls the engine
 * directly for the device test. Enumerating gives the caller a collection to release, whose
 * setDevice comes back to this manager and so needs it alive.
 */
#include "objc/devices/video_device_manager.h"

namespace vocta::rtc {
namespace {

constexpr int32_t kFillTheView = 1;  // a render mode

class VideoDeviceCollection final : public DeviceList {
 public:
  VideoDeviceCollection(VideoDeviceManager& manager, std::vector<DeviceEntry> entries)
      : DeviceList(std::move(entries)), m_manager(manager) {}

  int setDevice(const char* deviceId) override { return m_manager.setDevice(deviceId); }

 private:
  VideoDeviceManager& m_manager;
};

}  // namespace

DeviceCollection* VideoDeviceManagerImpl::enumerateVideoDevices() {
  auto entries = m_parameters.getList("che.video.local.enum_camera");
  if (!entries) return nullptr;
  // Unlike the audio lists, this one drops empty ids too. It happens after the null check, so a
  // list of nothing but such cameras gives an empty collection, not null.
  std::erase_if(*entries, [](const DeviceEntry& entry) { return entry.id.empty(); });
  return new VideoDeviceCollection(*this, std::move(*entries));
}

int VideoDeviceManagerImpl::setDevice(const char* deviceId) {
  return m_parameters.setString("che.video.local.camera_id", deviceId);
}

int VideoDeviceManagerImpl::getDevice(char deviceId[kDeviceTextSize]) {
  // The read's error is dropped: a failure shows only as an unchanged buffer.
  m_parameters.getId("che.video.local.get_camera_id", deviceId);
  return 0;
}

// Video is enabled and the view set before the preview starts. Only the preview's result is
// returned, so a failure of the first two calls goes unreported. stopDeviceTest calls stopPreview
// alone and doesn't itself disable video.
int VideoDeviceManagerImpl::startDeviceTest(void* view) {
  m_engine.enableVideo();
  m_engine.setupLocalVideo({.view = view, .renderMode = kFillTheView});
  return m_engine.startPreview();
}

int VideoDeviceManagerImpl::getDeviceCount(int* count) {
  return m_parameters.getInt("che.video.local.get_camera_count", count);
}

int VideoDeviceManagerImpl::getDeviceName(int index, char name[kDeviceTextSize], char id[kDeviceTextSize]) {
  return m_parameters.getDescription("che.video.local.get_camera_name", index, name, id);
}

// Writes another parameter than setDevice does, by number in place of id.
int VideoDeviceManagerImpl::setDeviceIndex(int index) {
  return m_parameters.setInt("che.video.local.camera_index", index);
}

}  // namespace vocta::rtc
