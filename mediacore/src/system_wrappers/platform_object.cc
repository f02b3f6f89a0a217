#include "system_wrappers/platform_object.h"

#include <utility>

namespace VoctaRTC {
namespace {

PlatformObjectHooks object_hooks;

}  // namespace

void SetPlatformObjectHooks(const PlatformObjectHooks& hooks) { object_hooks = hooks; }

void RetainOCObject(void** slot, void* object) {
  if (object && object_hooks.retain) object_hooks.retain(object);
  *slot = object;
}

void ReleaseOCObject(void** slot) {
  void* const object = std::exchange(*slot, nullptr);
  if (object && object_hooks.release) object_hooks.release(object);
}

}  // namespace VoctaRTC
