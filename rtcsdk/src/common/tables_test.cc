#include <gtest/gtest.h>

#include "common/errors.h"
#include "common/video_profiles.h"

namespace vocta::rtc {
namespace {

TEST(ErrorsTest, KnowsTheTextOfAPositiveCode) {
  EXPECT_STREQ(getErrorDescription(0), "no error");
  EXPECT_STREQ(getErrorDescription(1021), "audio recording device is malfunctioning");
  for (int code : {-2, 19, 113}) EXPECT_STREQ(getErrorDescription(code), "");
}

TEST(VideoProfilesTest, LooksUpAndSwaps) {
  const auto profile = lookupVideoProfile(JsonValue(), 30, true);
  ASSERT_TRUE(profile);
  EXPECT_EQ(profile->width, 360);
  EXPECT_EQ(profile->height, 640);
  EXPECT_EQ(profile->frameRate, 15);
  EXPECT_EQ(profile->bitrateKbps, 400);
  EXPECT_FALSE(lookupVideoProfile(JsonValue(), 31, false));
}

TEST(VideoProfilesTest, TheMediaEnginesProfileMaySetTheBitrate) {
  const struct {
    const char* engineProfile;
    int bitrate;
  } cases[] = {
      {R"({"audioEngine": {"zelapp": true, "maxBitRateSupported": 900000}})", 900},
      {R"({"audioEngine": {"zelapp": true, "maxBitRateSupported": 0}})", 400},
      {R"({"audioEngine": {"maxBitRateSupported": 900000}})", 400},
      {"", 400},
  };
  for (const auto& [engineProfile, bitrate] : cases) {
    EXPECT_EQ(lookupVideoProfile(JsonValue(engineProfile), 30, false)->bitrateKbps, bitrate) << engineProfile;
  }
}

TEST(VideoProfilesTest, OneCustomProfileForTheProcess) {
  EXPECT_EQ(lookupVideoProfile(JsonValue(), kCustomVideoProfile, false)->width, 0);
  setCustomVideoProfile(800, 600, 25, 40000);
  const auto custom = lookupVideoProfile(JsonValue(), kCustomVideoProfile, false);
  EXPECT_EQ(custom->width, 800);
  EXPECT_EQ(custom->frameRate, 25);
  EXPECT_EQ(custom->bitrateKbps, 32767);
}

}  // namespace
}  // namespace vocta::rtc
