#include <atomic>

#include "modules/desktop_capture/mac/core_graphics_utils.h"
#include "modules/desktop_capture/window_capturer.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

class WindowCapturerMac final : public WindowCapturer {
 public:
  void Start(Callback* callback) override { callback_ = callback; }
  void Capture(const DesktopRegion& region) override { callback_->OnCaptureCompleted(TakeFrame()); }
  int GetFrameWidth() override { return Measure(CGImageGetWidth); }
  int GetFrameHeight() override { return Measure(CGImageGetHeight); }
  bool GetWindowList(WindowList* windows) override;
  bool SelectWindow(WindowId id) override;

 private:
  ScopedCFType<CGImageRef> TakeImage() const;
  std::unique_ptr<DesktopFrame> TakeFrame() const;
  int Measure(size_t (*side)(CGImageRef)) const;

  Callback* callback_ = nullptr;
  std::atomic<CGWindowID> window_ = kCGNullWindowID;
};

bool WindowCapturerMac::GetWindowList(WindowList* windows) {
  const auto all =
      ListWindows(kCGWindowListOptionOnScreenOnly | kCGWindowListExcludeDesktopElements, kCGNullWindowID);
  if (!all) return false;
  for (const WindowInfo& window : *all) {
    // The menu bar, the Dock and their like lie in other layers.
    if (window.layer == 0 && window.number && window.name && !window.name->empty()) {
      windows->push_back({*window.number, *window.name});
    }
  }
  return true;
}

bool WindowCapturerMac::SelectWindow(WindowId id) {
  const void* word = reinterpret_cast<const void*>(id);
  const ScopedCFType<CFArrayRef> ids(CFArrayCreate(kCFAllocatorDefault, &word, 1, nullptr));
  const ScopedCFType<CFArrayRef> descriptions(CGWindowListCreateDescriptionFromArray(ids.get()));
  if (!descriptions || CFArrayGetCount(descriptions.get()) == 0) return false;
  window_ = static_cast<CGWindowID>(id);
  return true;
}

ScopedCFType<CGImageRef> WindowCapturerMac::TakeImage() const {
  return ScopedCFType<CGImageRef>(CGWindowListCreateImage(CGRectNull, kCGWindowListOptionIncludingWindow,
                                                          window_, kCGWindowImageBoundsIgnoreFraming));
}

std::unique_ptr<DesktopFrame> WindowCapturerMac::TakeFrame() const {
  const auto image = TakeImage();
  if (!image) return nullptr;
  const ImagePixels pixels(image.get());
  if (!pixels.bytes) return nullptr;
  if (pixels.bits_per_pixel != 32) {
    VRTC_LOG(kLogError) << "Unsupported window image depth: " << pixels.bits_per_pixel;
    return nullptr;
  }
  auto frame = std::make_unique<BasicDesktopFrame>(pixels.size);
  CopyRect(pixels.data(), pixels.stride, frame->data(), frame->stride(), DesktopFrame::kBytesPerPixel,
           DesktopRect::MakeSize(pixels.size));
  return frame;
}

int WindowCapturerMac::Measure(size_t (*side)(CGImageRef)) const {
  const auto image = TakeImage();
  return image ? static_cast<int>(side(image.get())) : -1;
}

}  // namespace

std::unique_ptr<WindowCapturer> WindowCapturer::Create(const DesktopCaptureOptions& options) {
  return std::make_unique<WindowCapturerMac>();
}

}  // namespace VoctaRTC
