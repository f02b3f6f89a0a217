#include <array>
#include <atomic>

#include "platform/cf_object.h"
#include "platform/living_objects.h"

namespace platform {
namespace {

std::array<std::atomic<int>, static_cast<int>(Kind::kPowerAssertion) + 1> counts;

const CFObject& objectOf(CFTypeRef object) { return *static_cast<const CFObject*>(object); }

}  // namespace

int living(Kind kind) { return counts[static_cast<int>(kind)]; }
void countLiving(Kind kind, int change) { counts[static_cast<int>(kind)] += change; }

}  // namespace platform

CFTypeRef CFRetain(CFTypeRef object) {
  platform::objectOf(object).retain();
  return object;
}

void CFRelease(CFTypeRef object) { platform::objectOf(object).release(); }

Boolean CFEqual(CFTypeRef a, CFTypeRef b) { return platform::objectOf(a).equals(platform::objectOf(b)); }
