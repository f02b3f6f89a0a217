#include "modules/desktop_capture/mac/screen_copier.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "modules/desktop_capture/mac/core_graphics_utils.h"
#include "modules/desktop_capture/mac/opengl_screen_copier.h"
#include "platform/host.h"
#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr char kApplicationServices[] =
    "/System/Library/Frameworks/ApplicationServices.framework/ApplicationServices";
constexpr char kOpenGl[] = "/System/Library/Frameworks/OpenGL.framework/OpenGL";
constexpr int kLastDarwinBeforeLion = 10;
constexpr int kBitsPerPixel = 8 * DesktopFrame::kBytesPerPixel;

// Takes the previous frame over whole, then what has changed from each display.
class DisplayByDisplayCopier : public ScreenCopier {
 public:
  explicit DisplayByDisplayCopier(MacDesktopConfiguration desktop) : desktop_(std::move(desktop)) {}

  void Copy(const DesktopRegion& region, const DesktopFrame* previous, DesktopFrame& frame) final {
    if (previous)
      std::copy_n(previous->data(), ptrdiff_t{frame.stride()} * frame.size().height, frame.data());
    for (const MacDisplayConfiguration& display : desktop_.displays) {
      const DesktopVector place = display.pixelBounds.top_left() - desktop_.pixelBounds.top_left();
      DesktopRegion changed = region;
      changed.Translate(-place.x, -place.y);
      changed.IntersectWith(DesktopRect::MakeSize(display.pixelBounds.size()));
      if (!changed.is_empty()) CopyDisplay(display, changed, frame.PixelAt(place), frame.stride());
    }
  }

 private:
  // `region` is counted from the display's top left, and `destination` is that corner in the frame.
  virtual void CopyDisplay(const MacDisplayConfiguration& display, const DesktopRegion& region,
                           uint8_t* destination, int stride) = 0;

  const MacDesktopConfiguration desktop_;
};

class DisplayImageCopier final : public DisplayByDisplayCopier {
 public:
  using DisplayByDisplayCopier::DisplayByDisplayCopier;

 private:
  void CopyDisplay(const MacDisplayConfiguration& display, const DesktopRegion& region, uint8_t* destination,
                   int stride) override {
    const ScopedCFType<CGImageRef> image(CGDisplayCreateImage(display.id));
    if (!image) return;
    const ImagePixels pixels(image.get());
    if (!pixels.bytes || pixels.bits_per_pixel != kBitsPerPixel) return;
    CopyRegion(pixels.data(), pixels.stride, destination, stride, region, pixels.size);
  }
};

class FrameBufferCopier final : public DisplayByDisplayCopier {
 public:
  FrameBufferCopier(const MacDesktopConfiguration& desktop, const LegacyDisplayFunctions& legacy)
      : DisplayByDisplayCopier(desktop), legacy_(legacy) {}

 private:
  void CopyDisplay(const MacDisplayConfiguration& display, const DesktopRegion& region, uint8_t* destination,
                   int stride) override {
    const auto* pixels = static_cast<const uint8_t*>(legacy_.CGDisplayBaseAddress(display.id));
    if (!pixels || legacy_.CGDisplayBitsPerPixel(display.id) != kBitsPerPixel) return;
    CopyRegion(pixels, static_cast<int>(legacy_.CGDisplayBytesPerRow(display.id)), destination, stride,
               region, display.pixelBounds.size());
  }

  const LegacyDisplayFunctions legacy_;
};

template <typename Function>
bool Find(const char* framework, const char* name, Function*& function) {
  function = reinterpret_cast<Function*>(host::frameworkFunction(framework, name));
  if (!function) VRTC_LOG(kLogError) << "Failed to load " << name << " from " << framework;
  return function != nullptr;
}

int DarwinVersion() {
  const auto [name, release] = host::kernel();
  if (name.empty()) VRTC_LOG(kLogError) << "uname failed";
  if (name != "Darwin") return 0;
  int major = 0;
  if (*std::from_chars(release.data(), release.data() + release.size(), major).ptr == '.') return major;
  VRTC_LOG(kLogError) << "Failed to parse version";
  return 0;
}

}  // namespace

bool IsOSLionOrLater() { return DarwinVersion() > kLastDarwinBeforeLion; }

std::optional<LegacyDisplayFunctions> LegacyDisplayFunctions::Load() {
  LegacyDisplayFunctions functions = {};
  const bool found = Find(kApplicationServices, "CGDisplayBaseAddress", functions.CGDisplayBaseAddress) &&
                     Find(kApplicationServices, "CGDisplayBytesPerRow", functions.CGDisplayBytesPerRow) &&
                     Find(kApplicationServices, "CGDisplayBitsPerPixel", functions.CGDisplayBitsPerPixel) &&
                     Find(kOpenGl, "CGLSetFullScreen", functions.CGLSetFullScreen);
  return found ? std::optional(functions) : std::nullopt;
}

std::unique_ptr<ScreenCopier> CreateScreenCopier(const MacDesktopConfiguration& desktop,
                                                 const std::optional<LegacyDisplayFunctions>& legacy) {
  if (!legacy) {
    VRTC_LOG(kLogInformation) << "Using CgBlitPostLion.";
    return std::make_unique<DisplayImageCopier>(desktop);
  }
  if (desktop.displays.size() > 1) {
    VRTC_LOG(kLogInformation) << "Using CgBlitPreLion (Multi-monitor).";
  } else if (auto copier = OpenGlScreenCopier::Create(desktop.pixelBounds.size(), *legacy)) {
    VRTC_LOG(kLogInformation) << "Using GlBlit";
    return copier;
  } else {
    VRTC_LOG(kLogInformation) << "Using CgBlitPreLion (OpenGL unavailable).";
  }
  return std::make_unique<FrameBufferCopier>(desktop, *legacy);
}

void CopyRegion(const uint8_t* source, int source_stride, uint8_t* destination, int destination_stride,
                DesktopRegion region, DesktopSize size) {
  region.IntersectWith(DesktopRect::MakeSize(size));
  for (DesktopRegion::Iterator it(region); !it.IsAtEnd(); it.Advance()) {
    CopyRect(source, source_stride, destination, destination_stride, DesktopFrame::kBytesPerPixel, it.rect());
  }
}

}  // namespace VoctaRTC
