#pragma once

#include "modules/audio_device/audio_device_utility.h"

namespace VoctaRTC {

class AudioDeviceUtilityMac final : public AudioDeviceUtility {
 public:
  explicit AudioDeviceUtilityMac(int32_t id) : id_(id) {}

  int32_t Init() override;

 private:
  const int32_t id_;
};

}  // namespace VoctaRTC
