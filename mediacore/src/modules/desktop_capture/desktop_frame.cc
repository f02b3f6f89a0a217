#include "modules/desktop_capture/desktop_frame.h"

#include <cstring>
#include <utility>

namespace VoctaRTC {

void DesktopFrame::CopyInfoFrom(const DesktopFrame& other) {
  updated_region_ = other.updated_region_;
  dpi_ = other.dpi_;
  capture_time_ms_ = other.capture_time_ms_;
}

BasicDesktopFrame::BasicDesktopFrame(DesktopSize size)
    : DesktopFrame(size, kBytesPerPixel * size.width,
                   new uint8_t[size_t{kBytesPerPixel} * size.width * size.height](), nullptr),
      pixels_(data()) {}

std::unique_ptr<BasicDesktopFrame> BasicDesktopFrame::CopyOf(const DesktopFrame& frame) {
  auto copy = std::make_unique<BasicDesktopFrame>(frame.size());
  CopyRect(frame.data(), frame.stride(), copy->data(), copy->stride(), kBytesPerPixel,
           DesktopRect::MakeSize(frame.size()));
  copy->CopyInfoFrom(frame);
  return copy;
}

SharedMemoryDesktopFrame::SharedMemoryDesktopFrame(DesktopSize size, int32_t stride,
                                                   std::unique_ptr<SharedMemory> memory)
    : DesktopFrame(size, stride, static_cast<uint8_t*>(memory->data()), memory.get()),
      memory_(std::move(memory)) {}

SharedDesktopFrame::SharedDesktopFrame(const Core& core)
    : DesktopFrame(core->size(), core->stride(), core->data(), core->shared_memory()), core_(core) {}

std::unique_ptr<SharedDesktopFrame> SharedDesktopFrame::Wrap(std::unique_ptr<DesktopFrame> frame) {
  std::unique_ptr<SharedDesktopFrame> shared(new SharedDesktopFrame(std::move(frame)));
  shared->CopyInfoFrom(*shared->core_);
  return shared;
}

std::unique_ptr<SharedDesktopFrame> SharedDesktopFrame::Share() const {
  std::unique_ptr<SharedDesktopFrame> share(new SharedDesktopFrame(core_));
  share->CopyInfoFrom(*this);
  return share;
}

InvertedDesktopFrame::InvertedDesktopFrame(std::unique_ptr<DesktopFrame> frame)
    : DesktopFrame(frame->size(), -frame->stride(), frame->PixelAt({0, frame->size().height - 1}),
                   frame->shared_memory()),
      original_(std::move(frame)) {
  CopyInfoFrom(*original_);
}

void CopyRect(const uint8_t* source, int source_stride, uint8_t* destination, int destination_stride,
              int bytes_per_pixel, const DesktopRect& rect) {
  const ptrdiff_t left = ptrdiff_t{rect.left} * bytes_per_pixel;
  for (ptrdiff_t y = rect.top; y < rect.bottom; ++y) {
    std::memcpy(destination + y * destination_stride + left, source + y * source_stride + left,
                static_cast<size_t>(rect.width()) * bytes_per_pixel);
  }
}

}  // namespace VoctaRTC
