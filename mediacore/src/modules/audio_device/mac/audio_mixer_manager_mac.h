#pragma once

#include <CoreAudio/CoreAudio.h>

#include <atomic>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "system_wrappers/threads/critical_section_wrapper.h"

namespace VoctaRTC {

// Volume and mute of the opened loudspeaker and microphone. Volumes go from 0 to 255. A device's master
// control is taken where it has one, else those of its channels. Operations return 0, or -1 on failure, as
// they all do for a side that was never opened.
class AudioMixerManagerMac {
 public:
  explicit AudioMixerManagerMac(int32_t id);
  ~AudioMixerManagerMac();

  // Fails for a device that another process has for itself; its controls can be used all the same.
  int32_t OpenSpeaker(AudioDeviceID device) { return Open(speaker_, device); }
  int32_t OpenMicrophone(AudioDeviceID device) { return Open(microphone_, device); }
  // A closed side keeps its device, and stays initialised.
  int32_t CloseSpeaker() { return Close(speaker_); }
  int32_t CloseMicrophone() { return Close(microphone_); }
  int32_t Close();
  bool SpeakerIsInitialized() const { return speaker_.device != kAudioObjectUnknown; }
  bool MicrophoneIsInitialized() const { return microphone_.device != kAudioObjectUnknown; }

  int32_t SpeakerVolumeIsAvailable(bool& available) const {
    return CanSet(speaker_, kAudioDevicePropertyVolumeScalar, "Volume", available);
  }
  int32_t SetSpeakerVolume(uint32_t volume) { return SetVolume(speaker_, volume); }
  int32_t SpeakerVolume(uint32_t& volume) const { return Volume(speaker_, volume); }
  int32_t MicrophoneVolumeIsAvailable(bool& available) const {
    return CanSet(microphone_, kAudioDevicePropertyVolumeScalar, "Volume", available);
  }
  int32_t SetMicrophoneVolume(uint32_t volume);
  int32_t MicrophoneVolume(uint32_t& volume) const { return Volume(microphone_, volume); }

  int32_t MaxSpeakerVolume(uint32_t& volume) const { return Answer(speaker_, volume, kMaxVolume); }
  int32_t MinSpeakerVolume(uint32_t& volume) const { return Answer(speaker_, volume, 0); }
  int32_t SpeakerVolumeStepSize(uint16_t& step) const { return Answer(speaker_, step, 1); }
  int32_t MaxMicrophoneVolume(uint32_t& volume) const { return Answer(microphone_, volume, kMaxVolume); }
  int32_t MinMicrophoneVolume(uint32_t& volume) const { return Answer(microphone_, volume, 0); }
  int32_t MicrophoneVolumeStepSize(uint16_t& step) const { return Answer(microphone_, step, 1); }

  int32_t SpeakerMuteIsAvailable(bool& available) const {
    return CanSet(speaker_, kAudioDevicePropertyMute, "Mute", available);
  }
  int32_t SetSpeakerMute(bool enable) { return SetMute(speaker_, enable); }
  int32_t SpeakerMute(bool& enabled) const { return Mute(speaker_, enabled); }
  int32_t MicrophoneMuteIsAvailable(bool& available) const {
    return CanSet(microphone_, kAudioDevicePropertyMute, "Mute", available);
  }
  int32_t SetMicrophoneMute(bool enable) { return SetMute(microphone_, enable); }
  int32_t MicrophoneMute(bool& enabled) const { return Mute(microphone_, enabled); }

  int32_t MicrophoneBoostIsAvailable(bool& available) const { return Answer(microphone_, available, false); }
  int32_t SetMicrophoneBoost(bool enable);
  int32_t MicrophoneBoost(bool& enabled) const { return Answer(microphone_, enabled, false); }

  int32_t StereoPlayoutIsAvailable(bool& available) const {
    return Answer(speaker_, available, speaker_.channels == 2);
  }
  int32_t StereoRecordingIsAvailable(bool& available) const {
    return Answer(microphone_, available, microphone_.channels == 2);
  }

 private:
  static constexpr uint32_t kMaxVolume = 255;

  struct Side {
    const UInt32 scope;
    const char* const name;       // in the trace: its operations,
    const char* const direction;  // its device
    const char* const level;      // and its volume
    std::atomic<AudioDeviceID> device = kAudioObjectUnknown;
    std::atomic<uint32_t> channels = 0;
  };

  int32_t Open(Side& side, AudioDeviceID device);
  int32_t Close(const Side& side);
  bool IsOpen(const Side& side) const;
  template <typename T>
  int32_t Answer(const Side& side, T& out, std::type_identity_t<T> value) const {
    if (!IsOpen(side)) return -1;
    out = value;
    return 0;
  }

  int32_t CanSet(const Side& side, UInt32 selector, const char* what, bool& available) const;
  template <typename T>
  int32_t Set(const Side& side, UInt32 selector, T value, const char* variable, const char* what);
  template <typename T>
  std::vector<T> Get(const Side& side, UInt32 selector, const char* variable) const;

  int32_t SetVolume(const Side& side, uint32_t volume);
  int32_t Volume(const Side& side, uint32_t& volume) const;
  int32_t SetMute(const Side& side, bool enable);
  int32_t Mute(const Side& side, bool& enabled) const;

  const int32_t id_;
  CriticalSection lock_;
  Side speaker_ = {kAudioDevicePropertyScopeOutput, "Speaker", "output", "volume"};
  Side microphone_ = {kAudioDevicePropertyScopeInput, "Microphone", "input", "level"};
};

}  // namespace VoctaRTC
