#pragma once

#include <CoreAudio/CoreAudio.h>

namespace VoctaRTC {

// One property of the audio hardware.
struct AudioPropertyMac {
  AudioObjectID object;
  AudioObjectPropertyAddress address;

  AudioPropertyMac(AudioObjectID owner, UInt32 selector, UInt32 scope = kAudioObjectPropertyScopeGlobal,
                   UInt32 element = kAudioObjectPropertyElementMaster)
      : object(owner), address{selector, scope, element} {}

  bool Exists() const { return AudioObjectHasProperty(object, &address); }

  OSStatus IsSettable(bool& settable) const {
    Boolean answer = false;
    const OSStatus status = AudioObjectIsPropertySettable(object, &address, &answer);
    settable = status == kAudioHardwareNoError && answer;
    return status;
  }

  template <typename T>
  OSStatus Get(T& value) const {
    UInt32 size = sizeof value;
    return AudioObjectGetPropertyData(object, &address, 0, nullptr, &size, &value);
  }

  template <typename T>
  OSStatus Set(const T& value) const {
    return AudioObjectSetPropertyData(object, &address, 0, nullptr, sizeof value, &value);
  }

  OSStatus AddListener(AudioObjectPropertyListenerProc listener, void* client) const {
    return AudioObjectAddPropertyListener(object, &address, listener, client);
  }
  OSStatus RemoveListener(AudioObjectPropertyListenerProc listener, void* client) const {
    return AudioObjectRemovePropertyListener(object, &address, listener, client);
  }
};

}  // namespace VoctaRTC
