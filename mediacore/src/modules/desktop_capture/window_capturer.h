#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "modules/desktop_capture/desktop_capturer.h"

namespace VoctaRTC {

using WindowId = intptr_t;

// Pictures of one window. Each is a whole new picture, with an empty updated region; null when the window is
// gone.
class WindowCapturer : public DesktopCapturer {
 public:
  struct Window {
    WindowId id = 0;
    std::string title;  // UTF-8

    bool operator==(const Window&) const = default;
  };
  using WindowList = std::vector<Window>;

  static std::unique_ptr<WindowCapturer> Create(
      const DesktopCaptureOptions& options = DesktopCaptureOptions::CreateDefault());

  // The size is in pixels, or -1 when the window is gone. Each call takes a picture.
  virtual int GetFrameWidth() = 0;
  virtual int GetFrameHeight() = 0;
  // Appends the applications' windows that are on the screen and have a title, from front to back.
  virtual bool GetWindowList(WindowList* windows) = 0;
  // Returns false and changes nothing when there is no such window. Callable from any thread.
  virtual bool SelectWindow(WindowId id) = 0;
};

}  // namespace VoctaRTC
