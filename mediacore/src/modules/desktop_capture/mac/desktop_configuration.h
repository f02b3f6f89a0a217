#pragma once

#include <cstdint>
#include <vector>

#include "modules/desktop_capture/desktop_geometry.h"

namespace VoctaRTC {

struct MacDisplayConfiguration {
  uint32_t id = 0;     // CoreGraphics' own
  DesktopRect bounds;  // in points
  DesktopRect pixelBounds;
  float dipToPixelScale = 1;
};

// The displays that have the first one's scale, and the rectangle around them.
struct MacDesktopConfiguration {
  enum Origin { kBottomLeftOrigin = 0, kTopLeftOrigin = 1 };

  static MacDesktopConfiguration GetCurrent(Origin origin);

  DesktopRect bounds;  // in points
  DesktopRect pixelBounds;
  float dipToPixelScale = 1;
  std::vector<MacDisplayConfiguration> displays;
};

}  // namespace VoctaRTC
