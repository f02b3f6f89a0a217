#pragma once

#include <cstdint>

namespace VoctaRTC {

// What a platform has to set up before its device.
class AudioDeviceUtility {
 public:
  // A monotonic time that wraps around.
  static uint32_t GetTimeInMS();
  // Waits for a key on the standard input's terminal.
  static void WaitForKey();
  // Whether the first `length` characters are equal but for their case.
  static bool StringCompare(const char* a, const char* b, uint32_t length);

  virtual ~AudioDeviceUtility() = default;
  virtual int32_t Init() = 0;
};

class AudioDeviceUtilityDummy final : public AudioDeviceUtility {
 public:
  int32_t Init() override { return 0; }
};

}  // namespace VoctaRTC
