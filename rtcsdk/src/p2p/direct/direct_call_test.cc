// Real clients, a relay and an ICE server with its NAT, on a clock that the tests move.

#include <gmock/gmock.h>

#include "network/network_monitor.h"
#include "p2p/direct/p2p_transport.h"
#include "testing/clocked_call/clocked_call.h"

namespace vocta::rtc::testing {
namespace {

using ::testing::Contains;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::IsEmpty;

// `world` is declared before `ann` and `bob`, because add() uses it while they are initialised.
// Clients made with add() know the ICE server and send video; those from world.addClient() get
// neither setting here.
class DirectCallTest : public ::testing::Test {
 protected:
  ClockedClient& add(uint32_t uid) {
    ClockedClient& client = world.addClient(uid);
    client.set(world.ice.clientParameters());
    client.set(R"({"rtc.video.enabled": true})");
    client.sendsVideo = true;
    return client;
  }
  // Ann is alone for a second, then both have three seconds to open the path, so four seconds have
  // passed when this returns.
  void joinBoth() {
    ann.join();
    world.run(1000);
    bob.join();
    world.run(3000);
  }
  // Returns the way of the video that Ann and Bob get from each other in the next second.
  std::string way() {
    // The relay's count of video packets is compared over one second, so a single relayed packet
    // gives "relay". Each side sends about 50 packets a second; fewer than 45 on either side is
    // "lost". Each call moves the clock by a second, which the timing of the tests has to include.
    const int relayed = world.servers.received(kMediaService, VosVideoPacket::kMessageUri);
    ann.media = bob.media = {};
    world.run(1000);
    if (ann.media.video.size() < 45 || bob.media.video.size() < 45) return "lost";
    return relayed == world.servers.received(kMediaService, VosVideoPacket::kMessageUri) ? "direct" : "relay";
  }
  std::vector<int> stunCodes() {
    std::vector<int> codes;
    for (const ReportItem& item : world.collector.items(1019)) codes.push_back(item.pelkoP2PStunStat.code);
    return codes;
  }

