#include "modules/desktop_capture/desktop_and_cursor_composer.h"

#include <algorithm>
#include <utility>

namespace VoctaRTC {
namespace {

constexpr int kAlpha = 3;

// `source` is premultiplied.
void Blend(const uint8_t* source, uint8_t* destination) {
  const int transparency = 255 - source[kAlpha];
  if (transparency == 255) return;
  for (int i = 0; i < kAlpha; ++i)
    destination[i] = std::min(source[i] + destination[i] * transparency / 255, 255);
  if (transparency == 0) destination[kAlpha] = 255;
}

}  // namespace

DesktopAndCursorComposer::DesktopAndCursorComposer(std::unique_ptr<DesktopCapturer> capturer,
                                                   std::unique_ptr<MouseCursorMonitor> monitor)
    : capturer_(std::move(capturer)), monitor_(std::move(monitor)) {}

void DesktopAndCursorComposer::Start(DesktopCapturer::Callback* callback) {
  callback_ = callback;
  if (monitor_) monitor_->Init(this, MouseCursorMonitor::kShapeAndPosition);
  capturer_->Start(this);
}

void DesktopAndCursorComposer::Capture(const DesktopRegion& region) {
  if (monitor_) monitor_->Capture();
  capturer_->Capture(region);
}

std::unique_ptr<SharedMemory> DesktopAndCursorComposer::CreateSharedMemory(size_t size) {
  return callback_->CreateSharedMemory(size);
}

void DesktopAndCursorComposer::OnMouseCursor(std::unique_ptr<MouseCursor> cursor) {
  cursor_ = std::move(cursor);
}

void DesktopAndCursorComposer::OnMouseCursorPosition(MouseCursorMonitor::CursorState state,
                                                     DesktopVector position) {
  cursor_state_ = state;
  cursor_position_ = position;
}

void DesktopAndCursorComposer::OnCaptureCompleted(std::unique_ptr<DesktopFrame> frame) {
  if (frame && cursor_ && cursor_state_ == MouseCursorMonitor::kInside) PaintCursor(frame);
  callback_->OnCaptureCompleted(std::move(frame));
}

void DesktopAndCursorComposer::PaintCursor(std::unique_ptr<DesktopFrame>& frame) const {
  const DesktopFrame& image = *cursor_->image;
  const DesktopVector corner = cursor_position_ - cursor_->hotspot;
  auto target = DesktopRect::MakeXYWH(corner.x, corner.y, image.size().width, image.size().height);
  target.IntersectWith(DesktopRect::MakeSize(frame->size()));
  if (target.is_empty()) return;

  // A capturer that keeps its pixels would keep the pointer too, as a trail.
  if (frame->IsShared()) frame = BasicDesktopFrame::CopyOf(*frame);
  for (int32_t y = target.top; y < target.bottom; ++y) {
    for (int32_t x = target.left; x < target.right; ++x) {
      const DesktopVector point = {x, y};
      Blend(image.PixelAt(point - corner), frame->PixelAt(point));
    }
  }
}

}  // namespace VoctaRTC
