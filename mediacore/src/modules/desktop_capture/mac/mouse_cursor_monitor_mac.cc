#include <algorithm>
#include <utility>

#include "modules/desktop_capture/mac/core_graphics_utils.h"
#include "modules/desktop_capture/mac/system_cursor.h"
#include "modules/desktop_capture/mouse_cursor_monitor.h"

namespace VoctaRTC {
namespace {

class MouseCursorMonitorMac final : public MouseCursorMonitor {
 public:
  explicit MouseCursorMonitorMac(CGWindowID window) : window_(window) {}

  void Init(Callback* callback, Mode mode) override {
    callback_ = callback;
    mode_ = mode;
  }
  void Capture() override;

 private:
  struct Pointer {
    CursorState state;
    DesktopVector position;
  };

  void CaptureImage();
  Pointer SeenFromWindow(DesktopVector position) const;

  const CGWindowID window_;  // kCGNullWindowID: the whole screen
  Callback* callback_ = nullptr;
  Mode mode_ = kShapeAndPosition;
  std::optional<MouseCursorShape> last_shape_;
};

void MouseCursorMonitorMac::Capture() {
  CaptureImage();
  if (mode_ == kShapeOnly) return;

  const ScopedCFType<CGEventRef> event(CGEventCreate(nullptr));
  const CGPoint location = CGEventGetLocation(event.get());
  Pointer pointer = {kInside, {static_cast<int32_t>(location.x), static_cast<int32_t>(location.y)}};
  if (window_ != kCGNullWindowID) pointer = SeenFromWindow(pointer.position);
  callback_->OnMouseCursorPosition(pointer.state, pointer.position);
}

void MouseCursorMonitorMac::CaptureImage() {
  std::optional<MouseCursorShape> shape = CurrentSystemCursor();
  if (!shape) return;
  shape->hotspot = {std::clamp(shape->hotspot.x, 0, shape->size.width),
                    std::clamp(shape->hotspot.y, 0, shape->size.height)};
  if (shape == last_shape_) return;

  auto image = std::make_unique<BasicDesktopFrame>(shape->size);
  std::ranges::copy(shape->data, image->data());
  last_shape_ = shape;
  callback_->OnMouseCursor(std::make_unique<MouseCursor>(MouseCursor{std::move(image), shape->hotspot}));
}

MouseCursorMonitorMac::Pointer MouseCursorMonitorMac::SeenFromWindow(DesktopVector position) const {
  const auto windows = ListWindows(kCGWindowListOptionOnScreenOnly | kCGWindowListOptionOnScreenAboveWindow |
                                       kCGWindowListOptionIncludingWindow,
                                   window_);
  for (const WindowInfo& window : windows.value_or(std::vector<WindowInfo>())) {
    // The Dock's window is transparent, and covers the whole screen.
    if (window.name == "Dock" || !window.bounds || !window.number) continue;
    const bool is_over = window.bounds->Contains(position);
    if (window.number == window_) return {is_over ? kInside : kOutside, position - window.bounds->top_left()};
    if (is_over) break;
  }
  return {kOutside, {-1, -1}};
}

}  // namespace

std::unique_ptr<MouseCursorMonitor> MouseCursorMonitor::CreateForScreen(
    const DesktopCaptureOptions& options) {
  return CreateForWindow(options, kCGNullWindowID);
}

std::unique_ptr<MouseCursorMonitor> MouseCursorMonitor::CreateForWindow(const DesktopCaptureOptions& options,
                                                                        WindowId window) {
  return std::make_unique<MouseCursorMonitorMac>(static_cast<CGWindowID>(window));
}

}  // namespace VoctaRTC
