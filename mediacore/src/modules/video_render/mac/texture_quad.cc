#include "modules/video_render/mac/texture_quad.h"

#include <cstdlib>

namespace VoctaRTC {
namespace {

TextureQuad StretchedQuad(PixelSize frame, int quarter_turns, const RenderRect& rect) {
  const float left = 2 * rect.left - 1;
  const float right = 2 * rect.right - 1;
  const float top = 1 - 2 * rect.top;
  const float bottom = 1 - 2 * rect.bottom;
  const auto width = static_cast<float>(frame.width);
  const auto height = static_cast<float>(frame.height);
  const TextureQuad upright = {
      {{left, top, 0, 0}, {right, top, width, 0}, {right, bottom, width, height}, {left, bottom, 0, height}}};

  // With each quarter turn the frame's corners move on by one.
  TextureQuad quad = upright;
  for (size_t i = 0; i < quad.size(); ++i) {
    QuadCorner& corner = quad[(i + quarter_turns) % quad.size()];
    corner.s = upright[i].s;
    corner.t = upright[i].t;
  }
  return quad;
}

bool Fits(int render_mode, float aspect_ratio) {
  if (render_mode == kRenderModeAdaptive) return aspect_ratio > 0.9f && aspect_ratio < 1.1f;
  return render_mode == kRenderModeFit;
}

}  // namespace

TextureQuad PlaceFrame(PixelSize frame, int rotation, PixelSize view, const RenderRect& rect,
                       int render_mode) {
  rotation %= 360;
  const int quarter_turns = rotation > 0 && rotation % 90 == 0 ? rotation / 90 : 0;
  TextureQuad quad = StretchedQuad(frame, quarter_turns, rect);

  const PixelSize shown = quarter_turns % 2 == 0 ? frame : PixelSize{frame.height, frame.width};
  const PixelSize place = {std::abs(static_cast<int>((quad[2].x - quad[0].x) * view.width * 0.5f)),
                           std::abs(static_cast<int>((quad[0].y - quad[2].y) * view.height * 0.5f))};
  if (place.width == 0 || place.height == 0 || shown.width == 0 || shown.height == 0) return quad;

  const float frame_aspect = static_cast<float>(shown.width) / shown.height;
  const float place_aspect = static_cast<float>(place.width) / place.height;
  const bool too_wide = frame_aspect > place_aspect;
  const float scale = too_wide ? place_aspect / frame_aspect : frame_aspect / place_aspect;
  if (Fits(render_mode, frame_aspect / place_aspect)) {
    for (QuadCorner& corner : quad) (too_wide ? corner.y : corner.x) *= scale;
    return quad;
  }
  const float margin = (too_wide ? shown.width : shown.height) * (1 - scale) / 2;
  const bool rows_run_across = rotation == 0 || rotation == 180;
  for (QuadCorner& corner : quad) {
    float& cropped = too_wide == rows_run_across ? corner.s : corner.t;
    cropped = cropped * scale + margin;
  }
  return quad;
}

}  // namespace VoctaRTC
