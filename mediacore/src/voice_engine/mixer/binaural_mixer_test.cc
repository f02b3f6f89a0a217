#include "voice_engine/mixer/binaural_mixer.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "voice_engine/mixer/test_frames.h"

namespace VoctaRTC {
namespace {

// Which ear hears a user better.
char SideOf(BinauralMixer& mixer, uint32_t uid) {
  AudioFrame frame = ToneFrame(400, 1000);
  mixer.Begin(16000);
  mixer.Mix(uid, frame);
  mixer.ReturnMixedFrame(frame);
  const int left = frame.data_[20];
  const int right = frame.data_[21];
  return left == right ? 'C' : left > right ? 'L' : 'R';
}

TEST(BinauralMixerTest, SeparatesThoseWhoStay) {
  BinauralMixer mixer;
  const auto sides = [&](const std::set<uint32_t>& users) {
    std::string sides;
    for (const uint32_t uid : users) sides += SideOf(mixer, uid);
    return sides;
  };
  mixer.AddUser(1);
  EXPECT_EQ(sides({1}), "C");
  for (const uint32_t uid : {2, 3, 4}) mixer.AddUser(uid);
  EXPECT_EQ(sides({1, 2, 3, 4}), "LRCC");

  mixer.RemoveUser(1);
  for (int i = 0; i < 999; ++i) mixer.Rearrange();
  EXPECT_EQ(sides({2, 3, 4}), "RCC");
  mixer.Rearrange();
  EXPECT_EQ(sides({2, 3, 4}), "RCL");

  mixer.RemoveUser(2);
  mixer.Rearrange();
  EXPECT_EQ(sides({3, 4}), "LR");
}

}  // namespace
}  // namespace VoctaRTC
