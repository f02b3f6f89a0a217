#include "modules/desktop_capture/mac/core_graphics_utils.h"

#include <cmath>

namespace VoctaRTC {
namespace {

template <typename Ref>
Ref ValueIn(CFDictionaryRef description, CFStringRef key) {
  return static_cast<Ref>(CFDictionaryGetValue(description, key));
}

std::optional<int> ReadInt(CFNumberRef number) {
  int value = 0;
  if (!number || !CFNumberGetValue(number, kCFNumberIntType, &value)) return std::nullopt;
  return value;
}

std::optional<std::string> ReadText(CFStringRef string) {
  if (!string) return std::nullopt;
  const CFIndex length = CFStringGetLength(string);
  std::string text(CFStringGetMaximumSizeForEncoding(length, kCFStringEncodingUTF8), '\0');
  CFIndex used = 0;
  if (CFStringGetBytes(string, CFRangeMake(0, length), kCFStringEncodingUTF8, 0, false,
                       reinterpret_cast<UInt8*>(text.data()), std::ssize(text), &used) != length) {
    return std::nullopt;
  }
  text.resize(used);
  return text;
}

std::optional<DesktopRect> ReadRect(CFDictionaryRef dictionary) {
  CGRect rect;
  if (!dictionary || !CGRectMakeWithDictionaryRepresentation(dictionary, &rect)) return std::nullopt;
  return CoveredPixels(rect);
}

}  // namespace

DesktopRect CoveredPixels(CGRect rect, double scale) {
  const auto [origin, size] = rect;
  return {static_cast<int32_t>(std::floor(origin.x * scale)),
          static_cast<int32_t>(std::floor(origin.y * scale)),
          static_cast<int32_t>(std::ceil((origin.x + size.width) * scale)),
          static_cast<int32_t>(std::ceil((origin.y + size.height) * scale))};
}

ImagePixels::ImagePixels(CGImageRef image)
    : size{static_cast<int32_t>(CGImageGetWidth(image)), static_cast<int32_t>(CGImageGetHeight(image))},
      stride(static_cast<int>(CGImageGetBytesPerRow(image))),
      bits_per_pixel(static_cast<int>(CGImageGetBitsPerPixel(image))),
      bytes(CGDataProviderCopyData(CGImageGetDataProvider(image))) {}

std::optional<std::vector<WindowInfo>> ListWindows(CGWindowListOption options, CGWindowID window) {
  const ScopedCFType<CFArrayRef> list(CGWindowListCopyWindowInfo(options, window));
  if (!list) return std::nullopt;
  std::vector<WindowInfo> windows;
  for (CFIndex i = 0; i < CFArrayGetCount(list.get()); ++i) {
    const auto description = static_cast<CFDictionaryRef>(CFArrayGetValueAtIndex(list.get(), i));
    windows.push_back({
        .number = ReadInt(ValueIn<CFNumberRef>(description, kCGWindowNumber)),
        .name = ReadText(ValueIn<CFStringRef>(description, kCGWindowName)),
        .layer = ReadInt(ValueIn<CFNumberRef>(description, kCGWindowLayer)),
        .bounds = ReadRect(ValueIn<CFDictionaryRef>(description, kCGWindowBounds)),
    });
  }
  return windows;
}

}  // namespace VoctaRTC
