// Two real clients and a relay that loses packets, on a clock that the tests move.

#include <gmock/gmock.h>

#include <mutex>
#include <set>

#include "common/test_log.h"
#include "network/network_monitor.h"
#include "testing/clocked_call/clocked_call.h"

namespace vocta::rtc::testing {
namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::Each;
using ::testing::EndsWith;
using ::testing::IsEmpty;
using ::testing::MatchesRegex;
using ::testing::Not;
using ::testing::StartsWith;

// Ann has uid 1 and Bob uid 2. A test changes the network between them, lets the clock run, and
// then reads the events that a client raised or the codec settings that its media engine was
// given.
class AdaptingCallTest : public ::testing::Test {
 protected:
  explicit AdaptingCallTest(int doors = 1) : world({.doors = doors}) {}

  // Events from earlier are thrown away first, so the result covers just the next `ms`. In
  // "network 0 1 3" the 0 stands for Ann herself, 1 is the grade of the way up and 3 that of the
  // way down; a higher grade is worse.
  std::vector<std::string> gradesDuring(uint32_t ms) {
    ann.context.takeEvents();
    world.run(ms);
    std::vector<std::string> events = ann.context.takeEvents();
    std::erase_if(events, [](const std::string& event) { return !event.starts_with("network"); });
    return events;
  }
  // Clearing the media records afterwards keeps the settings made while joining out of what the
  // tests check.
  void joinBoth() {
    ann.join();
    bob.join();
    ann.media = bob.media = {};
  }

