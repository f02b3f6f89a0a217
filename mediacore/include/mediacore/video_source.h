#pragma once

#include <cstdint>

// Without a new interface version only functions and constants are added here.
namespace vocta::media {

// The application's own pictures, in place of a camera's. It registers one of these and then calls
//
//   source.deliver(source.context, pixels, 640, 360, 0, 0, 0, 0, 0, nowMs, VideoSource::kI420);
//
// for each picture, from a thread of its own. `nowMs` may be of any steady clock. Repeat a picture that
// doesn't change, or users who come later see nothing. Such pictures have no preview.
struct VideoSource {
  // Rows have no padding. Any other value counts as I420.
  enum Format : int {
    kI420 = 1,
    kBgra = 2,  // these are named by the order of their bytes
    kNv21 = 3,
    kRgba = 4,
    kImc2 = 5,       // the Y plane, then rows that hold half a row of U and half a row of V
    kArgbWords = 6,  // the same bytes as kBgra
  };

  // The margins are cut off first. What remains is cut to the shape that is sent, keeping its middle.
  // `rotation` is in degrees, clockwise; the receivers turn the picture.
  using Deliver = void (*)(void* context, const void* pixels, int width, int height, int cropLeft,
                           int cropTop, int cropRight, int cropBottom, int rotation, int64_t timeMs,
                           int format);

  void* user = nullptr;  // the application's
  // Both are written by registerVideoSource.
  Deliver deliver = nullptr;
  void* context = nullptr;
};

// Sees each picture of a camera, the screen or a window first, and may change it. The result is ignored.
using VideoPreProcessor = int (*)(void* user, uint8_t* y, uint8_t* u, uint8_t* v, int yStride, int uStride,
                                  int vStride, int width, int height);

}  // namespace vocta::media

// Both hold for the whole process, and may be called at any time.
extern "C" {

// A source counts from the next start of the local video; in a call without a working camera it is sent
// within two seconds. Null ends it at once, and the next start brings the camera back. A shared screen or
// window goes before the source. Returns the source's context.
void* registerVideoSource(vocta::media::VideoSource* source);
// Null switches it off: the previous one isn't called afterwards. A running call of it is waited for, so hold
// no lock that it takes.
void registerVideoPreProcessor(vocta::media::VideoPreProcessor callback, void* user);
}
