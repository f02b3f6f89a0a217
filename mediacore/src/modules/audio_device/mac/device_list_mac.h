#pragma once

#include <CoreAudio/CoreAudio.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace VoctaRTC {

// The machine's devices for one direction. The system's default one is the first, and isn't listed again.
class DeviceListMac {
 public:
  // Returns null when the hardware can't tell.
  static std::optional<DeviceListMac> Read(int32_t trace_id, UInt32 scope);

  uint16_t size() const { return static_cast<uint16_t>(devices_.size()); }
  AudioDeviceID operator[](uint16_t index) const { return devices_[index]; }
  bool HasDefault() const { return has_default_; }
  // Returns the device's place, or the first if it's gone.
  uint16_t Find(AudioDeviceID device) const;

  // Returns null when the device doesn't answer.
  std::optional<std::string> DisplayName(uint16_t index) const;
  std::string Identifier(uint16_t index) const { return std::to_string(devices_[index]); }

 private:
  explicit DeviceListMac(UInt32 scope) : scope_(scope) {}

  UInt32 scope_;
  bool has_default_ = false;
  std::vector<AudioDeviceID> devices_;
};

// A device's name or manufacturer; null when it doesn't answer.
std::optional<std::string> ReadDeviceText(AudioDeviceID device, UInt32 selector, UInt32 scope);

}  // namespace VoctaRTC
