/*
 * Holds the state of the desktop and the one mutex that guards it. The state is reached through a
 * LockedDesktop, which takes the mutex when made and frees it when destroyed. The mutex isn't
 * recursive, so a thread that has one must not call a function that makes another. The one-line
 * functions use a temporary, which keeps the lock until the statement ends.
 */
#include "desktop.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/cf_object.h"

namespace simulated_desktop {
namespace {

constexpr int kRowPadding = 48;

std::mutex desktopLock;

}  // namespace

Canvas Surface::canvas() {
  // A row is longer than its pixels: 1280 pixels take 5120 bytes, but the stride is 5168. Readers
  // must step by the stride.
  const int stride = 4 * m_width + kRowPadding;
  const bool isNew = m_pixels.empty();
  // Later calls ask for the same size, so they keep the pixels and their address.
  m_pixels.resize(static_cast<size_t>(stride) * m_height);
  const Canvas canvas = {m_pixels.data(), m_width, m_height, stride};
  if (isNew) flat(0xFF000000)(canvas);
  return canvas;
}

DisplayState* Desktop::findDisplay(CGDirectDisplayID id) {
  const auto found = std::ranges::find(displays, id, [](const DisplayState& state) { return state.info.id; });
  return found == displays.end() ? nullptr : &*found;
}

WindowState* Desktop::findWindow(CGWindowID id) {
  const auto found = std::ranges::find(windows, id, [](const WindowState& state) { return state.info.id; });
  return found == windows.end() ? nullptr : &*found;
}

LockedDesktop::LockedDesktop() : m_hold(desktopLock) {}

Desktop* LockedDesktop::operator->() const {
  // Made under the lock, which the constructor already holds, and never destroyed.
  static auto* const desktop = new Desktop;
  return desktop;
}

Painter flat(uint32_t color) {
  return [color](const Canvas& canvas) {
    const std::vector<uint32_t> row(canvas.width, color);
    for (int y = 0; y < canvas.height && !row.empty(); ++y)
      std::memcpy(canvas.at(0, y), row.data(), 4 * row.size());
  };
}

void reset() {
  refuseCallbacks(false);
  refusePixels(false);
  // Comes before the lock, as it takes the lock itself and runs callbacks.
  setDisplays({Display()});
  const LockedDesktop desktop;
  desktop->windows.clear();
  desktop->cursor = {};
  desktop->pointer = {};
  desktop->keysDown.clear();
}

void setCursor(const Cursor& cursor) { LockedDesktop()->cursor = cursor; }
Cursor cursor() { return LockedDesktop()->cursor; }
void movePointer(CGPoint position) { LockedDesktop()->pointer = position; }

void pressKey(CGKeyCode key, bool isDown) {
  const LockedDesktop desktop;
  desktop->keysDown.erase(key);
  if (isDown) desktop->keysDown.insert(key);
}

}  // namespace simulated_desktop

using simulated_desktop::LockedDesktop;

struct __CGEvent final : platform::CFObject {
  // Read once, when the event is made: later moves of the pointer don't change it.
  const CGPoint location = LockedDesktop()->pointer;
};

CGEventRef CGEventCreate(CGEventSourceRef) { return new __CGEvent; }
CGPoint CGEventGetLocation(CGEventRef event) { return event->location; }
bool CGEventSourceKeyState(CGEventSourceStateID, CGKeyCode key) {
  return LockedDesktop()->keysDown.contains(key);
}

const CGRect CGRectNull = {{INFINITY, INFINITY}, {0, 0}};

CGSize CGSizeMake(CGFloat width, CGFloat height) { return {width, height}; }

CGRect CGRectOffset(CGRect rect, CGFloat dx, CGFloat dy) {
  return {{rect.origin.x + dx, rect.origin.y + dy}, rect.size};
}
