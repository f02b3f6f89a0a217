#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <shared_mutex>
#include <span>
#include <string>
#include <vector>

#include "modules/video_capture/video_capture.h"

namespace VoctaRTC {

// The measured delays of one model of camera.
struct DelayValues {
  struct DelayValue {
    int32_t width = 0;
    int32_t height = 0;
    int32_t delay_ms = 0;
  };

  const char* product_id = nullptr;
  std::array<DelayValue, 40> delays = {};
};

// The base of device infos that can list a device's capabilities. It keeps those of the device asked for
// last.
class DeviceInfoImpl : public VideoCaptureModule::DeviceInfo {
 public:
  explicit DeviceInfoImpl(int32_t id) : id_(id) {}

  int32_t NumberOfCapabilities(const char* unique_id) override;
  int32_t GetCapability(const char* unique_id, uint32_t number, VideoCaptureCapability& capability) override;
  int32_t GetOrientation(const char* unique_id, VideoCaptureRotation& orientation) override;
  // The height nearest the request from above wins, or else the largest; then the width and the frame rate in
  // the same way. Among equals the pixel format and the codec decide.
  int32_t GetBestMatchedCapability(const char* unique_id, const VideoCaptureCapability& requested,
                                   VideoCaptureCapability& result) override;
  int32_t CaptureDeviceAccessible() override { return -1; }

  // Returns the delay in ms for the size that matches best; 120 for a product that isn't in the table.
  int32_t GetExpectedCaptureDelay(std::span<const DelayValues> table, const char* product_id, int32_t width,
                                  int32_t height) const;

 protected:
  using Capabilities = std::vector<VideoCaptureCapability>;

  virtual int32_t Init() = 0;
  // Fills the empty `capabilities`. Returns their number, or -1.
  virtual int32_t CreateCapabilityMap(const char* unique_id, Capabilities& capabilities) = 0;

  const int32_t id_;

 private:
  std::optional<Capabilities> CapabilitiesOf(const char* unique_id);

  std::shared_mutex lock_;
  std::optional<std::string> mapped_device_;
  Capabilities capabilities_;
};

}  // namespace VoctaRTC
