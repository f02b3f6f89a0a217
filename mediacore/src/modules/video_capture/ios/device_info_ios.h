#pragma once

#include "modules/video_capture/device_info_impl.h"

namespace VoctaRTC {

// The cameras that AVFoundation knows.
class DeviceInfoIos final : public DeviceInfoImpl {
 public:
  using DeviceInfoImpl::DeviceInfoImpl;

  uint32_t NumberOfDevices() override;
  int32_t GetDeviceName(uint32_t number, char* name, uint32_t name_length, char* unique_id,
                        uint32_t unique_id_length, char* product_id, uint32_t product_id_length) override;
  int32_t GetOrientation(const char* unique_id, VideoCaptureRotation& orientation) override;
  int32_t CaptureDeviceAccessible() override;

  int32_t NumberOfCapabilities(const char*) override { return NotSupported(__func__); }
  int32_t GetCapability(const char*, uint32_t, VideoCaptureCapability&) override {
    return NotSupported(__func__);
  }
  int32_t GetBestMatchedCapability(const char*, const VideoCaptureCapability&,
                                   VideoCaptureCapability&) override {
    return NotSupported(__func__);
  }
  int32_t DisplayCaptureSettingsDialogBox(const char*, const char*, void*, uint32_t, uint32_t) override {
    return NotSupported(__func__);
  }

 private:
  int32_t Init() override { return 0; }
  int32_t CreateCapabilityMap(const char*, Capabilities&) override { return NotSupported(__func__); }

  int32_t NotSupported(const char* operation) const;
};

}  // namespace VoctaRTC
