#pragma once

#include <memory>

#include "modules/desktop_capture/desktop_capturer.h"
#include "modules/desktop_capture/mouse_cursor_monitor.h"

namespace VoctaRTC {

// Paints the pointer into another capturer's frames.
class DesktopAndCursorComposer final : public DesktopCapturer,
                                       private DesktopCapturer::Callback,
                                       private MouseCursorMonitor::Callback {
 public:
  // Without a monitor the frames pass unchanged.
  DesktopAndCursorComposer(std::unique_ptr<DesktopCapturer> capturer,
                           std::unique_ptr<MouseCursorMonitor> monitor);

  void Start(DesktopCapturer::Callback* callback) override;
  void Capture(const DesktopRegion& region) override;

 private:
  std::unique_ptr<SharedMemory> CreateSharedMemory(size_t size) override;
  void OnCaptureCompleted(std::unique_ptr<DesktopFrame> frame) override;
  void OnMouseCursor(std::unique_ptr<MouseCursor> cursor) override;
  void OnMouseCursorPosition(MouseCursorMonitor::CursorState state, DesktopVector position) override;

  void PaintCursor(std::unique_ptr<DesktopFrame>& frame) const;

  const std::unique_ptr<DesktopCapturer> capturer_;
  const std::unique_ptr<MouseCursorMonitor> monitor_;
  DesktopCapturer::Callback* callback_ = nullptr;
  std::unique_ptr<MouseCursor> cursor_;
  MouseCursorMonitor::CursorState cursor_state_ = MouseCursorMonitor::kInside;
  DesktopVector cursor_position_;
};

}  // namespace VoctaRTC
