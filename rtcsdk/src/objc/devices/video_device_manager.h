#pragma once

#include <memory>

#include "context/media_engine_lease.h"
#include "objc/devices/device_parameters.h"

namespace vocta::rtc {

// The manager has no state of its own: the cameras are parameters of the media engine, and the test is the
// preview.
class VideoDeviceManagerImpl final : public VideoDeviceManager {
 public:
  VideoDeviceManagerImpl(IRtcEngine& engine, std::unique_ptr<MediaEngineLease> lease)
      : m_engine(engine), m_parameters(engine), m_lease(std::move(lease)) {}

  DeviceCollection* enumerateVideoDevices() override;
  int setDevice(const char* deviceId) override;
  int getDevice(char deviceId[kDeviceTextSize]) override;
  int startDeviceTest(void* view) override;
  int stopDeviceTest() override { return m_engine.stopPreview(); }
  void release() override { delete this; }

  int setParameters(const char* json) { return m_parameters.setParameters(json); }
  int getDeviceCount(int* count);
  int getDeviceName(int index, char name[kDeviceTextSize], char id[kDeviceTextSize]);
  int setDeviceIndex(int index);

 private:
  IRtcEngine& m_engine;
  const DeviceParameters m_parameters;
  const std::unique_ptr<MediaEngineLease> m_lease;
};

}  // namespace vocta::rtc
