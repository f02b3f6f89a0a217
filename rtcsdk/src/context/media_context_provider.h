#pragma once

#include "common/errors.h"

namespace vocta::rtc {

// Lends what the platform wants media engines to be made in. This provider has nothing to lend, and its
// operations say so; a platform that has something replaces it.
class MediaContextProvider {
 public:
  virtual ~MediaContextProvider() = default;

  virtual int acquire(void*& context) {
    context = nullptr;
    return -kErrorNotSupported;
  }
  virtual int release(void*) { return -kErrorNotSupported; }
};

}  // namespace vocta::rtc
