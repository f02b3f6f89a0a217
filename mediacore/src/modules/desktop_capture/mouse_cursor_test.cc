#include "modules/desktop_capture/desktop_and_cursor_composer.h"
#include "modules/desktop_capture/screen_capturer.h"
#include "modules/desktop_capture/test_desktop.h"

namespace VoctaRTC {
namespace {

using namespace simulated_desktop;
using testing::ElementsAre;
using Pointer = DesktopTest;

// 16 x 16 pixels, 0xAARRGGBB each.
Cursor Square(uint32_t color, CGPoint hot_spot = {2, 2}) {
  Cursor cursor = {16, 16, hot_spot, std::vector<uint8_t>(16 * 16 * 4)};
  flat(color)({cursor.pixels.data(), 16, 16, 16 * 4});
  return cursor;
}

struct Observer final : MouseCursorMonitor::Callback, ScreenCapturer::MouseShapeObserver {
  void OnMouseCursor(std::unique_ptr<MouseCursor> cursor) override { hot_spots.push_back(cursor->hotspot); }
  void OnCursorShapeChanged(std::unique_ptr<MouseCursorShape> shape) override {
    hot_spots.push_back(shape->hotspot);
  }
  void OnMouseCursorPosition(MouseCursorMonitor::CursorState state, DesktopVector at) override {
    pointer = {state == MouseCursorMonitor::kInside, at.x, at.y};
  }

  std::vector<DesktopVector> hot_spots;
  std::tuple<bool, int, int> pointer;
};

TEST_F(Pointer, ItsPictureIsReportedWhenItChanges) {
  Observer of_monitor, of_screen;
  const auto monitor = MouseCursorMonitor::CreateForScreen({});
  monitor->Init(&of_monitor, MouseCursorMonitor::kShapeOnly);
  const auto screen = Started(ScreenCapturer::Create());
  screen->SetMouseShapeObserver(&of_screen);
  for (const Cursor& cursor :
       {Cursor(), Square(kRed), Square(kRed), Square(kWhite), Square(kWhite, {20.5, -1})}) {
    setCursor(cursor);
    monitor->Capture();
    Capture(*screen);
  }
  EXPECT_EQ(of_monitor.hot_spots, std::vector<DesktopVector>({{2, 2}, {2, 2}, {16, 0}}));
  EXPECT_EQ(of_screen.hot_spots, std::vector<DesktopVector>({{2, 2}, {2, 2}, {20, -1}}));
}

TEST_F(Pointer, IsInsideAWindowWhereNoOtherCoversIt) {
  openWindow({.id = 1, .bounds = {{0, 0}, {99, 99}}});
  openWindow({.id = 2, .bounds = {{10, 10}, {20, 20}}});
  openWindow({.id = 3, .bounds = {{25, 25}, {20, 20}}});
  openWindow({.id = 4, .title = "Dock", .bounds = {{0, 0}, {99, 99}}});
  Observer observer;
  const auto monitor = MouseCursorMonitor::CreateForWindow({}, 2);
  monitor->Init(&observer, MouseCursorMonitor::kShapeAndPosition);
  const auto seen_at = [&](double x, double y) {
    movePointer({x, y});
    monitor->Capture();
    return observer.pointer;
  };
  EXPECT_EQ(seen_at(12.7, 13), std::tuple(true, 2, 3));
  EXPECT_EQ(seen_at(5, 13), std::tuple(false, -5, 3));
  EXPECT_EQ(seen_at(26, 26), std::tuple(false, -1, -1));
  closeWindow(2);
  EXPECT_EQ(seen_at(200, 13), std::tuple(false, -1, -1));
}

TEST_F(Pointer, IsPaintedIntoTheFramesWithoutATrail) {
  draw(1, flat(kWhite));
  DesktopAndCursorComposer composer(ScreenCapturer::Create(), MouseCursorMonitor::CreateForScreen({}));
  composer.Start(this);
  const auto painted_at = [&](double x, double y) {
    movePointer({x, y});
    const auto frame = Capture(composer);
    DesktopRegion painted;
    for (int i = 0; i < 40 * 30; ++i) {
      if (ColorAt(*frame, i % 40, i / 40) != kWhite)
        painted.AddRect(DesktopRect::MakeXYWH(i % 40, i / 40, 1, 1));
    }
    return RectsOf(painted);
  };
  setCursor(Square(kRed));
  EXPECT_THAT(painted_at(5, 5), ElementsAre(DesktopRect{3, 3, 19, 19}));
  EXPECT_THAT(painted_at(-10, -10), ElementsAre(DesktopRect{0, 0, 4, 4}));
  EXPECT_THAT(painted_at(100, 5), ElementsAre());

  setCursor(Square(0x80102030));
  movePointer({5, 5});
  EXPECT_EQ(ColorAt(*Capture(composer), 3, 3), 0xFF102030 + 0x7F7F7F);
}

}  // namespace
}  // namespace VoctaRTC
