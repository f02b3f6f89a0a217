#include "modules/desktop_capture/mac/system_cursor.h"

#import <AppKit/AppKit.h>

#include "modules/desktop_capture/mac/core_graphics_utils.h"

namespace VoctaRTC {

std::optional<MouseCursorShape> CurrentSystemCursor() {
  @autoreleasepool {
    NSCursor* const cursor = [NSCursor currentSystemCursor];
    const CGImageRef image = [[cursor image] CGImageForProposedRect:nullptr context:nil hints:nil];
    if (!image || CGImageGetBitsPerComponent(image) != 8) return std::nullopt;

    const NSSize points = [[cursor image] size];
    const DesktopSize size = {static_cast<int32_t>(points.width), static_cast<int32_t>(points.height)};
    const ImagePixels pixels(image);
    if (!pixels.bytes || pixels.bits_per_pixel != 32 || pixels.stride != 4 * size.width ||
        pixels.size.height < size.height) {
      return std::nullopt;
    }
    const NSPoint hotspot = [cursor hotSpot];
    return MouseCursorShape{size,
                            {static_cast<int32_t>(hotspot.x), static_cast<int32_t>(hotspot.y)},
                            {pixels.data(), pixels.data() + pixels.stride * size.height}};
  }
}

}  // namespace VoctaRTC
