/*
 * Feeds the meter frames with a single nonzero sample and checks when the level moves and how it
 * decays.
 */
#include "modules/audio_device/audio_level.h"

#include <gtest/gtest.h>

namespace VoctaRTC {
namespace {

TEST(AudioLevelTest, MovesEvery11thFrameAndFallsInSteps) {
  AudioLevel level;
  AudioFrame frame;
  frame.samples_per_channel_ = 160;
  const auto add = [&](int16_t sample, int frames) {
    frame.data_[100] = sample;
    for (int i = 0; i < frames; ++i) level.ComputeLevel(frame);
  };
  // The lowest sample has no positive counterpart in 16 bits, so its peak is expected as 32767.
  add(-32768, 1);
  add(0, 9);
  EXPECT_EQ(level.Level(), 0);
  add(0, 1);
  EXPECT_EQ(level.Level(), 9);
  EXPECT_EQ(level.LevelFullRange(), 32767);

  struct Step {
    int level, full_range;
  };
  // Each full range is the one before divided by 4 and rounded down: 32767, 8191, 2047, 511, 127.
  for (const Step& step : {Step{5, 8191}, {2, 2047}, {1, 511}, {0, 127}}) {
    add(0, 11);
    EXPECT_EQ(level.Level(), step.level);
    EXPECT_EQ(level.LevelFullRange(), step.full_range);
  }
  add(5000, 11);
  level.Clear();
  EXPECT_EQ(level.LevelFullRange(), 0);
}

}  // namespace
}  // namespace VoctaRTC
