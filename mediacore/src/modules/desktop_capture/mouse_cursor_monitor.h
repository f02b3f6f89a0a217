#pragma once

#include <memory>

#include "modules/desktop_capture/mouse_cursor.h"
#include "modules/desktop_capture/window_capturer.h"

namespace VoctaRTC {

// Reports the pointer's picture and position.
class MouseCursorMonitor {
 public:
  enum Mode { kShapeOnly = 0, kShapeAndPosition = 1 };
  // Whether the pointer is inside the monitored window. Where another window covers it, the pointer is
  // outside.
  enum CursorState { kInside = 0, kOutside = 1 };

  class Callback {
   public:
    // Called only when the picture has changed.
    virtual void OnMouseCursor(std::unique_ptr<MouseCursor> cursor) = 0;
    // The position counts from the top left of the window or the screen; it is (-1, -1) over another window
    // or when this one is gone.
    virtual void OnMouseCursorPosition(CursorState state, DesktopVector position) = 0;

   protected:
    ~Callback() = default;
  };

  static std::unique_ptr<MouseCursorMonitor> CreateForScreen(const DesktopCaptureOptions& options);
  static std::unique_ptr<MouseCursorMonitor> CreateForWindow(const DesktopCaptureOptions& options,
                                                             WindowId window);

  virtual ~MouseCursorMonitor() = default;
  // Called before the first Capture. The callback isn't owned.
  virtual void Init(Callback* callback, Mode mode) = 0;
  // Calls back before it returns.
  virtual void Capture() = 0;
};

}  // namespace VoctaRTC
