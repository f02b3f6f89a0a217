#include "modules/audio_device/audio_device_generic.h"

#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

int32_t Refuse(const char* what) {
  Trace::Add(kTraceError, kTraceAudioDevice, -1, "%s not supported on this platform", what);
  return -1;
}

int32_t Ignore(const char* what) {
  Trace::Add(kTraceInfo, kTraceAudioDevice, -1, "%s not supported on this platform", what);
  return 0;
}

}  // namespace

int32_t AudioDeviceGeneric::SetRecordingSampleRate(uint32_t) { return Refuse("Set recording sample rate"); }
int32_t AudioDeviceGeneric::SetPlayoutSampleRate(uint32_t) { return Refuse("Set playout sample rate"); }
int32_t AudioDeviceGeneric::SetLoudspeakerStatus(bool) { return Refuse("Set loudspeaker status"); }
int32_t AudioDeviceGeneric::GetLoudspeakerStatus(bool&) const { return Refuse("Get loudspeaker status"); }
int32_t AudioDeviceGeneric::ResetAudioDevice() { return Refuse("Reset audio device"); }
int32_t AudioDeviceGeneric::SoundDeviceControl(uint32_t, void*, uint32_t, void*, uint32_t*) {
  return Refuse("Sound device control");
}
bool AudioDeviceGeneric::BuiltInAECIsAvailable() const { return Refuse("Built-in AEC") == 0; }
int32_t AudioDeviceGeneric::EnableBuiltInAEC(bool) { return Refuse("Built-in AEC"); }
bool AudioDeviceGeneric::BuiltInAECIsEnabled() const { return Refuse("Built-in AEC") == 0; }
int32_t AudioDeviceGeneric::SetAudioMode(int) { return Ignore("SetAudioMode"); }
int32_t AudioDeviceGeneric::GetAudioMode() const { return Ignore("GetAudioMode"); }

}  // namespace VoctaRTC
