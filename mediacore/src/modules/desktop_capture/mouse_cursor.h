#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/desktop_capture/desktop_frame.h"

namespace VoctaRTC {

// The pointer's picture as the screen capturer reports it.
struct MouseCursorShape {
  DesktopSize size;
  DesktopVector hotspot;
  std::vector<uint8_t> data;  // blue, green, red, alpha; premultiplied; rows without padding

  bool operator==(const MouseCursorShape&) const = default;
};

// The pointer's picture as the cursor monitor reports it.
struct MouseCursor {
  static std::unique_ptr<MouseCursor> CopyOf(const MouseCursor& cursor) {
    return std::make_unique<MouseCursor>(
        MouseCursor{BasicDesktopFrame::CopyOf(*cursor.image), cursor.hotspot});
  }

  std::unique_ptr<DesktopFrame> image;
  DesktopVector hotspot;  // the point of the image that sits at the pointer's position
};

}  // namespace VoctaRTC
