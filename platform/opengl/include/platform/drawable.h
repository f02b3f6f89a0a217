// What an OpenGL context draws on.
#pragma once

#include <OpenGL/OpenGL.h>

#include <cstdint>
#include <vector>

namespace platform {

// What a context has shown last.
struct Flushed {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> pixels;  // blue, green, red, alpha; from the top, without padding
  int count = 0;                // of its flushes so far

  // Returns the colour as 0xRRGGBB.
  uint32_t colorAt(int x, int y) const {
    const uint8_t* pixel = &pixels.at(4 * (y * width + x));
    return pixel[2] << 16 | pixel[1] << 8 | pixel[0];
  }
};

// Both may be called from any thread. A new size holds from the next time that the context is made current.
void resizeDrawable(CGLContextObj context, int width, int height);
Flushed lastFlushed(CGLContextObj context);

}  // namespace platform
