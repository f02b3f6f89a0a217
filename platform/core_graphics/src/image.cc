/*
 * Makes images that own a copy of their pixels, and hands out their measures and bytes.
 * createImage doesn't lock the desktop, so display and window code can call it while holding the
 * lock. The bytes are reached by way of the provider inside the image.
 */
#include <atomic>

#include "desktop.h"
#include "platform/cf_object.h"
#include "platform/living_objects.h"

struct CGDataProvider {
  platform::Retained<CFDataRef> data;
};

struct CGImage final : platform::CFObject {
  size_t width = 0;
  size_t height = 0;
  size_t bytesPerRow = 0;
  size_t bitsPerPixel = 0;
  CGDataProvider provider;
  platform::Living<platform::Kind::kImage> living;
};

namespace {

std::atomic<bool> isRefusingPixels = false;

}  // namespace

size_t CGImageGetWidth(CGImageRef image) { return image->width; }
size_t CGImageGetHeight(CGImageRef image) { return image->height; }
// Counts four components to a pixel: 32 bits give 8 each.
size_t CGImageGetBitsPerComponent(CGImageRef image) { return image->bitsPerPixel / 4; }
size_t CGImageGetBitsPerPixel(CGImageRef image) { return image->bitsPerPixel; }
size_t CGImageGetBytesPerRow(CGImageRef image) { return image->bytesPerRow; }
// Points into the image, so it's good only as long as the image is.
CGDataProviderRef CGImageGetDataProvider(CGImageRef image) { return &image->provider; }
CFDataRef CGDataProviderCopyData(CGDataProviderRef provider) {
  // Checked at each call, so images made before the refusal are refused too.
  return isRefusingPixels ? nullptr : platform::Retained(provider->data).leak();
}

namespace simulated_desktop {

void refusePixels(bool refuse) { isRefusingPixels = refuse; }

CGImageRef createImage(const Canvas& canvas, int bitsPerPixel) {
  auto* image = new CGImage;
  image->width = canvas.width;
  image->height = canvas.height;
  image->bytesPerRow = canvas.stride;
  image->bitsPerPixel = bitsPerPixel;
  // Copies whole rows with their padding, so bytesPerRow fits the data and later painting doesn't
  // change it.
  image->provider.data = platform::Retained<CFDataRef>::adopt(
      CFDataCreate(kCFAllocatorDefault, canvas.pixels, CFIndex{canvas.stride} * canvas.height));
  return image;
}

CGImageRef createImage(const Cursor& cursor) {
  std::vector<uint8_t> pixels = cursor.pixels;
  return pixels.empty() ? nullptr
                        : createImage(Canvas{pixels.data(), cursor.width, cursor.height, 4 * cursor.width});
}

}  // namespace simulated_desktop
