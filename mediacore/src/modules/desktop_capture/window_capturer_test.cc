/*
 * Checks the window capturer against simulated windows: which window it pictures, when it gives
 * null instead, and which windows it lists.
 */
#include "modules/desktop_capture/window_capturer.h"

#include "modules/desktop_capture/test_desktop.h"

namespace VoctaRTC {
namespace {

using namespace simulated_desktop;
using Windows = DesktopTest;

TEST_F(Windows, GivesTheSelectedWindowUntilItCloses) {
  openWindow({.id = 5, .bounds = {{10, 10}, {801, 601}}});
  drawWindow(5, [](const Canvas& canvas) { flat(kRed)({canvas.at(800, 600), 1, 1, canvas.stride}); });
  const auto capturer = Started(WindowCapturer::Create());
  EXPECT_EQ(Capture(*capturer), nullptr);
  EXPECT_TRUE(capturer->SelectWindow(5));
  // A failed selection must leave window 5 selected, which the next capture shows.
  EXPECT_FALSE(capturer->SelectWindow(6));

  const auto frame = Capture(*capturer);
  ASSERT_EQ(frame->size(), DesktopSize({801, 601}));
  // Four bytes for each of 801 pixels, without padding.
  EXPECT_EQ(frame->stride(), 3204);
  EXPECT_EQ(ColorAt(*frame, 800, 600), kRed);
  EXPECT_EQ(ColorAt(*frame, 799, 600), kBlack);
  EXPECT_EQ(capturer->GetFrameHeight(), 601);

  openWindow({.id = 5, .bounds = {{0, 0}, {8, 8}}, .bitsPerPixel = 16});
  // The window exists again under the same id, but its 16 bits per pixel give no picture.
  EXPECT_EQ(Capture(*capturer), nullptr);
  closeWindow(5);
  EXPECT_EQ(Capture(*capturer), nullptr);
  EXPECT_EQ(capturer->GetFrameWidth(), -1);
}

TEST_F(Windows, ListsTheApplicationsWindowsThatHaveATitle) {
  openWindow({.id = 1, .title = "Behind"});
  openWindow({.id = 2, .title = ""});
  openWindow({.id = 3});
  openWindow({.id = 4, .title = "Menu", .layer = 24});
  openWindow({.id = 5, .title = "Hidden", .isOnScreen = false});
  openWindow({.id = 6, .title = "Broken \xFF"});
  openWindow({.id = 7, .title = "Résumé 🎥"});
  WindowCapturer::WindowList list;
  ASSERT_TRUE(WindowCapturer::Create()->GetWindowList(&list));
  // Window 7 was opened last and is in front. The others drop out for an empty or unset title,
  // their layer, being off the screen, or a title that isn't valid UTF-8.
  EXPECT_EQ(list, WindowCapturer::WindowList({{7, "Résumé 🎥"}, {1, "Behind"}}));
}

}  // namespace
}  // namespace VoctaRTC
