// What a mute, also by the role, means to the others and to the statistics, in whole calls on a clock that
// the tests move.

#include <gmock/gmock.h>

#include "testing/clocked_call/clocked_call.h"

namespace vocta::rtc::testing {
namespace {

using ::testing::Each;
using ::testing::IsEmpty;
using ::testing::Le;
using ::testing::Not;

class MutedCallTest : public ::testing::Test {
 protected:
  void joinBoth() {
    for (ClockedClient* client : {&ann, &bob}) {
      client->join();
      client->call().signals().peerAudioTransportStats.connect(
          &slots, [this](uint32_t, const PeerNetStat& stat) { losses.push_back(stat.loss); });
    }
  }

  ClockedCall world;
  ClockedClient& ann = world.addClient(1);
  ClockedClient& bob = world.addClient(2);
  std::vector<int> losses;
  SlotOwner slots;
};

TEST_F(MutedCallTest, WhatIsMutedIsNotLost) {
  joinBoth();
  const std::pair<const char*, const char*> kMutes[] = {
      {R"({"rtc.audio.mute_me": true})", R"({"rtc.audio.mute_me": false})"},
      {R"({"rtc.audio.mute_peers": true})", R"({"rtc.audio.mute_peers": false})"},
      {R"({"rtc.audio.mute_peer": {"uid": 2, "mute": true}})",
       R"({"rtc.audio.mute_peer": {"uid": 2, "mute": false}})"},
  };
  for (const auto& [mute, unmute] : kMutes) {
    world.run(10'000);
    ann.set(mute);
    world.run(6000);
    ann.set(unmute);
    losses.clear();
    world.run(15'000);
    EXPECT_THAT(losses, Not(IsEmpty())) << mute;
    EXPECT_THAT(losses, Each(Le(1))) << mute;
  }
}

// In a large channel nobody says that he is there but by his voice.
TEST_F(MutedCallTest, ThoseWhoAreNotListenedToAreStillHere) {
  bob.set(R"({"rtc.client_type": 3})");
  joinBoth();
  world.run(1000);
  ann.set(R"({"rtc.audio.mute_peers": true})");
  world.run(25'000);
  EXPECT_TRUE(ann.call().peerManager()->hasPeer(2));
  bob.speaks = false;
  world.run(25'000);
  EXPECT_FALSE(ann.call().peerManager()->hasPeer(2));
}

TEST_F(MutedCallTest, AGuestWhoStepsUpAgainIsHeardAtOnce) {
  for (ClockedClient* client : {&ann, &bob})
    client->set(R"({"rtc.channel_profile": 1, "rtc.client_role": [1, ""]})");
  joinBoth();
  world.run(1000);
  bob.set(R"({"rtc.client_role": [2, ""]})");
  ASSERT_TRUE(world.runUntil([&] { return !ann.call().peerManager()->hasPeer(2); }, 5000));
  bob.set(R"({"rtc.client_role": [1, ""]})");
  ann.media = {};
  world.run(100);
  EXPECT_THAT(ann.media.audio, Not(IsEmpty()));
}

}  // namespace
}  // namespace vocta::rtc::testing
