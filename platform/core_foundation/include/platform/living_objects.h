// How many of the platform's objects are alive. The leak sanitizer can't tell: the libraries that allocate
// them are exempt from it.
#pragma once

namespace platform {

enum class Kind { kView, kWindow, kGlContext, kCaptureSession, kImage, kPixelBuffer, kPowerAssertion };

int living(Kind kind);

// Called by the frameworks: `change` is +1 when an object is made, -1 when it ends.
void countLiving(Kind kind, int change);

// A member that counts its owner.
template <Kind kKind>
struct Living {
  Living() { countLiving(kKind, +1); }
  Living(const Living&) = delete;
  ~Living() { countLiving(kKind, -1); }
};

}  // namespace platform
