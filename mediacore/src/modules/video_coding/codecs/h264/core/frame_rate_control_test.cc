/*
 * Drives FrameRateControl with a made-up clock and checks how many pictures get through, which
 * frame rate it arrives at and which size it asks for. Each test feeds runs of evenly spaced
 * pictures through Offer, and the control's state carries over from one run to the next. Pictures
 * that limit_frames skips never reach FrameRate_Resolution_Control.
 */
#include "modules/video_coding/codecs/h264/core/frame_rate_control.h"

#include <gtest/gtest.h>

#include <utility>

namespace VoctaRTC {
namespace {

class FrameRateControlTest : public ::testing::Test {
 protected:
  // Returns how many were coded.
  int Offer(int pictures, int interval_ms, float qp) {
    int coded = 0;
    for (int i = 0; i < pictures; ++i) {
      if (control_.limit_frames(now_ms_ += interval_ms, false)) continue;
      control_.FrameRate_Resolution_Control(false, qp, 300);
      // Keeps the last real request, which a later kKeepResolution doesn't erase.
      if (config_.resolution_request != kKeepResolution) request_ = config_.resolution_request;
      ++coded;
    }
    return coded;
  }

  config_t config_ = {.control_mode = kControlBoth, .frame_rate = 15, .min_frame_rate = 9};
  FrameRateControl control_{config_};
  // Starts 3 seconds before the 32-bit clock wraps, so longer runs cross 0.
  uint32_t now_ms_ = UINT32_MAX - 3000;
  int32_t request_ = kKeepResolution;
};

TEST_F(FrameRateControlTest, ThinsPicturesOutToTheFrameRate) {
  // Ten seconds each. Every second may have one or two pictures too many.
  EXPECT_NEAR(Offer(300, 33, 27), 160, 10);
  EXPECT_NEAR(Offer(200, 50, 27), 160, 10);
  // 67 ms apart is 14.9 pictures a second, just under the 15 allowed, so none is skipped.
  EXPECT_EQ(Offer(100, 67, 27), 100);
  EXPECT_TRUE(control_.limit_frames(now_ms_ + 1, /*forced=*/false));
  EXPECT_FALSE(control_.limit_frames(now_ms_ + 2, /*forced=*/true));
}

TEST_F(FrameRateControlTest, FollowsASlowCamera) {
  Offer(40, 100, 20);
  // 10 pictures a second are more than a fifth below 15, so the rate follows the camera.
  EXPECT_EQ(control_.fps_numerator(), 11);
  Offer(60, 66, 20);
  EXPECT_EQ(control_.fps_numerator(), 15);
}

TEST_F(FrameRateControlTest, CodesEveryPictureAfterAPause) {
  Offer(40, 67, 20);
  for (const int pause_ms : {300, 1200, 5000}) {
    EXPECT_EQ(Offer(1, pause_ms, 20), 1);
    EXPECT_EQ(Offer(40, 67, 20), 40) << pause_ms;
  }
}

TEST_F(FrameRateControlTest, GivesUpTheFrameRateFirstAndThenTheSize) {
  Offer(8, 67, 41);
  EXPECT_EQ(control_.fps_numerator(), 13);
  Offer(200, 67, 41);
  EXPECT_EQ(control_.fps_numerator(), 9);
  EXPECT_EQ(request_, kKeepResolution);
  Offer(60, 67, 41);
  EXPECT_EQ(request_, kLowerResolution);

  Offer(200, 67, 20);
  EXPECT_EQ(control_.fps_numerator(), 15);
  EXPECT_EQ(request_, kRaiseResolution);
}

TEST_F(FrameRateControlTest, TheOtherModesLeaveOneOfThemAlone) {
  config_.control_mode = kControlResolution;
  Offer(160, 67, 41);
  EXPECT_EQ(control_.fps_numerator(), 15);
  EXPECT_EQ(std::exchange(request_, kKeepResolution), kLowerResolution);

  config_.control_mode = kControlFrameRate;
  Offer(60, 67, 41);
  EXPECT_EQ(control_.fps_numerator(), 9);
  EXPECT_EQ(request_, kKeepResolution);
  control_.i_resolution_hint = kRaiseResolution;
  // At 9 a second a picture is due every 111 ms, so some of these may be skipped; the hint needs a
  // coded one to be passed on.
  Offer(3, 67, 41);
  EXPECT_EQ(request_, kRaiseResolution);
}

}  // namespace
}  // namespace VoctaRTC
