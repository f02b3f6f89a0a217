#pragma once

#include <array>

#include "modules/video_render/video_render_defines.h"

namespace VoctaRTC {

struct PixelSize {
  int width = 0;
  int height = 0;

  bool operator==(const PixelSize&) const = default;
};

struct QuadCorner {
  float x;  // in the view, from -1 (left) to 1
  float y;  // from -1 (bottom) to 1
  float s;  // in the frame, in pixels from its left
  float t;  // from its top
};

// Top left, top right, bottom right and bottom left, as `rect` names them.
using TextureQuad = std::array<QuadCorner, 4>;

// Where a frame goes when it's turned clockwise by `rotation` degrees and put into `rect` of a view.
TextureQuad PlaceFrame(PixelSize frame, int rotation, PixelSize view, const RenderRect& rect,
                       int render_mode);

}  // namespace VoctaRTC
