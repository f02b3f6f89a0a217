#pragma once

#include <memory>

#include "modules/desktop_capture/desktop_capturer.h"
#include "modules/desktop_capture/mouse_cursor.h"

namespace VoctaRTC {

// Pictures of the whole desktop, over all displays of the first one's scale. A frame is never null; it shares
// its pixels with the capturer, which writes them again two captures later. From Start on the display is kept
// awake.
class ScreenCapturer : public DesktopCapturer {
 public:
  class MouseShapeObserver {
   public:
    virtual void OnCursorShapeChanged(std::unique_ptr<MouseCursorShape> shape) = 0;

   protected:
    ~MouseShapeObserver() = default;
  };

  // Returns null when the system won't report the screen's changes.
  static std::unique_ptr<ScreenCapturer> Create(
      const DesktopCaptureOptions& options = DesktopCaptureOptions::CreateDefault());

  // The size is in pixels. Callable from any thread.
  virtual int GetFrameWidth() = 0;
  virtual int GetFrameHeight() = 0;
  // The observer is told within Capture. It isn't owned.
  virtual void SetMouseShapeObserver(MouseShapeObserver* observer) = 0;
};

}  // namespace VoctaRTC
