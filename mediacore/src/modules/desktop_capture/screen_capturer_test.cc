/*
 * Drives the screen capturer over a simulated desktop: tests lay out displays, draw or move
 * pixels, capture, and compare the frame's pixels, size and updated region with what was drawn.
 * The simulated kernel release and the display's OpenGL support decide which capture method runs.
 * A capturer has to be started before its first capture. As its two buffers take turns, the order
 * of draws and captures matters to what a test proves.
 */
#include "modules/desktop_capture/screen_capturer.h"

#include <atomic>
#include <future>
#include <random>
#include <thread>

#include "modules/desktop_capture/mac/opengl_screen_copier.h"
#include "modules/desktop_capture/mac/system_cursor.h"
#include "modules/desktop_capture/test_desktop.h"
#include "modules/desktop_capture/window_capturer.h"

namespace VoctaRTC {
namespace {

using namespace simulated_desktop;
using testing::ElementsAre;
using Rect = DesktopRect;
using Screen = DesktopTest;

constexpr char kSnowLeopard[] = "10.8.0";

void ExpectShowsMainDisplay(const DesktopFrame& frame) {
  // An empty rectangle at the corner gives the pixels without damaging them.
  draw(CGMainDisplayID(), {}, [&](const Canvas& screen) {
    for (int y = 0; y < frame.size().height; ++y) {
      // Rows are compared one by one because the two strides can differ, even in sign. A failed
      // ASSERT leaves only this lambda, so the first bad row is reported and the calling test goes
      // on.
      ASSERT_EQ(std::memcmp(frame.PixelAt({0, y}), screen.at(0, y), 4 * frame.size().width), 0)
          << "row " << y;
    }
  });
}

TEST_F(Screen, AllThreeMethodsGiveTheUprightPictureAfterEachChange) {
  const struct {
    const char* kernel;
    bool has_opengl;
    bool is_inverted;
  } kMethods[] = {{"", true, false}, {kSnowLeopard, true, true}, {kSnowLeopard, false, false}};
  for (const auto& method : kMethods) {
    host::simulateKernelRelease(method.kernel);
    setDisplays({{.bounds = {{0, 0}, {40, 30}}, .hasOpenGl = method.has_opengl}});
    const auto capturer = Started(ScreenCapturer::Create());
    // The fixed seed gives each method the same series of changes.
    std::mt19937 random(1);
    for (int i = 0; i < 20; ++i) {
      // The left edge reaches 29, so a rectangle 12 wide can end at 41, one pixel past the
      // display.
      const CGRect place = {{double(random() % 30), double(random() % 20)}, {12, 7}};
      // Of four rounds two draw, one moves and one changes nothing. The idle round matters too:
      // its capture goes to the other buffer, which must still be given the change that the
      // previous capture saw.
      if (i % 4 < 2) draw(1, place, flat(kBlack | random()));
      if (i % 4 == 2) move(1, place, {3, 2});
      // As in the engine, on another thread than the capturer's maker.
      const auto frame = std::async(std::launch::async, [&] { return Capture(*capturer); }).get();
      // A negative stride means that the rows lie bottom-up in memory; PixelAt hides that from the
      // comparison.
      ASSERT_EQ(frame->stride() < 0, method.is_inverted);
      ExpectShowsMainDisplay(*frame);
    }
  }
}

// Without the pixel buffer the copier has to read straight into the frame. Its rows come out
// bottom-up, hence the inverted wrapper before the comparison.
TEST_F(Screen, OpenGlAlsoReadsWithoutItsBuffer) {
  draw(1, {{2, 3}, {5, 5}}, flat(kRed));
  const auto copier = OpenGlScreenCopier::Create({40, 30}, *LegacyDisplayFunctions::Load());
  copier->ReleasePixelBuffer();
  auto frame = std::make_unique<BasicDesktopFrame>(DesktopSize{40, 30});
  copier->Copy({}, nullptr, *frame);
  ExpectShowsMainDisplay(InvertedDesktopFrame(std::move(frame)));
}

TEST_F(Screen, ReportsWhatWasDamagedInPixels) {
  setDisplays({{.bounds = {{0, 0}, {40, 30}}, .scale = 2}});
  const auto capturer = Started(ScreenCapturer::Create());
  const auto updated = [&] { return RectsOf(Capture(*capturer)->updated_region()); };
  EXPECT_THAT(updated(), ElementsAre(Rect{0, 0, 80, 60}));
  EXPECT_THAT(updated(), ElementsAre());
  draw(1, {{10.5, 10.5}, {1, 1}}, flat(kRed));
  // At scale 2 the point 10.5 is pixel 21, and one point covers two pixels, which gives 21 to 23.
  EXPECT_THAT(updated(), ElementsAre(Rect{21, 21, 23, 23}));
  move(1, {{0, 0}, {5, 5}}, {10, 0});
  // Only the destination of a move counts as damaged: points 10 to 15 across become pixels 20 to
  // 30.
  EXPECT_THAT(updated(), ElementsAre(Rect{20, 0, 30, 10}));
  EXPECT_EQ(Capture(*capturer)->dpi(), DesktopVector({192, 192}));
}

TEST_F(Screen, UsesTwoBuffersInTurnsAndKeepsTheDisplayAwake) {
  auto capturer = Started(ScreenCapturer::Create());
  EXPECT_EQ(platform::living(platform::Kind::kPowerAssertion), 2);
  const auto first = Capture(*capturer);
  draw(1, flat(kRed));
  const auto second = Capture(*capturer);
  // This has to be checked before the third capture, which writes into the first frame's buffer
  // again.
  EXPECT_EQ(ColorAt(*first, 0, 0), kBlack);
  EXPECT_EQ(Capture(*capturer)->data(), first->data());
  EXPECT_TRUE(second->IsShared());
  capturer.reset();
  // With the capturer gone the frame is the sole owner of its pixels, which stay readable.
  EXPECT_FALSE(second->IsShared());
  EXPECT_EQ(ColorAt(*second, 0, 0), kRed);
}

TEST_F(Screen, JoinsTheDisplaysThatHaveTheFirstOnesScale) {
  for (const char* kernel : {"", kSnowLeopard}) {
    host::simulateKernelRelease(kernel);
    setDisplays({{.id = 1, .bounds = {{0, 0}, {40, 30}}},
                 {.id = 2, .bounds = {{-20, -5}, {20, 10}}},
                 {.id = 3, .bounds = {{40, 0}, {10, 10}}, .givesImages = false},
                 {.id = 4, .bounds = {{50, 0}, {99, 99}}, .scale = 2}});
    const auto capturer = Started(ScreenCapturer::Create());
    Capture(*capturer);
    draw(1, flat(kWhite));
    draw(2, flat(kRed));
    draw(3, flat(kRed));
    const auto frame = Capture(*capturer);
    // The joined displays span -20 to 50 across and -5 to 30 down, so 70 by 35. The fourth has
    // another scale and doesn't count; the third counts for the size although it gives no image.
    ASSERT_EQ(frame->size(), DesktopSize({70, 35}));
    // Display 1 begins at (20, 5) in the frame and ends at (59, 34). (19, 9) is the last pixel of
    // display 2, (19, 10) lies in the gap below it, and (60, 5) belongs to the display without
    // images; the last two stay 0.
    EXPECT_THAT((std::array{ColorAt(*frame, 0, 0), ColorAt(*frame, 19, 9), ColorAt(*frame, 19, 10),
                            ColorAt(*frame, 20, 5), ColorAt(*frame, 59, 34), ColorAt(*frame, 60, 5)}),
                ElementsAre(kRed, kRed, 0, kWhite, kWhite, 0));
  }
}

TEST_F(Screen, ACaptureWaitsForTheEndOfAReconfiguration) {
  const auto capturer = Started(ScreenCapturer::Create());
  Capture(*capturer);
  // Declared outside the callback because the destructor of a future from std::async waits for its
  // task. Inside, it would wait for a capture that can't end before the callback does.
  std::future<std::unique_ptr<DesktopFrame>> frame;
  setDisplays({{.id = 1, .bounds = {{0, 0}, {20, 10}}}, {.id = 2, .bounds = {{20, 0}, {8, 10}}}}, [&] {
    frame = std::async(std::launch::async, [&] { return Capture(*capturer); });
    // A capture that waits as it should times out however slow the machine is, so this can't fail
    // by chance.
    EXPECT_EQ(frame.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  });
  EXPECT_THAT(RectsOf(frame.get()->updated_region()), ElementsAre(Rect{0, 0, 28, 10}));
  EXPECT_EQ(capturer->GetFrameWidth(), 28);
  draw(2, flat(kRed));
  EXPECT_EQ(ColorAt(*Capture(*capturer), 27, 9), kRed);
}

TEST_F(Screen, BearsChangesFromAnotherThreadAndNoDisplayAtAll) {
  const auto capturer = Started(ScreenCapturer::Create());
  std::atomic<bool> done = false;
  std::thread server([&] {
    for (int i = 0; i < 50; ++i) {
      // Even rounds have no display and odd ones have one. The last round, 49, leaves a display 59
      // wide, whose last column is the 58 checked at the end.
      setDisplays(std::vector<Display>(i % 2, {.bounds = {{0, 0}, {10.0 + i, 10}}}));
      draw(1, flat(kRed));
    }
    done = true;
  });
  while (!done) EXPECT_NE(Capture(*capturer), nullptr);
  server.join();
  EXPECT_EQ(ColorAt(*Capture(*capturer), 58, 9), kRed);
}

TEST_F(Screen, BearsImagesWithoutPixels) {
  openWindow({.id = 5, .bounds = {{0, 0}, {8, 8}}});
  setCursor({.width = 8, .height = 8, .pixels = std::vector<uint8_t>(4 * 8 * 8)});
  const auto screen = Started(ScreenCapturer::Create());
  const auto window = Started(WindowCapturer::Create());
  ASSERT_TRUE(window->SelectWindow(5));
  // Shows that the cursor can be read beforehand, so that the failure below is due to the refused
  // pixels.
  ASSERT_TRUE(CurrentSystemCursor());
  refusePixels(true);
  EXPECT_NE(Capture(*screen), nullptr);
  EXPECT_EQ(Capture(*window), nullptr);
  EXPECT_FALSE(CurrentSystemCursor());
}

TEST_F(Screen, IsNotMadeWithoutCallbacksOrTheOldFunctions) {
  host::simulateMissingFunction("CGLSetFullScreen");
  EXPECT_NE(ScreenCapturer::Create(), nullptr);
  host::simulateKernelRelease(kSnowLeopard);
  EXPECT_EQ(ScreenCapturer::Create(), nullptr);
  // The function is still missing here. Going back to the other release rules that out as the
  // cause of the last null.
  host::simulateKernelRelease("");
  refuseCallbacks(true);
  EXPECT_EQ(ScreenCapturer::Create(), nullptr);
}

}  // namespace
}  // namespace VoctaRTC
