/*
 * Keeps NV12 pixel buffers in ordinary memory, behind CoreVideo's C functions. A buffer owns two
 * planes, each with padded rows and with spare rows above and below the picture. Callers lock a
 * buffer, ask for a plane's address and stride, and unlock it afterwards; the address is given out
 * only while the lock count is above zero. A pool just remembers attributes and passes them to the
 * ordinary creating function for each buffer.
 */
#include <CoreVideo/CoreVideo.h>

#include <array>
#include <atomic>
#include <vector>

#include "platform/cf_object.h"
#include "platform/living_objects.h"

using platform::numberIn;

namespace {

constexpr size_t kRowAlignment = 64;
// Neither black nor grey, so that padding shows when it's taken for picture.
constexpr uint8_t kPadding = 0xEE;

// One plane's memory. The stride is a multiple of 64 that is always larger than the row itself:
// 100 bytes take 128, and 640 bytes take 704, not 640. So code that takes the width for the stride
// goes wrong at every size.
struct Plane {
  Plane(size_t width, size_t height, size_t bytesPerPixel, size_t rowsAbove, size_t rowsBelow)
      : width(width),
        height(height),
        stride((width * bytesPerPixel / kRowAlignment + 1) * kRowAlignment),
        start(rowsAbove * stride),
        bytes((rowsAbove + height + rowsBelow) * stride, kPadding) {}

  // The order of these fields matters, because they are initialised in it: `start` and `bytes` are
  // computed from `stride`.
  size_t width;
  size_t height;
  size_t stride;
  // Offset in `bytes` of the picture's first row. With 16 rows above and a stride of 704 it is
  // 11264.
  size_t start;
  std::vector<uint8_t> bytes;
};

}  // namespace

struct __CVBuffer final : platform::CFObject {
  // The second plane has half the size, rounded up so that an odd last column or row keeps its
  // colour: 5 x 5 pixels need 3 x 3 pairs of two bytes. The extended rows are halved too, but
  // rounded down.
  __CVBuffer(size_t width, size_t height, size_t top, size_t bottom)
      : top(top),
        bottom(bottom),
        planes{Plane(width, height, 1, top, bottom),
               Plane((width + 1) / 2, (height + 1) / 2, 2, top / 2, bottom / 2)} {}

  const size_t top;
  const size_t bottom;
  std::array<Plane, 2> planes;
  // A count and not a flag, so that users of the same buffer can nest their locks.
  std::atomic<int> locks = 0;
  platform::Living<platform::Kind::kPixelBuffer> living;
};

struct __CVPixelBufferPool final : platform::CFObject {
  platform::Retained<CFDictionaryRef> attributes;
};

const CFStringRef kCVPixelBufferPixelFormatTypeKey = CFSTR("PixelFormatType");
const CFStringRef kCVPixelBufferWidthKey = CFSTR("Width");
const CFStringRef kCVPixelBufferHeightKey = CFSTR("Height");
const CFStringRef kCVPixelBufferExtendedPixelsTopKey = CFSTR("ExtendedPixelsTop");
const CFStringRef kCVPixelBufferExtendedPixelsBottomKey = CFSTR("ExtendedPixelsBottom");
const CFStringRef kCVPixelBufferOpenGLCompatibilityKey = CFSTR("OpenGLCompatibility");
const CFStringRef kCVPixelBufferIOSurfacePropertiesKey = CFSTR("IOSurfaceProperties");

CVReturn CVPixelBufferCreate(CFAllocatorRef, size_t width, size_t height, OSType format,
                             CFDictionaryRef attributes, CVPixelBufferRef* buffer) {
  // Refused arguments leave `*buffer` as it was, so the caller must look at the result before
  // using it.
  if (width == 0 || height == 0 || format != kCVPixelFormatType_420YpCbCr8BiPlanarFullRange) {
    return kCVReturnInvalidArgument;
  }
  *buffer =
      new __CVBuffer(width, height, numberIn(attributes, kCVPixelBufferExtendedPixelsTopKey).value_or(0),
                     numberIn(attributes, kCVPixelBufferExtendedPixelsBottomKey).value_or(0));
  return kCVReturnSuccess;
}

void CVPixelBufferRelease(CVPixelBufferRef buffer) {
  if (buffer) buffer->release();
}

// The flags make no difference: a read-only lock counts like any other, and each lock needs an
// unlock of its own.
CVReturn CVPixelBufferLockBaseAddress(CVPixelBufferRef buffer, CVPixelBufferLockFlags) {
  if (!buffer) return kCVReturnInvalidArgument;
  ++buffer->locks;
  return kCVReturnSuccess;
}

CVReturn CVPixelBufferUnlockBaseAddress(CVPixelBufferRef buffer, CVPixelBufferLockFlags) {
  if (!buffer || buffer->locks == 0) return kCVReturnError;
  --buffer->locks;
  return kCVReturnSuccess;
}

size_t CVPixelBufferGetWidth(CVPixelBufferRef buffer) { return buffer->planes[0].width; }
size_t CVPixelBufferGetHeight(CVPixelBufferRef buffer) { return buffer->planes[0].height; }

void CVPixelBufferGetExtendedPixels(CVPixelBufferRef buffer, size_t* left, size_t* right, size_t* top,
                                    size_t* bottom) {
  // Only rows are extended, never columns. The padding at the end of a row isn't reported here but
  // shows in the stride. Top and bottom count rows of the first plane.
  if (left) *left = 0;
  if (right) *right = 0;
  if (top) *top = buffer->top;
  if (bottom) *bottom = buffer->bottom;
}

void* CVPixelBufferGetBaseAddressOfPlane(CVPixelBufferRef buffer, size_t plane) {
  // Any plane but 0 and 1 makes `at` throw std::out_of_range.
  Plane& chosen = buffer->planes.at(plane);
  return buffer->locks > 0 ? &chosen.bytes[chosen.start] : nullptr;
}

size_t CVPixelBufferGetBytesPerRowOfPlane(CVPixelBufferRef buffer, size_t plane) {
  return buffer->planes.at(plane).stride;
}

// For plane 1 this counts pairs of U and V, not bytes: a picture 640 wide gives 320, which fill
// 640 bytes.
size_t CVPixelBufferGetWidthOfPlane(CVPixelBufferRef buffer, size_t plane) {
  return buffer->planes.at(plane).width;
}

size_t CVPixelBufferGetHeightOfPlane(CVPixelBufferRef buffer, size_t plane) {
  return buffer->planes.at(plane).height;
}

// The attributes aren't checked here. If one is missing or wrong, it is the creation of a buffer
// that fails.
CVReturn CVPixelBufferPoolCreate(CFAllocatorRef, CFDictionaryRef, CFDictionaryRef bufferAttributes,
                                 CVPixelBufferPoolRef* pool) {
  *pool = new __CVPixelBufferPool;
  (*pool)->attributes = platform::Retained(bufferAttributes);
  return kCVReturnSuccess;
}

// Allocates anew on each call; nothing is reused.
CVReturn CVPixelBufferPoolCreatePixelBuffer(CFAllocatorRef allocator, CVPixelBufferPoolRef pool,
                                            CVPixelBufferRef* buffer) {
  const CFDictionaryRef attributes = pool->attributes.get();
  // A missing number becomes 0, which CVPixelBufferCreate refuses as width, height or format.
  const auto number = [&](CFStringRef key) { return numberIn(attributes, key).value_or(0); };
  return CVPixelBufferCreate(allocator, number(kCVPixelBufferWidthKey), number(kCVPixelBufferHeightKey),
                             number(kCVPixelBufferPixelFormatTypeKey), attributes, buffer);
}
