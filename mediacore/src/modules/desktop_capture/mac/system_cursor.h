#pragma once

#include <optional>

#include "modules/desktop_capture/mouse_cursor.h"

namespace VoctaRTC {

// The pointer's picture now; nothing when it has none, or one in another form than 4 bytes for each point.
std::optional<MouseCursorShape> CurrentSystemCursor();

}  // namespace VoctaRTC
