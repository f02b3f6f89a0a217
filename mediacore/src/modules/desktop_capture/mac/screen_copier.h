#pragma once

#include <CoreGraphics/CoreGraphics.h>
#include <OpenGL/OpenGL.h>

#include <memory>
#include <optional>

#include "modules/desktop_capture/desktop_frame.h"
#include "modules/desktop_capture/mac/desktop_configuration.h"

namespace VoctaRTC {

// A way to get at the screen's pixels, for one configuration of the displays.
class ScreenCopier {
 public:
  virtual ~ScreenCopier() = default;
  // Brings `frame`, which holds the capture before the previous one, up to date. `region` has changed since
  // the previous one, which is null before the second capture. What can't be read stays as it was in that.
  virtual void Copy(const DesktopRegion& region, const DesktopFrame* previous, DesktopFrame& frame) = 0;
  // Whether the frames' rows run from the bottom up.
  virtual bool IsUpsideDown() const { return false; }
};

// What systems before OS X 10.7 have in place of display images.
struct LegacyDisplayFunctions {
  // Returns nothing when one of them is missing.
  static std::optional<LegacyDisplayFunctions> Load();

  void* (*CGDisplayBaseAddress)(CGDirectDisplayID display);
  size_t (*CGDisplayBytesPerRow)(CGDirectDisplayID display);
  size_t (*CGDisplayBitsPerPixel)(CGDirectDisplayID display);
  CGLError (*CGLSetFullScreen)(CGLContextObj context);
};

bool IsOSLionOrLater();

// The best for the system: one with `legacy` functions is an old one.
std::unique_ptr<ScreenCopier> CreateScreenCopier(const MacDesktopConfiguration& desktop,
                                                 const std::optional<LegacyDisplayFunctions>& legacy);

// Copies the part of `region` that lies within `size`.
void CopyRegion(const uint8_t* source, int source_stride, uint8_t* destination, int destination_stride,
                DesktopRegion region, DesktopSize size);

}  // namespace VoctaRTC
