#include "modules/desktop_capture/mac/desktop_configuration.h"

#import <AppKit/AppKit.h>

#include <algorithm>

#include "modules/desktop_capture/mac/core_graphics_utils.h"

namespace VoctaRTC {
namespace {

DesktopRect RectOf(NSRect rect) {
  return CoveredPixels({{rect.origin.x, rect.origin.y}, {rect.size.width, rect.size.height}});
}

MacDisplayConfiguration Describe(NSScreen* screen) {
  MacDisplayConfiguration display;
  display.id = [[[screen deviceDescription] objectForKey:@"NSScreenNumber"] unsignedIntValue];
  display.bounds = display.pixelBounds = RectOf([screen frame]);
  if ([screen respondsToSelector:@selector(backingScaleFactor)] &&
      [screen respondsToSelector:@selector(convertRectToBacking:)]) {
    display.dipToPixelScale = static_cast<float>([screen backingScaleFactor]);
    display.pixelBounds = RectOf([screen convertRectToBacking:[screen frame]]);
  }
  return display;
}

// Turns places that count upwards from the first screen's lower edge into ones that count downwards from its
// upper edge.
void FlipVertically(DesktopRect& rect, const DesktopRect& first) {
  rect = DesktopRect::MakeXYWH(rect.left, first.bottom - rect.bottom, rect.width(), rect.height());
}

DesktopRect Join(const DesktopRect& a, const DesktopRect& b) {
  if (a.is_empty()) return b;
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
          std::max(a.bottom, b.bottom)};
}

}  // namespace

MacDesktopConfiguration MacDesktopConfiguration::GetCurrent(Origin origin) {
  MacDesktopConfiguration desktop;
  @autoreleasepool {
    for (NSScreen* screen in [NSScreen screens]) {
      MacDisplayConfiguration display = Describe(screen);
      if (desktop.displays.empty()) {
        desktop.dipToPixelScale = display.dipToPixelScale;
      } else if (display.dipToPixelScale != desktop.dipToPixelScale) {
        continue;
      } else if (origin == kTopLeftOrigin) {
        FlipVertically(display.bounds, desktop.displays[0].bounds);
        FlipVertically(display.pixelBounds, desktop.displays[0].pixelBounds);
      }
      desktop.displays.push_back(display);
      desktop.bounds = Join(desktop.bounds, display.bounds);
      desktop.pixelBounds = Join(desktop.pixelBounds, display.pixelBounds);
    }
  }
  return desktop;
}

}  // namespace VoctaRTC
