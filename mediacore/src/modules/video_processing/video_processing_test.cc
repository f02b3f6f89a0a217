#include "modules/video_processing/video_processing.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "testing/pictures/padded_frames.h"

namespace VoctaRTC {
namespace {

using testing::ElementsAre;
using Vpm = VideoProcessingModule;

FrameStats StatsOf(const I420VideoFrame& frame) {
  FrameStats stats;
  EXPECT_EQ(Vpm::GetFrameStats(&stats, frame), kVpmOk);
  return stats;
}

TEST(FrameStats, SamplesTheCoarserTheLargerTheFrame) {
  for (const auto& [width, height, samples] :
       {std::array{640, 480, 4800}, {352, 288, 6336}, {176, 144, 6336}, {20, 10, 200}}) {
    const FrameStats stats = StatsOf(PaddedFrame(width, height, Level(77)));
    EXPECT_EQ(stats.pixelCount, samples);
    EXPECT_EQ(stats.histogram[77], samples);
    EXPECT_EQ(stats.mean, 77);
  }
}

TEST(VideoProcessing, RefusesEmptyFramesAndInvalidStatistics) {
  const auto vpm = Vpm::Create(0);
  I420VideoFrame empty;
  PaddedFrame frame(8, 8, Level(9));
  I420VideoFrame* out = nullptr;
  FrameStats none;
  EXPECT_EQ(Vpm::GetFrameStats(&none, empty), -3);
  EXPECT_EQ(Vpm::Brighten(&empty, 1), -3);
  EXPECT_EQ(Vpm::ColorEnhancement(&empty), -1);
  EXPECT_EQ(vpm->Denoising(&empty), -1);
  EXPECT_EQ(vpm->Deflickering(&frame, &none), -1);
  EXPECT_EQ(vpm->BrightnessDetection(frame, none), -3);
  EXPECT_EQ(vpm->PreprocessFrame(empty, &out, 0, 8, 8), -3);
}

TEST(Brighten, StopsAtBlackAndWhite) {
  for (const auto& [delta, dark, light] : {std::array{20, 30, 255}, {-20, 0, 230}}) {
    PaddedFrame frame(2, 2, [](int x, int) { return x == 0 ? 10 : 250; });
    ASSERT_EQ(Vpm::Brighten(&frame, delta), kVpmOk);
    EXPECT_EQ(SampleAt(frame, kYPlane, 0, 1), dark);
    EXPECT_EQ(SampleAt(frame, kYPlane, 1, 1), light);
  }
}

TEST(ColorEnhancement, MovesPaleColoursOnly) {
  // Each component by the other: U is the column, V the row.
  PaddedFrame frame(
      512, 512, Level(0), [](int x, int) { return x; }, [](int, int y) { return y; });
  ASSERT_EQ(Vpm::ColorEnhancement(&frame), kVpmOk);
  const auto entry = [&](int component, int other) {
    EXPECT_EQ(SampleAt(frame, kVPlane, other, component), SampleAt(frame, kUPlane, component, other));
    return SampleAt(frame, kUPlane, component, other);
  };
  std::vector<int> at_neutral, of_160, of_64;
  for (int value : {0, 16, 32, 64, 96, 112, 120, 128, 136, 144, 160, 192, 224, 240, 255}) {
    at_neutral.push_back(entry(value, 128));
  }
  for (int other : {0, 64, 96, 128, 160, 192, 255}) {
    of_160.push_back(entry(160, other));
    of_64.push_back(entry(64, other));
  }
  EXPECT_THAT(at_neutral, ElementsAre(0, 16, 32, 62, 88, 108, 121, 127, 136, 149, 168, 193, 224, 240, 255));
  EXPECT_THAT(of_160, ElementsAre(160, 160, 164, 168, 164, 160, 160));
  EXPECT_THAT(of_64, ElementsAre(64, 64, 64, 62, 64, 64, 64));
}

TEST(BrightnessDetection, WarnsFromTheThirdFrameInARow) {
  const auto vpm = Vpm::Create(0);
  std::vector<int> warnings;
  for (int level : {30, 30, 30, 120, 30, 240, 240, 240, 120}) {
    const PaddedFrame frame(64, 48, [&](int x, int) { return level + x % 8; });
    warnings.push_back(vpm->BrightnessDetection(frame, StatsOf(frame)));
  }
  EXPECT_THAT(warnings, ElementsAre(0, 0, kDarkWarning, 0, 0, 0, 0, kBrightWarning, 0));
}

TEST(Denoising, SmoothsWhatStandsStillAndLeavesWhatChanges) {
  const auto vpm = Vpm::Create(0);
  std::mt19937 random(1);
  const auto roughness = [](const I420VideoFrame& frame) {
    int sum = 0;
    for (int i = 0; i < 32 * 32; ++i) sum += std::abs(SampleAt(frame, kYPlane, i % 32, i / 32) - 100);
    return sum;
  };
  for (int i = 0; i <= 30; ++i) {
    PaddedFrame frame(32, 32, [&](int, int) { return 95 + random() % 11; });
    const int before = roughness(frame);
    const int replaced = vpm->Denoising(&frame);
    if (i == 0) EXPECT_EQ(replaced, 0);
    if (i < 30) continue;
    EXPECT_EQ(replaced, 32 * 32);
    EXPECT_LT(roughness(frame), before / 2);
  }
  PaddedFrame cut(32, 32, Level(200));
  EXPECT_EQ(vpm->Denoising(&cut), 0);
  EXPECT_EQ(SampleAt(cut, kYPlane, 5, 5), 200);
}

// How far the mean luma swings in the third second of a scene under a lamp, filmed at 30 frames a second.
int SwingAfterDeflickering(double lamp_hz, uint32_t ticks_per_frame = 3000) {
  const auto vpm = Vpm::Create(0);
  std::vector<int> means;
  for (int i = 0; i < 90; ++i) {
    const int light = static_cast<int>(std::lround(24 * std::cos(2 * std::numbers::pi * lamp_hz * i / 30)));
    PaddedFrame frame(64, 32, [&](int x, int) { return 70 + x + light; });
    frame.set_timestamp(1 + i * ticks_per_frame);
    FrameStats stats = StatsOf(frame);
    EXPECT_EQ(vpm->Deflickering(&frame, &stats), kVpmOk);
    if (i >= 60) means.push_back(static_cast<int>(StatsOf(frame).mean));
  }
  return std::ranges::max(means) - std::ranges::min(means);
}

TEST(Deflickering, EvensOutTheBeatOfMainsPowerAlone) {
  EXPECT_LE(SwingAfterDeflickering(100), 2);
  EXPECT_GE(SwingAfterDeflickering(6), 40);
  EXPECT_GE(SwingAfterDeflickering(1), 40);
}

TEST(Deflickering, FramesWithoutTimeBetweenThemOrWithHoursDontFlicker) {
  EXPECT_EQ(SwingAfterDeflickering(100, 0), 36);
  EXPECT_EQ(SwingAfterDeflickering(100, 40'000'000), 36);
}

}  // namespace
}  // namespace VoctaRTC
