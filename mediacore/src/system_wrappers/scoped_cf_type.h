#pragma once

#include <CoreFoundation/CoreFoundation.h>

#include <memory>
#include <type_traits>

namespace VoctaRTC {

struct CFReleaser {
  void operator()(CFTypeRef object) const { CFRelease(object); }
};

// Owns what one of the platform's Create or Copy functions returned, which may be null. `Ref` is a pointer
// type such as CFDataRef. A module that includes this uses core_foundation.
template <typename Ref>
using ScopedCFType = std::unique_ptr<std::remove_pointer_t<Ref>, CFReleaser>;

}  // namespace VoctaRTC
