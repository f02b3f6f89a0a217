#include <gtest/gtest.h>

#include "testing/pictures/footage.h"
#include "testing/pictures/patterns.h"

namespace pictures {
namespace {

TEST(Pictures, NumberSurvivesCroppingAndScaling) {
  for (int number : {0, 1, 77, 4242, 65535}) {
    const Picture picture = MovingBox(640, 480, number);
    for (auto [width, height] : {std::pair{640, 480}, {1280, 720}, {160, 160}, {108, 192}, {112, 62}}) {
      EXPECT_EQ(ReadNumber(CropAndScale(picture, width, height)), number) << width << " x " << height;
    }
  }
  for (const Picture& other : {Flat(320, 180, 16), Flat(320, 180, 235), Noise(320, 180, 1), Picture()}) {
    EXPECT_EQ(ReadNumber(other), std::nullopt);
  }
}

TEST(Pictures, PsnrOfAnErrorOfOneInLuma) {
  EXPECT_NEAR(Psnr(Flat(64, 48, 100), Flat(32, 24, 101)), 49.89, 0.01);
}

TEST(Pictures, FootagePlaysToAndFro) {
  EXPECT_EQ(Footage::Short(160, 120).size(), 36);
  const Footage footage = Footage::Cockatoo(320, 180, 3);
  EXPECT_NE(footage[1], footage[2]);
  EXPECT_EQ(footage[3], footage[1]);
  EXPECT_EQ(footage[4], footage[0]);
}

}  // namespace
}  // namespace pictures
