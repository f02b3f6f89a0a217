// Without its name, `main` would need a return.
#pragma clang diagnostic ignored "-Wreturn-type"
#define main own_media
#include "examples/own_media/main.cc"
#undef main

#include <gtest/gtest.h>
#include <sys/mman.h>

#include "modules/video_render/external/video_frame_helper.h"
#include "testing/pictures/padded_frames.h"

namespace {

TEST(OwnMedia, WritesPicturesUprightAndWhole) {
  constexpr uint8_t kLight = 200, kDark = 50, kBar = 128;
  const struct {
    int width, height, rotation;
    uint8_t top_left, top, bottom_right;
  } kCases[] = {
      {640, 360, 0, kLight, kLight, kDark},  {640, 360, 180, kDark, kDark, kLight},
      {361, 641, 0, kBar, kLight, kBar},     {361, 641, 90, kDark, kLight, kLight},
      {361, 641, -90, kLight, kDark, kDark},
  };
  const int file = memfd_create("seen", 0);
  const std::string path = "/dev/fd/" + std::to_string(file);
  const auto written = [&](int x, int y) {
    uint8_t pixel = 0;
    EXPECT_EQ(pread(file, &pixel, 1, y * kWidth + x), 1);
    return pixel;
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.width << " turned by " << test.rotation);
    VoctaRTC::PaddedFrame frame(test.width, test.height,
                                [&](int, int y) { return y < test.height / 2 ? kLight : kDark; });
    VoctaRTC::VideoFrameHelper lent(frame);
    Pictures pictures("/dev/null", path.c_str());
    pictures.renderFrame(&lent, test.rotation, false);
    pictures.exchange();
    std::fflush(nullptr);
    EXPECT_EQ(written(20, 20), test.top_left);
    EXPECT_EQ(written(330, 20), test.top);
    EXPECT_EQ(written(620, 340), test.bottom_right);
  }
}

}  // namespace
