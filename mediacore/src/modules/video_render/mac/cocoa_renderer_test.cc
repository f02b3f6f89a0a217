/*
 * Runs the Cocoa renderer on simulated views and displays and judges it by the pixels that arrive
 * there. A typical test gets a renderer from RendererFor, adds a stream, and calls Show, which
 * sends a frame and runs the main loop until the view has a newer picture; Edges or Corners then
 * reduces that picture to a short string. As drawing is done by another thread, tests wait for a
 * picture count or for expected content instead of a fixed time. The placement of a frame is also
 * tested alone, through PlaceFrame.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <list>
#include <string>

#include "modules/video_render/mac/texture_quad.h"
#include "modules/video_render/mac/video_render_mac_cocoa_impl.h"
#include "modules/video_render/video_render.h"
#include "platform/living_objects.h"
#include "platform/main_loop.h"
#include "platform/simulated_desktop.h"
#include "platform/simulated_views.h"
#include "system_wrappers/tick_time.h"
#include "testing/pictures/padded_frames.h"

namespace VoctaRTC {
namespace {

using platform::Kind;
using platform::living;
using simulated_views::Flushed;
using simulated_views::View;

// Red and green above, blue and white below.
PaddedFrame Quarters(int width, int height) {
  // The four values are for top left, top right, bottom left and bottom right. Scale 2 maps a
  // chroma position to luma: with a 32 by 32 frame, chroma (8, 3) becomes (16, 6), which is in the
  // right half and the upper one, so index 1. The values are limited-range BT.601.
  const auto plane = [&](int scale, std::array<int, 4> values) {
    return [=](int x, int y) { return values[(x * scale >= width / 2) + 2 * (y * scale >= height / 2)]; };
  };
  return PaddedFrame(width, height, plane(1, {81, 145, 41, 235}), plane(2, {90, 54, 240, 128}),
                     plane(2, {240, 34, 110, 128}));
}

// One of ".bgcrmyw", where the dot is black.
char ColorAt(const Flushed& picture, int x, int y) {
  const uint32_t color = picture.colorAt(x, y);
  // Uses only the top bit of each channel, so 128 and above counts as on and small conversion
  // errors don't matter. 0xFE0101 gives 4 + 0 + 0, which is 'r'.
  return ".bgcrmyw"[(color >> 21 & 4) | (color >> 14 & 2) | (color >> 7 & 1)];
}

// Above, then below: just outside and just inside the columns `left` to `right`. An edge of the view is '|'.
std::string Edges(const Flushed& picture, int left, int right) {
  std::string colors;
  for (const int y : {0, picture.height - 1}) {
    // With 80 and 559 in a view 640 wide, this reads columns 79, 80, 559 and 560; ".rg." then
    // means that the picture starts and ends exactly there.
    for (const int x : {left - 1, left, right, right + 1})
      colors += x < 0 || x >= picture.width ? '|' : ColorAt(picture, x, y);
  }
  return colors;
}

std::string Corners(const Flushed& picture) { return Edges(picture, 0, picture.width - 1); }

// Checks after each test that no view, window or GL context is left. The test's own locals are
// destroyed before the fixture, so whatever still lives has leaked.
class CocoaRenderer : public testing::Test {
 protected:
  ~CocoaRenderer() override {
    // Lets work that is still waiting on the main loop finish before the objects are counted.
    platform::runMainLoop();
    for (const Kind kind : {Kind::kView, Kind::kWindow, Kind::kGlContext}) EXPECT_EQ(living(kind), 0);
  }

  // Returns once the renderer has drawn its first picture, which comes without any frame being
  // sent. The count is compared with an earlier one because the view may have been drawn into
  // before. EXPECT is used since ASSERT can't return from a function with a result.
  static std::unique_ptr<PlatformVideoRenderer> RendererFor(const View& view) {
    const int before = view.read().count;
    auto renderer = std::make_unique<VideoRenderMacCocoaImpl>(1, view.handle(), false);
    EXPECT_EQ(renderer->Init(), 0);
    EXPECT_TRUE(platform::runMainLoopUntil([&] { return view.read().count > before; }));
    return renderer;
  }

  static Flushed Show(VideoRenderCallback* channel, PaddedFrame frame, const View& view, int rotation = 0) {
    frame.set_rotation(rotation);
    // Read before the frame is sent, because the picture may be there before the wait begins.
    const int before = view.read().count;
    EXPECT_EQ(channel->RenderFrame(0, frame), 0);
    EXPECT_TRUE(platform::runMainLoopUntil([&] { return view.read().count > before; }));
    return view.read();
  }
};

TEST_F(CocoaRenderer, FitsFillsMirrorsAndTurns) {
  // A left greater than right asks for mirroring: the picture keeps its columns, but "rg" becomes
  // "gr".
  const RenderRect kMirrored = {.left = 1, .right = 0};
  // The frame is 640 by 480 and the view 640 by 360. Fitting scales by 360 / 480 = 0.75 to a width
  // of 480, which leaves 80 columns on each side: 80 to 559. Turned by 90 degrees it is 480 by
  // 640, scaled by 360 / 640 to a width of 270, hence 185 to 454.
  const struct {
    int mode;
    RenderRect rect;
    int rotation;
    int left, right;
    std::string edges;
  } kCases[] = {
      {kRenderModeFit, {}, 0, 80, 559, ".rg..bw."},        {kRenderModeFill, {}, 0, 0, 639, "|rg||bw|"},
      {kRenderModeFit, kMirrored, 0, 80, 559, ".gr..wb."}, {kRenderModeFit, {}, 90, 185, 454, ".br..wg."},
      {kRenderModeFit, {}, 180, 80, 559, ".wb..gr."},      {kRenderModeFill, {}, 270, 0, 639, "|gw||rb|"},
  };
  const View view(640, 360);
  const auto renderer = RendererFor(view);
  for (const auto& test : kCases) {
    VideoRenderCallback* const channel = renderer->AddIncomingRenderStream(7, 0, test.rect, test.mode);
    const Flushed shown = Show(channel, Quarters(640, 480), view, test.rotation);
    EXPECT_EQ(Edges(shown, test.left, test.right), test.edges);
    // The letters tell only on from off, so the first case also checks the exact colour, at a
    // point well inside the red quarter.
    if (&test == kCases) {
      const uint32_t red = shown.colorAt(200, 90);
      EXPECT_THAT((std::array{red >> 16, red >> 8 & 255, red & 255}),
                  testing::ElementsAre(testing::Ge(252), testing::Le(2), testing::Le(2)));
    }
    // Without this the next case would add stream 7 while it still exists.
    renderer->DeleteIncomingRenderStream(7);
  }
}

// The first corner is the top left on the screen: x and y run from -1 to 1, s and t are in the
// frame's pixels. Filling 640 by 360 from 640 by 480 drops 120 rows, 60 of them above.
TEST(TextureQuad, FillingCropsEquallyOnBothSides) {
  const auto top_left = [](PixelSize frame, int rotation, PixelSize view, int mode) {
    return PlaceFrame(frame, rotation, view, {}, mode)[0];
  };
  const auto is = [](float x, float y, float s, float t) {
    using testing::FloatNear;
    return testing::FieldsAre(FloatNear(x, 0.001), FloatNear(y, 0.001), FloatNear(s, 0.01),
                              FloatNear(t, 0.01));
  };
  EXPECT_THAT(top_left({640, 480}, 0, {640, 360}, kRenderModeFill), is(-1, 1, 0, 60));
  // The turned frame is 480 by 640 and is scaled by 4 / 3, so 270 of its 640 rows show and 185 are
  // cut at each end. The screen's top left is the frame's bottom left, hence t = 480.
  EXPECT_THAT(top_left({640, 480}, 90, {640, 360}, kRenderModeFill), is(-1, 1, 185, 480));
  // In these cases the adaptive mode crops for the narrower view, showing 576 of 640 columns, and
  // leaves bars in the wider one, where the picture takes 1600 of 1700 columns.
  EXPECT_THAT(top_left({640, 360}, 0, {1600, 1000}, kRenderModeAdaptive), is(-1, 1, 32, 0));
  EXPECT_THAT(top_left({640, 360}, 0, {1700, 900}, kRenderModeAdaptive), is(-16 / 17.0, 1, 0, 0));
  // An empty view must still give finite coordinates.
  EXPECT_THAT(top_left({640, 360}, 0, {0, 0}, kRenderModeFit), is(-1, 1, 0, 0));
}

// Doesn't use RendererFor, which would wait for the view. The frame is sent right after Init and
// must be kept until it can be drawn; the wait is for its content, as an empty picture may come
// first.
TEST_F(CocoaRenderer, ShowsAFrameThatCameBeforeTheViewWasInItsPlace) {
  const View view(64, 64);
  VideoRenderMacCocoaImpl renderer(1, view.handle(), false);
  ASSERT_EQ(renderer.Init(), 0);
  PaddedFrame frame = Quarters(32, 32);
  EXPECT_EQ(renderer.AddIncomingRenderStream(7, 0, {}, kRenderModeFit)->RenderFrame(7, frame), 0);
  EXPECT_TRUE(platform::runMainLoopUntil([&] { return Corners(view.read()) == "|rg||bw|"; }));
}

TEST_F(CocoaRenderer, LeavesItsLastPictureUntilTheViewIsEmptied) {
  const View view(64, 64);
  auto renderer = RendererFor(view);
  Show(renderer->AddIncomingRenderStream(7, 0, {}, kRenderModeFit), Quarters(32, 32), view);
  renderer.reset();
  EXPECT_EQ(Corners(view.read()), "|rg||bw|");
  // Needs no renderer: it blackens what the destroyed one left in the view.
  VideoRender::EmptyWindow(view.handle());
  EXPECT_EQ(Corners(view.read()), "|..||..|");
}

TEST_F(CocoaRenderer, FollowsTheViewsSizeAndTheFrames) {
  // Even a view without any area has to report pictures, or RendererFor and Show would fail here.
  View view(0, 0);
  const auto renderer = RendererFor(view);
  VideoRenderCallback* const channel = renderer->AddIncomingRenderStream(7, 0, {}, kRenderModeFit);
  Show(channel, Quarters(32, 32), view);
  view.resize(200, 100);

  PixelSize size;
  EXPECT_TRUE(channel->CheckViewSizeChanged(size.width, size.height));
  EXPECT_EQ(size, PixelSize({200, 100}));
  // A change is reported once, by the first call after it.
  EXPECT_FALSE(channel->CheckViewSizeChanged(size.width, size.height));
  // No new frame is sent, so the renderer must draw the last one again for the new size. A square
  // in 200 by 100 takes columns 50 to 149.
  EXPECT_TRUE(platform::runMainLoopUntil([&] { return Edges(view.read(), 50, 149) == ".rg..bw."; }));
  EXPECT_EQ(Corners(Show(channel, Quarters(64, 32), view)), "|rg||bw|");

  PaddedFrame too_wide(40000, 2, Level(0));
  EXPECT_EQ(channel->RenderFrame(7, too_wide), -1);
  // The frame must be refused again, not just at the first try, and the channel must still draw
  // the next good one.
  EXPECT_EQ(channel->RenderFrame(7, too_wide), -1);
  EXPECT_EQ(Corners(Show(channel, Quarters(64, 32), view)), "|rg||bw|");
}

TEST_F(CocoaRenderer, ALowerZOrderLiesOnTop) {
  const View view(64, 64);
  const auto renderer = RendererFor(view);
  const RenderRect kCorner = {0, 0, 0.25, 0.25};
  Show(renderer->AddIncomingRenderStream(1, 3, kCorner, kRenderModeFill), PaddedFrame(8, 8, Level(235)),
       view);
  // Stream 2 is added later and covers the whole view, yet the white corner of stream 1 stays
  // visible: the z order decides, not the order of adding.
  EXPECT_EQ(
      Corners(Show(renderer->AddIncomingRenderStream(2, 5, {}, kRenderModeFill), Quarters(32, 32), view)),
      "|wg||bw|");

  uint32_t z_order = 0;
  RenderRect rect;
  ASSERT_EQ(renderer->GetIncomingRenderStreamProperties(1, z_order, rect), 0);
  EXPECT_EQ(z_order, 3);
  EXPECT_EQ(rect, kCorner);
}

TEST_F(CocoaRenderer, HoldsItsViewAndLeavesItsChildForTheNext) {
  const View view(64, 64);
  for (int i = 0; i < 2; ++i) {
    const auto renderer = RendererFor(view);
    EXPECT_EQ(view.retainCount(), 2);
    // The second round must start black, though the first left its picture in the view.
    EXPECT_EQ(Corners(view.read()), "|..||..|");
    Show(renderer->AddIncomingRenderStream(7, 0, {}, kRenderModeFit), Quarters(32, 32), view);
  }
  EXPECT_EQ(view.retainCount(), 1);
  // The view and one child: the second renderer left no child of its own beside the first's.
  EXPECT_EQ(living(Kind::kView), 2);
  EXPECT_EQ(Corners(view.read()), "|rg||bw|");
}

// Whoever makes a renderer may own the call's sockets: the 200 ms that a view needs to get in its place are
// the renderer's own. A busy machine may hold up some, but not all.
TEST_F(CocoaRenderer, HoldsNobodyUp) {
  const View view(64, 64);
  // A list builds each renderer in place and keeps it alive, so no destruction falls within a
  // measured time.
  std::list<VideoRenderMacCocoaImpl> renderers;
  int64_t shortest_ms = 200;
  for (int i = 0; i < 15; ++i) {
    const int64_t begin_ms = TickTime::Milliseconds();
    renderers.emplace_back(1, view.handle(), false).Init();
    shortest_ms = std::min(shortest_ms, TickTime::Milliseconds() - begin_ms);
  }
  EXPECT_LT(shortest_ms, 200);
}

TEST_F(CocoaRenderer, GoesOnAfterAPauseAndInAnotherView) {
  const View first(64, 64);
  const View second(32, 32);
  const auto renderer = RendererFor(first);
  // This pointer is used to the end: a pause and a change of view must not invalidate the stream's
  // channel.
  VideoRenderCallback* const channel = renderer->AddIncomingRenderStream(7, 0, {}, kRenderModeFit);
  ASSERT_EQ(renderer->StopRender(), 0);
  ASSERT_EQ(renderer->StartRender(), 0);
  Show(channel, Quarters(32, 32), first);

  EXPECT_EQ(renderer->ChangeWindow(nullptr), -1);
  ASSERT_EQ(renderer->ChangeWindow(second.handle()), 0);
  ASSERT_TRUE(platform::runMainLoopUntil([&] { return second.read().count > 0; }));
  // The renderer must have let go of the old view.
  EXPECT_EQ(first.retainCount(), 1);
  EXPECT_EQ(Corners(Show(channel, Quarters(32, 32), second)), "|rg||bw|");
}

TEST_F(CocoaRenderer, FullScreenCoversTheMainDisplayAndGivesTheViewBack) {
  simulated_desktop::setDisplays({{.bounds = {{0, 0}, {160, 100}}}});
  const View view(64, 64);
  RendererFor(view);  // leaves a child
  int before = view.read().count;
  auto renderer = std::make_unique<VideoRenderMacCocoaImpl>(1, view.handle(), /*full_screen=*/true);
  ASSERT_EQ(renderer->Init(), 0);
  // In full screen the picture is in a window of its own, so reading the view wouldn't show it.
  const auto shown = [] { return simulated_views::readFrontWindow(); };
  ASSERT_TRUE(platform::runMainLoopUntil([&] { return shown().count > before; }));
  EXPECT_TRUE(simulated_desktop::isDisplayCaptured());
  EXPECT_EQ(view.subviewCount(), 0);

  PaddedFrame frame = Quarters(32, 32);
  before = shown().count;
  renderer->AddIncomingRenderStream(7, 0, {}, kRenderModeFit)->RenderFrame(7, frame);
  ASSERT_TRUE(platform::runMainLoopUntil([&] { return shown().count > before; }));
  // The square takes 100 of the display's 160 columns, so 30 stay black on each side.
  EXPECT_EQ(Edges(shown(), 30, 129), ".rg..bw.");

  renderer.reset();
  EXPECT_FALSE(simulated_desktop::isDisplayCaptured());
  // The child that was out of the view during full screen is back.
  EXPECT_EQ(view.subviewCount(), 1);
  simulated_desktop::reset();
}

TEST_F(CocoaRenderer, AModuleDrawsItsStreamWhileTheViewIsResized) {
  View view(64, 64);
  // Without a window, a module can be made but accepts no stream.
  EXPECT_EQ(VideoRender::CreateVideoRender(1, nullptr, false)->AddIncomingRenderStream(7, 0, {}, 0), nullptr);
  const auto module = VideoRender::CreateVideoRender(1, view.handle(), false);
  VideoRenderCallback* const stream = module->AddIncomingRenderStream(7, 0, {}, kRenderModeFill);
  ASSERT_EQ(module->StartRender(7), 0);
  int round = 0;
  EXPECT_TRUE(platform::runMainLoopUntil([&] {
    // Widens the view step by step from 65 to 94 while frames keep coming. The test passes once a
    // picture of the final width shows the whole frame.
    if (++round <= 30) view.resize(64 + round, 64);
    PaddedFrame frame = Quarters(32, 32);
    // The time is the current one, so that the frame is due at once.
    frame.set_render_time_ms(TickTime::Milliseconds());
    stream->RenderFrame(7, frame);
    const Flushed shown = view.read();
    return shown.width == 94 && Corners(shown) == "|rg||bw|";
  }));
}

}  // namespace
}  // namespace VoctaRTC
