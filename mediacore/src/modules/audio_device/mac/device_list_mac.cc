#include "modules/audio_device/mac/device_list_mac.h"

#include <algorithm>

#include "modules/audio_device/audio_device_module.h"
#include "modules/audio_device/mac/audio_property_mac.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr size_t kMaxDevices = 64;

OSStatus ReadAllDevices(std::vector<AudioDeviceID>& devices) {
  const AudioPropertyMac list(kAudioObjectSystemObject, kAudioHardwarePropertyDevices);
  UInt32 size = 0;
  if (const OSStatus error = AudioObjectGetPropertyDataSize(list.object, &list.address, 0, nullptr, &size)) {
    return error;
  }
  devices.resize(size / sizeof(AudioDeviceID));
  if (devices.empty()) return kAudioHardwareNoError;
  const OSStatus error =
      AudioObjectGetPropertyData(list.object, &list.address, 0, nullptr, &size, devices.data());
  devices.resize(size / sizeof(AudioDeviceID));
  return error;
}

// Whether the device has any stream in this direction.
OSStatus ReadServes(AudioDeviceID device, UInt32 scope, bool& serves) {
  const AudioPropertyMac streams(device, kAudioDevicePropertyStreamConfiguration, scope);
  UInt32 size = 0;
  if (const OSStatus error =
          AudioObjectGetPropertyDataSize(streams.object, &streams.address, 0, nullptr, &size)) {
    return error;
  }
  // One more, since an empty list is shorter than its type.
  std::vector<AudioBufferList> lists(size / sizeof(AudioBufferList) + 1);
  const OSStatus error =
      AudioObjectGetPropertyData(streams.object, &streams.address, 0, nullptr, &size, lists.data());
  serves = lists[0].mNumberBuffers > 0;
  return error;
}

}  // namespace

std::optional<std::string> ReadDeviceText(AudioDeviceID device, UInt32 selector, UInt32 scope) {
  char text[AudioDeviceModule::kMaxDeviceNameSize] = {};
  if (AudioPropertyMac(device, selector, scope).Get(text)) return std::nullopt;
  text[sizeof text - 1] = '\0';
  return text;
}

std::optional<DeviceListMac> DeviceListMac::Read(int32_t trace_id, UInt32 scope) {
  const auto fail = [&](OSStatus error) {
    Trace::Add(kTraceError, kTraceAudioDevice, trace_id, "GetNumberDevices(): error %d", error);
    return std::nullopt;
  };
  std::vector<AudioDeviceID> all;
  if (const OSStatus error = ReadAllDevices(all)) return fail(error);
  DeviceListMac list(scope);
  if (all.empty()) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, trace_id, "No devices");
    return list;
  }

  const UInt32 selector = scope == kAudioDevicePropertyScopeOutput ? kAudioHardwarePropertyDefaultOutputDevice
                                                                   : kAudioHardwarePropertyDefaultInputDevice;
  AudioDeviceID default_device = kAudioObjectUnknown;
  if (const OSStatus error = AudioPropertyMac(kAudioObjectSystemObject, selector).Get(default_device)) {
    return fail(error);
  }
  list.has_default_ = default_device != kAudioObjectUnknown;
  if (list.has_default_) {
    list.devices_.push_back(default_device);
  } else {
    Trace::Add(kTraceWarning, kTraceAudioDevice, trace_id, "GetNumberDevices(): Default device unknown");
  }

  for (const AudioDeviceID device : all) {
    bool serves = false;
    const OSStatus error = ReadServes(device, scope, serves);
    if (error == kAudioHardwareBadDeviceError) continue;  // unplugged just now
    if (error != kAudioHardwareNoError) return fail(error);
    if (!serves || device == default_device) continue;
    if (list.devices_.size() == kMaxDevices) {
      Trace::Add(kTraceError, kTraceAudioDevice, trace_id, "Device list is not long enough");
      return std::nullopt;
    }
    list.devices_.push_back(device);
  }
  return list;
}

uint16_t DeviceListMac::Find(AudioDeviceID device) const {
  const auto found = std::ranges::find(devices_, device);
  return found == devices_.end() ? 0 : static_cast<uint16_t>(found - devices_.begin());
}

std::optional<std::string> DeviceListMac::DisplayName(uint16_t index) const {
  std::optional<std::string> name = ReadDeviceText(devices_[index], kAudioDevicePropertyDeviceName, scope_);
  if (name && index == 0 && has_default_) *name = "default (" + *name + ")";
  return name;
}

}  // namespace VoctaRTC
