#pragma once

#include <mutex>
#include <set>
#include <vector>

#include "platform/simulated_desktop.h"

namespace simulated_desktop {

// Black until it's first looked at, and without memory until then.
class Surface {
 public:
  Surface(int width, int height) : m_width(width), m_height(height) {}

  Canvas canvas();

 private:
  int m_width;
  int m_height;
  std::vector<uint8_t> m_pixels;
};

struct DisplayState {
  explicit DisplayState(const Display& display)
      : info(display),
        surface(static_cast<int>(display.bounds.size.width * display.scale),
                static_cast<int>(display.bounds.size.height * display.scale)) {}

  Display info;
  Surface surface;
};

struct WindowState {
  Window info;
  Surface surface;
};

struct Desktop {
  DisplayState* findDisplay(CGDirectDisplayID id);
  WindowState* findWindow(CGWindowID id);

  std::vector<DisplayState> displays = {DisplayState(Display())};
  std::vector<WindowState> windows;  // from front to back
  int displayCaptures = 0;
  Cursor cursor;
  CGPoint pointer = {};
  std::set<CGKeyCode> keysDown;
};

// The one desktop, locked while this lives.
class LockedDesktop {
 public:
  LockedDesktop();
  Desktop* operator->() const;

 private:
  std::scoped_lock<std::mutex> m_hold;
};

// A copy of the pixels.
CGImageRef createImage(const Canvas& canvas, int bitsPerPixel = 32);

// These call the callbacks: the desktop must not be locked.
void reportRefresh(CGRect rect);
void reportMove(CGRect rect, CGScreenUpdateMoveDelta delta);
void reportReconfiguration(const std::set<CGDirectDisplayID>& displays, CGDisplayChangeSummaryFlags flags);

}  // namespace simulated_desktop
