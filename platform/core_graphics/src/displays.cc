/*
 * Answers questions about displays from the locked desktop, and lets displays be replaced, painted
 * and scrolled. Rectangles come in points of the space that all displays share, and partOf turns
 * them into pixels of one display. Changes are made under the lock and reported after it is let
 * go, because a callback may well call a function that takes it again.
 */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "desktop.h"

using simulated_desktop::DisplayState;
using simulated_desktop::LockedDesktop;

CGDirectDisplayID CGMainDisplayID() {
  const LockedDesktop desktop;
  return desktop->displays.empty() ? 0 : desktop->displays[0].info.id;
}

CGImageRef CGDisplayCreateImage(CGDirectDisplayID id) {
  const LockedDesktop desktop;
  DisplayState* const display = desktop->findDisplay(id);
  return display && display->info.givesImages ? createImage(display->surface.canvas()) : nullptr;
}

bool CGDisplayUsesOpenGLAcceleration(CGDirectDisplayID id) {
  const LockedDesktop desktop;
  const DisplayState* const display = desktop->findDisplay(id);
  return display && display->info.hasOpenGl;
}

// A display's mask is its id here.
CGOpenGLDisplayMask CGDisplayIDToOpenGLDisplayMask(CGDirectDisplayID id) { return id; }

CGError CGDisplayCapture(CGDirectDisplayID id) {
  const LockedDesktop desktop;
  if (!desktop->findDisplay(id)) return kCGErrorIllegalArgument;
  // One count serves all displays: a release undoes one capture, whichever display it names.
  ++desktop->displayCaptures;
  return kCGErrorSuccess;
}

CGError CGDisplayRelease(CGDirectDisplayID) {
  const LockedDesktop desktop;
  if (desktop->displayCaptures == 0) return kCGErrorIllegalArgument;
  --desktop->displayCaptures;
  return kCGErrorSuccess;
}

CGWindowLevel CGShieldingWindowLevel() { return 1 << 30; }

// Only old systems have these three, so no header declares them: they are looked up by name.

CF_EXPORT void* CGDisplayBaseAddress(CGDirectDisplayID id) {
  const LockedDesktop desktop;
  DisplayState* const display = desktop->findDisplay(id);
  // The address outlives the lock, and holds until setDisplays replaces the surface.
  return display && display->info.givesImages ? display->surface.canvas().pixels : nullptr;
}

CF_EXPORT size_t CGDisplayBytesPerRow(CGDirectDisplayID id) {
  const LockedDesktop desktop;
  DisplayState* const display = desktop->findDisplay(id);
  return display ? display->surface.canvas().stride : 0;
}

CF_EXPORT size_t CGDisplayBitsPerPixel(CGDirectDisplayID) { return 32; }

namespace simulated_desktop {
namespace {

// The display's pixels that `rect` touches.
Canvas partOf(DisplayState& display, CGRect rect) {
  const Canvas whole = display.surface.canvas();
  rect = CGRectOffset(rect, -display.info.bounds.origin.x, -display.info.bounds.origin.y);
  const double scale = display.info.scale;
  // Clamps before the cast, since converting a double outside int's range is undefined. A
  // rectangle wholly beside the display gets two equal edges, and so an empty canvas.
  const auto within = [](double value, int limit) {
    return static_cast<int>(std::clamp<double>(value, 0, limit));
  };
  // Rounds outwards, so that a pixel touched in part counts. On a display at x = 1280 with scale
  // 2, a rectangle from 1290.25 and 10 wide spans 10.25 to 20.25 points, or 20.5 to 40.5 pixels,
  // which gives left 20, right 41 and a width of 21.
  const int left = within(std::floor(rect.origin.x * scale), whole.width);
  const int top = within(std::floor(rect.origin.y * scale), whole.height);
  const int right = within(std::ceil((rect.origin.x + rect.size.width) * scale), whole.width);
  const int bottom = within(std::ceil((rect.origin.y + rect.size.height) * scale), whole.height);
  return {whole.at(left, top), right - left, bottom - top, whole.stride};
}

void copyPixels(const Canvas& from, const Canvas& to) {
  const int width = std::min(from.width, to.width);
  const int height = std::min(from.height, to.height);
  for (int i = 0; i < height; ++i) {
    // When the target lies further on, the last row goes first. Moving rows 0 to 2 down by one
    // writes row 3, then 2, then 1; from the top, row 1 would be overwritten before it was read.
    const int y = to.pixels > from.pixels ? height - 1 - i : i;  // the two may overlap
    std::memmove(to.at(0, y), from.at(0, y), 4 * width);
  }
}

}  // namespace

void setDisplays(const std::vector<Display>& next, const std::function<void()>& meanwhile) {
  // Old and new ids together, so that displays that go and displays that come are both reported.
  std::set<CGDirectDisplayID> concerned;
  for (const Display& display : displays()) concerned.insert(display.id);
  for (const Display& display : next) concerned.insert(display.id);

  reportReconfiguration(concerned, kCGDisplayBeginConfigurationFlag);
  if (meanwhile) meanwhile();
  // The lock ends with this statement, before the callbacks run again.
  LockedDesktop()->displays = std::vector<DisplayState>(next.begin(), next.end());
  reportReconfiguration(concerned, 0);
}

std::vector<Display> displays() {
  const LockedDesktop desktop;
  std::vector<Display> result;
  for (const DisplayState& display : desktop->displays) result.push_back(display.info);
  return result;
}

void draw(CGDirectDisplayID id, const Painter& paint) {
  for (const Display& display : displays()) {
    if (display.id == id) draw(id, display.bounds, paint);
  }
}

void draw(CGDirectDisplayID id, CGRect rect, const Painter& paint) {
  // The lock ends with the if. The report goes out even when the display is unknown.
  if (const LockedDesktop desktop; DisplayState* const display = desktop->findDisplay(id)) {
    paint(partOf(*display, rect));
  }
  reportRefresh(rect);
}

void move(CGDirectDisplayID id, CGRect rect, CGScreenUpdateMoveDelta delta) {
  if (const LockedDesktop desktop; DisplayState* const display = desktop->findDisplay(id)) {
    copyPixels(partOf(*display, rect), partOf(*display, CGRectOffset(rect, delta.dX, delta.dY)));
  }
  // Tells where the pixels came from, not where they went.
  reportMove(rect, delta);
}

bool isDisplayCaptured() { return LockedDesktop()->displayCaptures > 0; }

}  // namespace simulated_desktop
