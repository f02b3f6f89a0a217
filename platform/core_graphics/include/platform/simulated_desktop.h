// The desktop behind CoreGraphics, NSScreen and NSCursor, one for the process. At first it has one black
// display of 1280 x 800 points and no windows. Callable from any thread.
//
// Each display and each window has pixels of its own: windows don't show on the displays.
#pragma once

#include <CoreGraphics/CoreGraphics.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace simulated_desktop {

// Pixels to paint on, each blue, green, red and alpha.
struct Canvas {
  uint8_t* pixels = nullptr;
  int width = 0;
  int height = 0;
  int stride = 0;  // bytes

  uint8_t* at(int x, int y) const { return pixels + y * stride + x * 4; }
};
// Called while the desktop is locked.
using Painter = std::function<void(const Canvas&)>;
// Paints all in one colour, 0xAARRGGBB.
Painter flat(uint32_t color);

// Brings the desktop back to the start. The callbacks stay, and hear of it.
void reset();

// Displays

struct Display {
  CGDirectDisplayID id = 1;
  CGRect bounds = {{0, 0}, {1280, 800}};
  double scale = 1;  // pixels for a point
  bool hasOpenGl = true;
  bool givesImages = true;
};

// Reconfigures: all are black afterwards. The first is the main display, and lies at (0, 0). `meanwhile` runs
// after the callbacks have heard that it begins, and before the change.
void setDisplays(const std::vector<Display>& displays, const std::function<void()>& meanwhile = {});
std::vector<Display> displays();

// Paints a whole display, or the part of it at `rect`, and reports that.
void draw(CGDirectDisplayID display, const Painter& paint);
void draw(CGDirectDisplayID display, CGRect rect, const Painter& paint);
// Copies the pixels at `rect` to a place further on, as dragging a window does, and reports a move.
void move(CGDirectDisplayID display, CGRect rect, CGScreenUpdateMoveDelta delta);

// Whether somebody holds CGDisplayCapture.
bool isDisplayCaptured();
// While set, no callback can be registered.
void refuseCallbacks(bool refuse);
// While set, the pixels of an image can't be had, as when memory is short.
void refusePixels(bool refuse);

// Windows

struct Window {
  CGWindowID id = 0;
  std::optional<std::string> title = {};
  CGRect bounds = {};  // its image has a pixel for each point
  int layer = 0;       // 0 for applications, below it the desktop's own
  bool isOnScreen = true;
  int bitsPerPixel = 32;
};

// Puts a black window in front of all, in the place of one with the same id.
void openWindow(const Window& window);
void drawWindow(CGWindowID window, const Painter& paint);
void closeWindow(CGWindowID window);

// The pointer and the keys

struct Cursor {
  int width = 0;
  int height = 0;
  CGPoint hotSpot = {};
  std::vector<uint8_t> pixels = {};  // premultiplied, without padding; none: the cursor has no image
};

void setCursor(const Cursor& cursor);
void movePointer(CGPoint position);
void pressKey(CGKeyCode key, bool isDown);

// Called by AppKit. The image is the caller's to release; null when there is none.
Cursor cursor();
CGImageRef createImage(const Cursor& cursor);

}  // namespace simulated_desktop