  TestLog log;
  // The world must come before the two references, which are bound to clients it creates. They
  // stay in use after more clients are added, so addClient must not move the existing ones.
  ClockedCall world;
  ClockedClient& ann = world.addClient(1);
  ClockedClient& bob = world.addClient(2);
};

TEST_F(AdaptingCallTest, ACleanCallStaysAsItBegan) {
  joinBoth();
  // Each also holds for an empty list, so the check that grades came at all is needed beside it.
  EXPECT_THAT(gradesDuring(50'000), AllOf(Not(IsEmpty()), Each(EndsWith(" 1 1"))));
  EXPECT_THAT(ann.media.codecSettings, IsEmpty());
  EXPECT_THAT(log.take("audio peer uid"), IsEmpty());
}

// Bob's first tick comes after his login, and before his first ping is answered.
TEST_F(AdaptingCallTest, ASlowJoinLeavesTheOthersAsTheyWere) {
  ann.join();
  world.run(3000);
  ann.media = {};
  // Both delays are set before Bob joins, so that his login and his first ping are slow. Ann's
  // record was cleared after she had settled, so a setting found in it later would be Bob's doing.
  world.servers.setConditions({.delayMs = 400});
  world.servers.setConditions({.delayMs = 1380}, Way::kFromDirectory);
  bob.join();
  world.run(10'000);
  EXPECT_TRUE(bob.call().isJoined());
  EXPECT_THAT(ann.media.codecSettings, IsEmpty());
}

TEST_F(AdaptingCallTest, LossOnTheWayDownAloneIsNoLossOnTheWayUp) {
  // Conditions given without a way act on the way down from the relay. The test below adds
  // Way::kToRelay to have loss both ways.
  world.servers.setConditions({.lossPercent = 20});
  joinBoth();
  world.run(70'000);
  EXPECT_THAT(gradesDuring(10'000), Contains(MatchesRegex("network 0 1 [23]")));
  EXPECT_THAT(log.take("add audio link qos"), Each(::testing::HasSubstr(" tx:0 ")));
}

TEST_F(AdaptingCallTest, LossBothWaysBringsWorseGradesAndRepeatedFrames) {
  world.servers.setConditions({.lossPercent = 20});
  world.servers.setConditions({.lossPercent = 20}, Way::kToRelay);
  joinBoth();
  world.run(80'000);
  const auto grades = gradesDuring(10'000);
  EXPECT_THAT(grades, Contains(MatchesRegex("network 0 [23] [23]")));
  EXPECT_THAT(grades, Contains(MatchesRegex("network 2 [23] [23]")));
  for (const ClockedClient* client : {&ann, &bob}) {
    // The assertion guards the call of back() that follows, which needs at least one setting.
    ASSERT_THAT(client->media.codecSettings, Not(IsEmpty()));
    EXPECT_GE(client->media.codecSettings.back().framesPerPacket, 6);
  }
}

// A clean peer says nothing, so its silence has to do.
TEST_F(AdaptingCallTest, RepeatedFramesAndLongDelaysEndWithTheirReason) {
  // The type is set before joining, so Ann's call begins on 2G. The later update keeps the address
  // and changes the type alone.
  ann.context->networkMonitor().update({.localIpv4 = "127.0.0.1", .type = kNetwork2G});
  joinBoth();
  world.servers.setConditions({.lossPercent = 25}, Way::kToRelay);
  world.run(80'000);
  for (const ClockedClient* client : {&ann, &bob}) {
    ASSERT_THAT(client->media.codecSettings, Not(IsEmpty()));
    EXPECT_GE(client->media.codecSettings.back().framesPerPacket, 6);
    EXPECT_GE(client->media.codecSettings.back().minPlayoutDelayMs, 800);
  }
  world.servers.setConditions({}, Way::kToRelay);
  world.run(150'000);
  for (const ClockedClient* client : {&ann, &bob})
    EXPECT_EQ(client->media.codecSettings.back().framesPerPacket, 4);
  // The loss is gone and the frames are back to 4 per packet, but Ann is still on 2G. That holds
  // up the delay on both sides, with a higher value for Bob, who listens to her.
  EXPECT_EQ(ann.media.codecSettings.back().minPlayoutDelayMs, 800);
  EXPECT_EQ(bob.media.codecSettings.back().minPlayoutDelayMs, 1200);
  ann.context->networkMonitor().update({.localIpv4 = "127.0.0.1", .type = kNetworkWifi});
  world.run(5000);
  EXPECT_EQ(ann.media.codecSettings.back().minPlayoutDelayMs, 100);
  // Ann's own delay has to fall within 5 s of her change to Wi-Fi. Bob's follows her network from
  // afar and gets 40 s in all.
  world.run(35'000);
  EXPECT_EQ(bob.media.codecSettings.back().minPlayoutDelayMs, 100);
}

TEST_F(AdaptingCallTest, AMutedUserIsNotGradedByWhatWasBefore) {
  joinBoth();
  world.servers.setConditions({.lossPercent = 40}, Way::kToRelay);
  world.run(60'000);
  // Ann falls silent without muting herself while the loss goes on, so her way up must still be
  // graded badly. Only muting, with the loss gone, has to bring the grade back to 1.
  ann.speaks = false;
  world.run(40'000);
  EXPECT_THAT(gradesDuring(4000), Contains(MatchesRegex("network 0 [3-5] 1")));
  ann.set(R"({"rtc.audio.mute_me": true})");
  world.servers.setConditions({}, Way::kToRelay);
  world.run(70'000);
  EXPECT_THAT(gradesDuring(4000), Each(EndsWith(" 1 1")));
}

TEST_F(AdaptingCallTest, FramesAreRepeatedWhileAMutedPeerHearsBadly) {
  joinBoth();
  // Just Bob's line loses packets, in both directions; Ann's stays good. Her repeated frames are
  // therefore due to how Bob hears her.
  for (const Way way : {Way::kToRelay, Way::kFromRelay}) world.servers.setLine(2, way, {.lossPercent = 40});
  world.run(100'000);
  ASSERT_GE(ann.media.codecSettings.back().framesPerPacket, 6);
  // The record of the climb to 6 frames is dropped, since its lower values would fail the loop
  // below. An empty record passes there: it means that nothing was changed.
  ann.media = {};
  bob.set(R"({"rtc.audio.mute_me": true})");
  bob.speaks = false;
  world.run(240'000);
  for (const AudioCodecSettings& settings : ann.media.codecSettings) EXPECT_GE(settings.framesPerPacket, 6);
  // The media engine may stay for the next call.
  ann.call().leaveChannel();
  EXPECT_EQ(ann.media.codecSettings.back().framesPerPacket, 1);
}

TEST_F(AdaptingCallTest, ALongDelayEndsWithItsReasonThoughTheCallHasGrown) {
  ann.context->networkMonitor().update({.localIpv4 = "127.0.0.1", .type = kNetwork2G});
  joinBoth();
  world.servers.setConditions({.lossPercent = 10}, Way::kToRelay);
  world.run(60'000);
  ASSERT_EQ(ann.media.codecSettings.back().minPlayoutDelayMs, 800);
  world.servers.setConditions({}, Way::kToRelay);
  // Six more clients make a call of eight.
  for (uint32_t uid = 3; uid <= 8; ++uid) world.addClient(uid).join();
  world.run(5000);
  ann.context->networkMonitor().update({.localIpv4 = "127.0.0.1", .type = kNetworkWifi});
  world.run(10'000);
  EXPECT_EQ(ann.media.codecSettings.back().minPlayoutDelayMs, 100);
}

TEST_F(AdaptingCallTest, TwoPeersOnDifferentNetworksDoNotTakeTurns) {
  ClockedClient& eve = world.addClient(3);
  ann.context->networkMonitor().update({.localIpv4 = "127.0.0.1", .type = kNetwork2G});
  joinBoth();
  eve.join();
  world.servers.setConditions({.lossPercent = 10}, Way::kToRelay);
  world.run(60'000);
  eve.media = {};
  world.run(60'000);
  // If Eve's settings followed Ann's 2G and Bob's network in turn, a minute would bring far more
  // than two changes.
  EXPECT_LE(eve.media.codecSettings.size(), 2u);
}

// Notes at which of the relay's two doors Ann's messages arrive, and reads the texts that she
// reports, to follow her links as they open and close.
class TwoDoorsTest : public AdaptingCallTest {
 protected:
  TwoDoorsTest() : AdaptingCallTest(2) {
    world.servers.watchRelay([this](std::span<const uint8_t> datagram, int door) {
      // The reads follow the start of a login or logout: the uri, then the cid, which is skipped,
      // then the uid. Other messages may have something else in that place, so doorsOf suits kinds
      // that begin with cid and uid.
      Unpacker message(datagram, 4);
      const auto uri = message.read<uint16_t>();
      message.read<uint32_t>();
      std::scoped_lock lock(doorsLock);
      if (message.read<uint32_t>() == 1) doors[uri].push_back(door);
    });
  }
  // The watcher uses `doors` and `doorsLock`, which are destroyed before the world in the base
  // class. It has to be removed while they still exist.
  ~TwoDoorsTest() override { world.servers.watchRelay(nullptr); }

  // Returns the doors at which Ann's messages of this kind have arrived so far.
  std::vector<int> doorsOf(uint16_t uri) {
    // Settling comes before locking, because the watcher needs the same lock to note a datagram
    // that is still on its way.
    world.servers.settle();
    std::scoped_lock lock(doorsLock);
    return doors[uri];
  }
  std::vector<std::string> reportedTexts() {
    std::vector<std::string> texts;
    for (const ReportItem& item : world.collector.items(1021)) {
      if (item.pelkoNetOb2.header.uid == 1) texts.push_back(item.pelkoNetOb2.payload);
    }
    return texts;
  }
  // Moves the clock one second at a time and stops as soon as the newest text matches, so the
  // caller goes on close to the event. Ann must have reported something before, and a text that is
  // followed by another within the same second is missed.
  bool isReportedWithin(const std::string& text, uint32_t seconds) {
    for (; seconds && reportedTexts().back() != text; --seconds) world.run(1000);
    return reportedTexts().back() == text;
  }

  std::mutex doorsLock;
  std::map<uint16_t, std::vector<int>> doors;  // by uri
};

TEST_F(TwoDoorsTest, ABadLinkGetsASecondAndIsClosedOnceThatIsGood) {
  // Bob may not open a second link, so the links and the repeated packets seen here come from
  // Ann's side.
  bob.set(R"({"rtc.netob": {"allowDualLink": false}})");
  joinBoth();
  world.run(1000);
  // The first login tells which door Ann's first link uses. Just that door is made bad, and 1 -
  // first is the other one.
  const int first = doorsOf(VosLoginRequest::kMessageUri).at(0);
  world.servers.setConditions({.lossPercent = 60}, Way::kFromRelay, first);

  ASSERT_TRUE(isReportedWithin("open audio dual stream", 120));
  world.run(1000);
  EXPECT_EQ(ann.call().callManager()->getJoinedLinkCount(), 2u);
  ann.media = {};
  world.run(4000);
  // Bob is the sole speaker that Ann hears, so distinct numbers are distinct packets. With 200 of
  // them, up to 240 arrivals are accepted.
  std::set<uint16_t> heard;
  for (const AudioLinkPacket& packet : ann.media.audio) heard.insert(packet.seq);
  // The history of numbers is cleared every second, and the bad link's gap at that moment is asked for again.
  // Without the history nearly every packet would come twice.
  EXPECT_LE(ann.media.audio.size(), heard.size() + heard.size() / 5);
  EXPECT_GE(heard.size(), 4000 / ClockedCall::kStepMs);

  EXPECT_THAT(doorsOf(VosLoginRequest::kMessageUri), Contains(1 - first));
  ASSERT_TRUE(isReportedWithin("close audio link for id:0", 30));
  // Every logout so far must have gone to the bad door: the good link is the one that stays.
  EXPECT_THAT(doorsOf(VosLogout::kMessageUri), AllOf(Not(IsEmpty()), Each(first)));
  EXPECT_EQ(ann.call().callManager()->getJoinedLinkCount(), 1u);
  ann.media = {};
  world.run(2000);
  EXPECT_GE(ann.media.audio.size(), 2000 / ClockedCall::kStepMs);
}

TEST_F(TwoDoorsTest, ASecondLinkStaysWhileTheWayUpIsBad) {
  bob.set(R"({"rtc.netob": {"allowDualLink": false}})");
  joinBoth();
  world.run(1000);
  // Both doors are bad on the way up, so the second link can't show itself good enough for the
  // first to be closed.
  for (int door : {0, 1}) world.servers.setConditions({.lossPercent = 55}, Way::kToRelay, door);
  ASSERT_TRUE(isReportedWithin("open audio dual stream", 120));
  world.run(60'000);
  EXPECT_THAT(reportedTexts(), Not(Contains(StartsWith("close"))));
  for (int door : {0, 1}) world.servers.setConditions({}, Way::kToRelay, door);
  world.run(60'000);
  EXPECT_EQ(ann.call().callManager()->getJoinedLinkCount(), 1u);
}

}  // namespace
}  // namespace vocta::rtc::testing
