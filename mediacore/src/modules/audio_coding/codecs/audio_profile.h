#pragma once

#include <cstdint>

namespace VoctaRTC {

// The "audioEngine" settings of the device's profile. The media facade owns the profile and installs the
// access to it; until then every setting is absent. Callable from any thread.
class AudioProfile {
 public:
  // Null takes the installed one away.
  static void Install(AudioProfile* profile);
  static AudioProfile& Current();

  virtual ~AudioProfile() = default;
  virtual int32_t GetInt(const char* key, int32_t absent) const { return absent; }
  virtual bool GetBool(const char* key, bool absent) const { return absent; }
  virtual void SetBool(const char* key, bool value) {}

  // Whether the application is for live broadcasts, not for conversations.
  bool IsLiveBroadcast() const { return GetInt("applicationMode", 0) == 1; }
};

}  // namespace VoctaRTC
