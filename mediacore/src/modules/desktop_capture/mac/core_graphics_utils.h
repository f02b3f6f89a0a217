#pragma once

#include <CoreGraphics/CoreGraphics.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "modules/desktop_capture/desktop_geometry.h"
#include "system_wrappers/scoped_cf_type.h"

namespace VoctaRTC {

// The whole pixels that `rect` touches, at `scale` pixels for a point.
DesktopRect CoveredPixels(CGRect rect, double scale = 1);

// A copy of an image's pixels.
struct ImagePixels {
  explicit ImagePixels(CGImageRef image);

  const uint8_t* data() const { return CFDataGetBytePtr(bytes.get()); }

  DesktopSize size;
  int stride;
  int bits_per_pixel;
  ScopedCFType<CFDataRef> bytes;  // null when they can't be had
};

// What the window server tells of a window. It may leave out any of it.
struct WindowInfo {
  std::optional<CGWindowID> number;
  std::optional<std::string> name;  // UTF-8
  std::optional<int> layer;
  std::optional<DesktopRect> bounds;  // points
};

// Lists the windows from front to back; returns nothing when the server doesn't answer.
std::optional<std::vector<WindowInfo>> ListWindows(CGWindowListOption options, CGWindowID window);

}  // namespace VoctaRTC
