#include "modules/audio_device/mac/audio_device_utility_mac.h"

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {

int32_t AudioDeviceUtilityMac::Init() {
  Trace::Add(kTraceInfo, kTraceAudioDevice, id_, "  OS info: %s", "OS X");
  return 0;
}

}  // namespace VoctaRTC