  ClockedCall world;
  ClockedClient& ann = add(1);
  ClockedClient& bob = add(2);
};

// Speech still makes 50 packets a second from each of the two, so the relay counts 100 in the
// second that way() takes. The order of the report uris is part of what is checked.
TEST_F(DirectCallTest, VideoTakesThePathThroughARestrictedNatAndSpeechStaysOnTheRelay) {
  joinBoth();
  const int speech = world.servers.received(kMediaService, VosAudioPacket::kMessageUri);
  EXPECT_EQ(way(), "direct");
  EXPECT_EQ(world.servers.received(kMediaService, VosAudioPacket::kMessageUri) - speech, 100);
  EXPECT_EQ(ann.media.video.at(0).linkId, P2pTransport::kLinkId);
  EXPECT_EQ(ann.call().callManager()->getJoinedLinkCount(), 2u);
  for (const ClockedClient* client : {&ann, &bob}) {
    std::vector<int32_t> uris = client->reportedUris();
    std::erase_if(uris, [](int32_t uri) { return uri < 1012 || uri > 1019; });
    EXPECT_THAT(uris, ElementsAre(1016, 1014, 1012, 1019, 1015, 1013, 1018));
  }
  EXPECT_THAT(stunCodes(), ElementsAre(20, 20));
  for (const ReportItem& item : world.collector.items(1018)) EXPECT_EQ(item.pelkoP2PSwitch.status, 1);

  // The path has to outlive its setup by a minute. Twenty milliseconds after Bob leaves, both the
  // ICE server and Ann must have dropped him, too soon for a timeout to have done it.
  world.run(60'000);
  EXPECT_EQ(way(), "direct");
  bob.call().leaveChannel();
  world.run(20);
  EXPECT_EQ(world.ice.memberCount(), 1u);
  EXPECT_EQ(ann.call().peerManager()->peerCount(), 0u);
}

// Ann sends neither speech nor video while the path is set up, so Bob has to learn of her in
// another way before her video starts.
TEST_F(DirectCallTest, WorksWithoutANatAndBetweenUsersWhoSayNothing) {
  world.ice.setNat(Nat::kNone);
  ann.speaks = ann.sendsVideo = false;
  joinBoth();
  world.run(4000);
  EXPECT_TRUE(bob.call().peerManager()->hasPeer(1));
  ann.sendsVideo = true;
  EXPECT_EQ(way(), "direct");
}

// Loss sets in after the first message, whose own loss is the next test's case. Bob's events must
// be the 60 texts in order, without gaps or repeats; the last five seconds leave time for resends.
TEST_F(DirectCallTest, AReliableStreamLosesNothingOnALossyPath) {
  joinBoth();
  ASSERT_EQ(way(), "direct");
  const uint16_t streamId = ann.context->dataStreams().create(true, true);
  std::vector<std::string> sent;
  bob.context.takeEvents();
  for (int number = 0; number < 60; ++number) {
    const std::string text = std::to_string(number);
    uint32_t sequence = 0;
    ASSERT_EQ(ann.context->dataStreams().admit(streamId, text.size(), sequence), 0);
    ann.call().callManager()->sendStreamMessage(streamId, sequence, text);
    sent.push_back("stream message 1 " + std::to_string(streamId) + " " + text);
    world.run(100);
    world.ice.setConditions({.lossPercent = 20});
  }
  world.run(5000);
  std::vector<std::string> events = bob.context.takeEvents();
  std::erase_if(events, [](const std::string& event) { return !event.starts_with("stream"); });
  EXPECT_THAT(events, ElementsAreArray(sent));
  // Not all take the path: whenever two probes in a row are lost, the relay takes over for a moment.
  EXPECT_GT(world.ice.received(VosStreamMessage::kMessageUri), 0);
  EXPECT_GT(world.ice.received(VosStreamMessageResend::kMessageUri), 0);
}

// The ICE server counts a message before dropping it, so the count of 1 proves that the message
// took the path and was lost there. Bob then has to get it exactly once, within two seconds.
TEST_F(DirectCallTest, AStreamsFirstMessageComesThoughItWasLost) {
  joinBoth();
  const uint16_t streamId = ann.context->dataStreams().create(true, true);
  uint32_t sequence = 0;
  ASSERT_EQ(ann.context->dataStreams().admit(streamId, 5, sequence), 0);
  world.ice.setConditions({.lossPercent = 100});
  ann.call().callManager()->sendStreamMessage(streamId, sequence, "hello");
  world.run(20);
  world.ice.setConditions({});
  EXPECT_EQ(world.ice.received(VosStreamMessage::kMessageUri), 1);
  bob.context.takeEvents();
  world.run(2000);
  EXPECT_THAT(bob.context.takeEvents(),
              Contains("stream message 1 " + std::to_string(streamId) + " hello").Times(1));
}

// The third user has no ICE settings, and the switch must be complete within 100 ms. The six
// seconds after the departure show that two remaining users don't go back to the path.
TEST_F(DirectCallTest, AThirdUserBringsTheVideoBackForGood) {
  joinBoth();
  ClockedClient& third = world.addClient(3);
  third.join();
  world.run(100);
  EXPECT_EQ(way(), "relay");
  third.call().leaveChannel();
  world.run(6000);
  EXPECT_EQ(way(), "relay");
}

// Two senders at about 50 packets a second make 100, so more than 90 in the first second means
// that both videos reached the relay almost at once, though the newcomer sent nothing to announce
// itself.
TEST_F(DirectCallTest, AThirdUserWhoSaysNothingSeesTheOthersAtOnce) {
  joinBoth();
  ASSERT_EQ(way(), "direct");
  ClockedClient& third = add(3);
  third.speaks = third.sendsVideo = false;
  third.join();
  world.run(1000);
  EXPECT_GT(third.media.video.size(), 90u);
}

TEST_F(DirectCallTest, WhoComesAfterThePeerHasLeftGetsTheVideoAtOnce) {
  joinBoth();
  bob.call().leaveChannel();
  world.run(20);
  ClockedClient& next = world.addClient(3);
  next.set(R"({"rtc.video.enabled": true})");
  next.join();
  world.run(1000);
  EXPECT_GT(next.media.video.size(), 45u);
}

// Both are silent from Bob's departure until a second after his return, so no media can tell
// either of the other. His media are cleared so that the count covers just the second after video
// starts.
TEST_F(DirectCallTest, WhoComesBackSeesAtOnceThePeerWhoSaysNothing) {
  joinBoth();
  ASSERT_EQ(way(), "direct");
  bob.call().leaveChannel();
  ann.speaks = ann.sendsVideo = bob.speaks = bob.sendsVideo = false;
  world.run(2500);
  bob.join();
  world.run(1000);
  bob.media = {};
  ann.sendsVideo = bob.speaks = bob.sendsVideo = true;
  world.run(1000);
  EXPECT_GT(bob.media.video.size(), 45u);
}

// Bob joins at 1 s, and joinBoth() and way() end at 5 s. The first check is thus 29 s after his
// join and the second 32 s, with the limit between them.
TEST_F(DirectCallTest, ABlockedPathIsGivenUpAfterThirtySeconds) {
  world.ice.setNat(Nat::kBlocked);
  joinBoth();
  EXPECT_EQ(way(), "relay");
  world.run(25'000);
  EXPECT_THAT(stunCodes(), IsEmpty());
  world.run(3000);
  EXPECT_THAT(stunCodes(), ::testing::AllOf(::testing::Not(IsEmpty()), Each(21)));
}

TEST_F(DirectCallTest, WhileThePathIsInterruptedTheRelayTakesTheVideo) {
  joinBoth();
  ASSERT_EQ(way(), "direct");
  world.ice.setNat(Nat::kBlocked);
  world.run(2500);
  EXPECT_EQ(way(), "relay");
  world.ice.setNat(Nat::kRestricted);
  world.run(2000);
  EXPECT_EQ(way(), "direct");
}

// Both the path and the relay are cut, since either would keep the connection alive. Earlier
// events are taken out first, so that "interrupted" must be new.
TEST_F(DirectCallTest, WhoeverLosesTheNetworkIsToldSoon) {
  joinBoth();
  ASSERT_EQ(way(), "direct");
  ann.speaks = ann.sendsVideo = false;
  ann.context.takeEvents();
  world.ice.setNat(Nat::kBlocked);
  world.servers.silenceRelay(true);
  ann.context->networkMonitor().update({.type = kNetworkDisconnected});
  world.run(4000);
  EXPECT_THAT(ann.context.takeEvents(), Contains("interrupted"));
}

// Rows one and three have the same 20 ms and differ in their options: " 3x" gives the relay, none
// gives the path. So the limit counts when the option asks for it, and the blank and the trailing
// letter don't spoil its value. Rows two and four do the same for 60 ms.
TEST_F(DirectCallTest, TheIceServerDecidesWhetherAWayServes) {
  const struct {
    uint32_t rttMs;
    IceOptions options;
    const char* way;
  } kCases[] = {
      {20, {{1, " 3x"}}, "relay"}, {60, {{1, "3"}}, "direct"}, {20, {}, "direct"}, {60, {{2, "1"}}, "relay"}};
  world.ice.setConditions({.delayMs = 30});
  for (const auto& [rttMs, options, expected] : kCases) {
    // The order is set before joining, because each row starts a new call with the same two
    // clients.
    world.ice.setOrder(rttMs, options);
    joinBoth();
    EXPECT_EQ(way(), expected) << rttMs;
    for (ClockedClient* client : {&ann, &bob}) {
      client->set(R"({"rtc.client_type": 3})");  // leaves without ceremony
      client->call().leaveChannel();
      client->set(R"({"rtc.client_type": 1})");
    }
  }
}

// Nobody joins anew after the refusal ends, so the way can turn "direct" only if the clients ask
// again by themselves. The later silence has to last long enough to be taken for a loss.
TEST_F(DirectCallTest, ARefusingServerIsAskedAgainAndASilentOneEndsThePath) {
  world.ice.refuseWith(7);
  joinBoth();
  EXPECT_EQ(way(), "relay");
  world.ice.refuseWith(0);
  world.run(8000);
  EXPECT_EQ(way(), "direct");
  world.ice.silence(true);
  world.run(36'000);
  EXPECT_EQ(way(), "relay");
}

// The server still counts as joined, so it is only pinged until its silence tells.
TEST_F(DirectCallTest, AfterAChangeOfAddressThePathIsFoundAgain) {
  joinBoth();
  world.ice.announceAddressChange(1);
  // Two openings came from the joins and the third from the change. Status 0 is the switch away
  // from the path, as 1 was the switch to it.
  world.run(100);
  EXPECT_EQ(world.collector.items(1016).size(), 3u);
  EXPECT_EQ(world.collector.items(1018).back().pelkoP2PSwitch.status, 0);
  world.run(45'000);
  EXPECT_EQ(way(), "direct");
}

TEST_F(DirectCallTest, TheRateOfThePathDoesNotWrapWhenAResetClearsItsBytes) {
  constexpr size_t kPathKbpsSlot = 59;
  joinBoth();
  // The span shows the manager's own slots, so later reads see new values without another call.
  const std::span<const int32_t> slots = ann.call().callManager()->reportCounters();
  world.run(5100);
  const int32_t kbps = slots[kPathKbpsSlot];
  EXPECT_GT(kbps, 0);
  // The address changes within the last two seconds before the next report.
  world.run(4000);
  world.ice.announceAddressChange(1);
  world.run(1100);
  EXPECT_LT(slots[kPathKbpsSlot], kbps);
  EXPECT_GE(slots[kPathKbpsSlot], 0);
}

TEST_F(DirectCallTest, OnlySomeChangesOfNetworkOpenThePathAnew) {
  ann.join();
  // The numbers are running totals: going from 3G to 4G or losing the network adds nothing, while
  // LAN after the loss opens the path once more. The first entry names std::pair to give the
  // others their type.
  for (const auto& [type, opens] : {std::pair(kNetworkWifi, 1),
                                    {kNetwork3G, 2},
                                    {kNetwork4G, 2},
                                    {kNetworkDisconnected, 2},
                                    {kNetworkLan, 3}}) {
    ann.context->networkMonitor().update({.type = type});
    world.run(100);
    EXPECT_EQ(static_cast<int>(world.collector.items(1016).size()), opens) << type;
  }
}

}  // namespace
}  // namespace vocta::rtc::testing
