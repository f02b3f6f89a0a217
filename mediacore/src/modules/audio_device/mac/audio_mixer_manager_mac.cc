#include "modules/audio_device/mac/audio_mixer_manager_mac.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <numeric>

#include "modules/audio_device/mac/audio_property_mac.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr pid_t kNoProcess = -1;

}  // namespace

AudioMixerManagerMac::AudioMixerManagerMac(int32_t id) : id_(id) {
  Trace::Add(kTraceMemory, kTraceAudioDevice, id_, "%s constructed", "AudioMixerManagerMac");
}

AudioMixerManagerMac::~AudioMixerManagerMac() {
  Trace::Add(kTraceMemory, kTraceAudioDevice, id_, "%s destructed", "AudioMixerManagerMac");
  Close();
}

int32_t AudioMixerManagerMac::Close() {
  std::scoped_lock hold(lock_);
  CloseSpeaker();
  CloseMicrophone();
  return 0;
}

int32_t AudioMixerManagerMac::Close(const Side& side) {
  std::scoped_lock hold(lock_);
  Trace::Add(kTraceModuleCall, kTraceAudioDevice, id_, "AudioMixerManagerMac::Close%s()", side.name);
  return 0;
}

bool AudioMixerManagerMac::IsOpen(const Side& side) const {
  if (side.device != kAudioObjectUnknown) return true;
  Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "  device ID has not been set");
  return false;
}

int32_t AudioMixerManagerMac::Open(Side& side, AudioDeviceID device) {
  std::scoped_lock hold(lock_);
  Trace::Add(kTraceModuleCall, kTraceAudioDevice, id_, "AudioMixerManagerMac::Open%s(id=%d)", side.name,
             device);
  side.device = device;

  pid_t owner = kNoProcess;
  if (const OSStatus error = AudioPropertyMac(device, kAudioDevicePropertyHogMode, side.scope).Get(owner)) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_, "Error in AudioObjectGetPropertyData(): %d", error);
    return -1;
  }
  if (owner == kNoProcess) {
    Trace::Add(kTraceDebug, kTraceAudioDevice, id_, " No process has hogged the %s device", side.direction);
  } else if (owner == getpid()) {
    Trace::Add(kTraceDebug, kTraceAudioDevice, id_, " Our process has hogged the %s device", side.direction);
  } else {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, " Another process (pid = %d) has hogged the %s device",
               owner, side.direction);
    return -1;
  }

  AudioStreamBasicDescription format;
  if (AudioPropertyMac(device, kAudioDevicePropertyStreamFormat, side.scope).Get(format)) {
    Trace::Add(kTraceError, kTraceAudioDevice, id_,
               "Error in AudioObjectGetPropertyData(_%sDeviceID, &propertyAddress, 0, NULL, &size, "
               "&streamFormat)",
               side.direction);
    return -1;
  }
  side.channels = format.mChannelsPerFrame;
  return 0;
}

// Without a master control, each channel must have its own.
int32_t AudioMixerManagerMac::CanSet(const Side& side, UInt32 selector, const char* what,
                                     bool& available) const {
  if (!IsOpen(side)) return -1;
  AudioPropertyMac(side.device, selector, side.scope).IsSettable(available);
  if (available) return 0;
  for (uint32_t channel = 1; channel <= side.channels; ++channel) {
    const OSStatus error = AudioPropertyMac(side.device, selector, side.scope, channel).IsSettable(available);
    if (available) continue;
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, " %s cannot be set for %s channel %u, err=%d", what,
               side.direction, channel, error);
    return -1;
  }
  available = true;
  return 0;
}

