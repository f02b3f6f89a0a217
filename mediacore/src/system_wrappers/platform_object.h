#pragma once

namespace VoctaRTC {

// How the platform counts references to its own objects, such as views. Set once, before any object is held;
// until then nothing is counted.
struct PlatformObjectHooks {
  void (*retain)(void* object) = nullptr;
  void (*release)(void* object) = nullptr;
};
void SetPlatformObjectHooks(const PlatformObjectHooks& hooks);

// Retains the object and stores it. What the slot held before isn't released.
void RetainOCObject(void** slot, void* object);
// Clears the slot and releases its object.
void ReleaseOCObject(void** slot);

}  // namespace VoctaRTC
