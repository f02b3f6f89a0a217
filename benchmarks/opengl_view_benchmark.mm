// A 640 x 480 frame into a view of 640 x 360.
#include <benchmark/benchmark.h>

#include <vector>

#include "benchmarks/comparison.h"
#include "common_video/frame_utils.h"
#import "modules/video_render/mac/video_render_nsopengl.h"
#include "platform/drawable.h"
#include "testing/pictures/padded_frames.h"

namespace {

using namespace VoctaRTC;

const comparison::Rows kRows = {{"Frame into the OpenGL view, beside bare OpenGL", "BM_OpenGlView",
                                 "BM_BareOpenGl", comparison::AtMost(1.3)}};

PaddedFrame Gradient() {
  return PaddedFrame(640, 480, [](int x, int y) { return x + y; });
}

void BM_OpenGlView(benchmark::State& state) {
  @autoreleasepool {
    PaddedFrame frame = Gradient();
    VideoRenderNSOpenGL renderer(
        [[[CocoaRenderView alloc] initWithFrame:NSMakeRect(0, 0, 640, 360)] autorelease],
        /*full_screen=*/false, 0);
    renderer.Init();
    renderer.StopRender();  // this thread repaints, so that it's timed
    VideoChannelNSOpenGL* const channel = renderer.CreateNSGLChannel(1, 0, {});
    for (auto _ : state) {
      channel->RenderFrame(1, frame);
      renderer.UpdateScreen();
    }
  }
}
BENCHMARK(BM_OpenGlView);

void BM_BareOpenGl(benchmark::State& state) {
  constexpr GLenum kTarget = GL_TEXTURE_RECTANGLE_EXT;
  const PaddedFrame frame = Gradient();
  std::vector<uint8_t> pixels(4 * 640 * 480);
  CGLContextObj context = nullptr;
  CGLCreateContext(nullptr, nullptr, &context);
  platform::resizeDrawable(context, 640, 360);
  CGLSetCurrentContext(context);
  glEnable(kTarget);
  glTexImage2D(kTarget, 0, GL_RGBA, 640, 480, 0, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8, nullptr);
  const TextureQuad quad = PlaceFrame({640, 480}, 0, {640, 360}, {}, kRenderModeFill);
  for (auto _ : state) {
    ConvertFromI420(frame, VideoType::kRGBA, 0, pixels.data());
    glTexSubImage2D(kTarget, 0, 0, 0, 640, 480, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8, pixels.data());
    glBegin(GL_POLYGON);
    for (const auto& [x, y, s, t] : quad) {
      glTexCoord2f(s, t);
      glVertex2f(x, y);
    }
    glEnd();
    glFinish();
    CGLFlushDrawable(context);
  }
  CGLDestroyContext(context);
}
BENCHMARK(BM_BareOpenGl);

}  // namespace