template <typename T>
int32_t AudioMixerManagerMac::Set(const Side& side, UInt32 selector, T value, const char* variable,
                                  const char* what) {
  std::scoped_lock hold(lock_);
  if (!IsOpen(side)) return -1;
  const auto set = [&](const AudioPropertyMac& control) {
    if (control.Set(value) == kAudioHardwareNoError) return 0;
    Trace::Add(kTraceError, kTraceAudioDevice, id_,
               "Error in AudioObjectSetPropertyData(_%sDeviceID, &propertyAddress, 0, NULL, size, &%s)",
               side.direction, variable);
    return -1;
  };
  bool settable;
  const AudioPropertyMac master(side.device, selector, side.scope);
  master.IsSettable(settable);
  if (settable) return set(master);

  if (side.channels == 0) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, " Unable to set a %s on any %s channel", what,
               side.direction);
    return -1;
  }
  for (uint32_t channel = 1; channel <= side.channels; ++channel) {
    const AudioPropertyMac control(side.device, selector, side.scope, channel);
    control.IsSettable(settable);
    if (settable && set(control) != 0) return -1;
  }
  return 0;
}

// Returns the master control's value, or those of all channels that have one. The result is empty on failure.
template <typename T>
std::vector<T> AudioMixerManagerMac::Get(const Side& side, UInt32 selector, const char* variable) const {
  if (!IsOpen(side)) return {};
  std::vector<AudioPropertyMac> controls = {{side.device, selector, side.scope}};
  if (!controls[0].Exists()) {
    controls.clear();
    for (uint32_t channel = 1; channel <= side.channels; ++channel) {
      const AudioPropertyMac control(side.device, selector, side.scope, channel);
      if (control.Exists()) controls.push_back(control);
    }
  }
  std::vector<T> values;
  for (const AudioPropertyMac& control : controls) {
    if (control.Get(values.emplace_back()) == kAudioHardwareNoError) continue;
    Trace::Add(kTraceError, kTraceAudioDevice, id_,
               "Error in AudioObjectGetPropertyData(_%sDeviceID, &propertyAddress, 0, NULL, &size, &%s)",
               side.direction, variable);
    return {};
  }
  return values;
}

int32_t AudioMixerManagerMac::SetVolume(const Side& side, uint32_t volume) {
  Trace::Add(kTraceModuleCall, kTraceAudioDevice, id_, "AudioMixerManagerMac::Set%sVolume(volume=%u)",
             side.name, volume);
  const Float32 scalar = static_cast<Float32>(volume) / kMaxVolume;
  return Set(side, kAudioDevicePropertyVolumeScalar, scalar, "vol", side.level);
}

int32_t AudioMixerManagerMac::SetMicrophoneVolume(uint32_t volume) {
  return volume <= kMaxVolume ? SetVolume(microphone_, volume) : -1;
}

int32_t AudioMixerManagerMac::Volume(const Side& side, uint32_t& volume) const {
  const std::vector<Float32> scalars = Get<Float32>(side, kAudioDevicePropertyVolumeScalar, "vol");
  if (scalars.empty()) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, " Unable to get a %s on any channel", side.level);
    return -1;
  }
  const float sum = std::accumulate(scalars.begin(), scalars.end(), 0.0f);
  volume = static_cast<uint32_t>(std::lround(kMaxVolume * sum / static_cast<float>(scalars.size())));
  return 0;
}

int32_t AudioMixerManagerMac::SetMute(const Side& side, bool enable) {
  Trace::Add(kTraceModuleCall, kTraceAudioDevice, id_, "AudioMixerManagerMac::Set%sMute(enable=%u)",
             side.name, enable);
  return Set(side, kAudioDevicePropertyMute, UInt32{enable}, "mute", "mute");
}

int32_t AudioMixerManagerMac::Mute(const Side& side, bool& enabled) const {
  const std::vector<UInt32> mutes = Get<UInt32>(side, kAudioDevicePropertyMute, "mute");
  if (mutes.empty()) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, " Unable to get mute for any channel");
    return -1;
  }
  enabled = std::ranges::all_of(mutes, [](UInt32 mute) { return mute != 0; });
  return 0;
}

int32_t AudioMixerManagerMac::SetMicrophoneBoost(bool enable) {
  if (IsOpen(microphone_)) {
    Trace::Add(kTraceWarning, kTraceAudioDevice, id_, "  it is not possible to enable microphone boost");
  }
  return -1;
}

}  // namespace VoctaRTC
