/*
 * Feeds one observer through its fixture and checks what comes out: the messages that a tick
 * returns for the peers, the summaries and texts that reach the reporter, the codec choices, the
 * grades and the calls to the link manager. Link samples, packets, signals and peer messages go in
 * first; a tick, a peer message or a query for the grades then brings out the result. The fixture
 * joins once before each test, and joinWith joins again under another configuration. Expected
 * messages stand as lists of words, so a change of their layout shows up as a shifted list.
 */
#include "tactics/net_observer.h"

#include "protocol/peer_messages.h"
#include "protocol/vos_messages.h"
#include "tactics/test_tactics.h"

namespace vocta::rtc::netob {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using Words = std::vector<uint32_t>;

// A test starts with an observer that has told its settings but has heard no link sample and no
// peer.
class NetObserverTest : public TacticsTest {
 protected:
  NetObserverTest() { join(); }

  void joinWith(const std::string& netob) {
    set(("{\"rtc.netob\": " + netob + "}").c_str());
    join();
  }
  // What is chosen in a new call with a clean link.
  std::string firstChoice(const TacticsAudioQuality& quality, uint32_t peerNetwork = kNetworkWifi) {
    // The link sample comes first, because the peer's message brings out the choice. The join must
    // have emptied `codecs`, or a choice from an earlier case would be returned instead of
    // "nothing".
    linkSamples(1, {});
    peerSays(quality, peerNetwork);
    return codecs.empty() ? "nothing" : codecs.back();
  }
};

// Each packet has a payload of 1000 bytes, so one packet in a tick shows up as 8 kbps.
VideoLinkPacket videoPacket(uint32_t uid, uint16_t seq, uint32_t frame, uint8_t index, uint8_t ofPackets) {
  VideoLinkPacket packet;
  packet.uid = uid;
  packet.seq = seq;
  packet.frameNumber = frame;
  packet.packetIndex = index;
  packet.framePackets = ofPackets;
  packet.payload.assign(1000, 'v');
  return packet;
}

// --- Telling

TEST_F(NetObserverTest, TellsItsSettingsAtTheJoin) {
  // The fixture's own join has caused this text. Tests that list all texts have to allow for it as
  // the first entry.
  EXPECT_THAT(reporter.texts,
              ElementsAre("version:20150101-0000 dualLinkd:1 good:20 poor:40 chanMode:0 fps:15 "
                          "resolution:640X360 videoMaxBitRate:400 localDevice:0 peerDevice:0 "
                          "localNetType:WIFI"));
}

TEST_F(NetObserverTest, TheUplinkLossDecidesHowOftenThePeersAreTold) {
  // Sixteen equal samples displace all earlier ones, so the cases don't disturb each other. Each
  // copy is an audio and a video summary: a loss of 2 gives 4 messages, 3 and 30 give 6, and 31
  // falls back to 2.
  for (const auto& [loss, copies] : {std::pair(0, 0), {1, 1}, {2, 2}, {3, 3}, {30, 3}, {31, 1}}) {
    linkSamples(16, {.txLoss = loss});
    EXPECT_THAT(tick(), SizeIs(2 * copies)) << loss;
  }
  wait(20'000);
  EXPECT_THAT(tick(), IsEmpty()) << "no link was heard lately";
  // A loss of 3 would bring six messages again, so it is the peer count of 5 that silences the
  // tick. Earlier ticks have left reports, which would spoil the second check.
  linkSamples(16, {.txLoss = 3});
  peerCount = 5;
  reporter.audio.clear();
  EXPECT_THAT(tick(), IsEmpty());
  EXPECT_THAT(reporter.audio, IsEmpty());
}

TEST_F(NetObserverTest, TheAudioSummariesHoldTheFiguresOfOneTick) {
  // The sending losses run from 1 to 16, and the summary holds 13 for them, neither their mean of
  // 8.5 nor the last value. The receiving loss is 4 throughout.
  for (int loss = 1; loss <= 16; ++loss) linkSamples(1, {.txLoss = loss, .rxLoss = 4});
  AudioLinkPacket packet;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(observer->onOutgoingAudio(packet), 0);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(observer->onIncomingAudio(packet), 0);
  VosAudioReceiveReport heard;
  heard.user = kPeer;
  heard.networkDelayMs = 70;
  heard.bufferDelayMs = 120;
  heard.lostPercent = 6;
  heard.longestLossBurst = 9;
  signals.audioStats(heard);
  signals.peerAudioTransportStats(kPeer, {.lossOver400Ms = 50, .loss = 11});

  // After the word 82 come the 3 packets sent and the 2 received. The 11 is from the transport
  // statistics; 6, 70, 120 and 9 are from the receive report.
  EXPECT_EQ(wordsOf(tick().at(2)),
            (Words{70, 99, 2, kUser, 0, 82, 3, 2, 2, 0, 11, 6, 70, 120, 1, 0, 9, 4, 13}));
  EXPECT_EQ(wordsOf(reporter.audio.at(0), 50),
            (Words{84, 99, 4, kUser, 0, 4, 13, 82, 1, 0, 3, 2, 0, 1234, 1, kPeer, 11, 6, 70, 120, 0, 0, 9}));
  signals.peerOffline(kPeer, 0);
  // The fifth word counts the summaries, and the packet counts start again at 0. The peer's
  // figures go with the peer, while the link losses 4 and 13 stay, since they aren't bound to one
  // tick.
  EXPECT_EQ(wordsOf(tick().at(0)), (Words{70, 99, 2, kUser, 1, 82, 0, 0, 2, 0, 0, 0, 0, 0, 1, 0, 0, 4, 13}));
  EXPECT_THAT(reporter.audio.at(1), SizeIs(52));
}

TEST_F(NetObserverTest, TheVideoSummariesCountAcrossTheWrapOfTheNumbers) {
  linkSamples(16, {.txLoss = 3});
  // The summary gives 5 for these two packets: the distance from 65534 to 3 across the 16-bit
  // wrap, not the number of packets handed over.
  for (VideoLinkPacket packet : {videoPacket(0, 65534, 0xffffff, 0, 1), videoPacket(0, 3, 1, 0, 1)})
    observer->onOutgoingVideo(packet);
  // Packet 65534 comes last and fills the gap in frame 0xfffffe; frame 1 still lacks its second
  // packet. From 65533 to 1 is 4, from frame 0xfffffe to 1 is 3 at 24 bits, and four payloads make
  // 32 kbps.
  for (VideoLinkPacket packet :
       {videoPacket(kPeer, 65533, 0xfffffe, 0, 3), videoPacket(kPeer, 65535, 0xfffffe, 2, 3),
        videoPacket(kPeer, 1, 1, 0, 2), videoPacket(kPeer, 65534, 0xfffffe, 1, 3)})
    EXPECT_EQ(observer->onIncomingVideo(packet), 0);
  signals.peerVideoTransportStats(kPeer, {.loss = 12});
  const auto report =
      std::make_shared<VideoStatsReport>(VideoStatsReport{.sentKbps = 380, .sentFrameRate = 14});
  report->raw = {.high = {.width = 640, .height = 360, .quantizer = 30},
                 .rttMs = 41,
                 .lossPercent = 2,
                 .targetKbps = 400};
  // No packet has come from 3003, and the report counts 1 peer.
  report->remotes = {
      {.uid = kPeer,
       .delayMs = 80,
       .width = 320,
       .height = 180,
       .raw = {.renderedFrames = 27, .lossPercentAfterFec = 5, .failedDecodes = 1, .decodedFrames = 28}},
      {.uid = 3003}};
  signals.videoStats(report);

  EXPECT_EQ(wordsOf(tick().back()), (Words{94, 99,  3,   kUser, 0, 0,  3,  400, 2, 41, 380, 14, 5,
                                           30, 360, 640, 12,    5, 80, 32, 3,   4, 0,  180, 320}));
  EXPECT_EQ(wordsOf(reporter.video.at(0), 58),
            (Words{120, 99,    5,  kUser, 0,  0,  3, 400, 2,   41, 380, 14, 5, 30, 360, 640,
                   1,   kPeer, 12, 5,     80, 32, 0, 180, 320, 0,  4,   3,  1, 28, 1,   27}));
  // The frame that lacked a packet has waited for it.
  VideoLinkPacket late = videoPacket(kPeer, 2, 1, 1, 2);
  // This completes frame 1 and adds 8 kbps. As the only packet of its tick it spans no distance in
  // packet or frame numbers, so both rates are 0.
  observer->onIncomingVideo(late);
  tick();
  EXPECT_THAT(log.take("local uid(recv)"),
              Contains(HasSubstr("kbps:0:8 pack/s:0:0             fps:0:0 complete:1")));
}

// --- Grades

TEST_F(NetObserverTest, GradesItsOwnLinks) {
  EXPECT_THAT(grades(), ElementsAre("network 0 0 0"));
  // The sending grade comes before the receiving one. A loss of 35 doesn't count with fifteen
  // samples; the sixteenth takes the grade from 1 to 4.
  linkSamples(15, {.txLoss = 35, .rxLoss = 8});
  EXPECT_THAT(grades(), ElementsAre("network 0 1 1"));
  linkSamples(1, {.txLoss = 35, .rxLoss = 8});
  EXPECT_THAT(grades(), ElementsAre("network 0 4 1"));
  wait(20'100);
  EXPECT_THAT(grades(), ElementsAre("network 0 0 0"));
  // In a call this message would add a line for the peer. Once the call is left, only the own line
  // remains.
  peerSays({});
  call.setJoined(false);
  EXPECT_THAT(grades(), ElementsAre("network 0 0 0"));
  context->networkMonitor().update({.type = kNetworkDisconnected});
  EXPECT_THAT(grades(), ElementsAre("network 0 6 6"));
  // The upper end of a band belongs to the better grade: 30 still gives 3, and 31 gives 4. A
  // figure above 100 is no percentage and gives 0.
  for (const auto& [loss, grade] :
       {std::pair(10, 1), {11, 2}, {20, 2}, {21, 3}, {30, 3}, {31, 4}, {50, 4}, {51, 5}, {100, 5}, {101, 0}})
    EXPECT_EQ(lossToQuality(loss), grade) << loss;
}

TEST_F(NetObserverTest, APeerIsGradedByItsLastMessageForFourSeconds) {
  // Both 100 and 55 lie in the band from 51 to 100, hence the two fives. When the message is too
  // old, the peer stays in the list with 1 and 1.
  peerSays({.dQos = 100, .uQos = 55});
  wait(4000);
  EXPECT_THAT(grades(), Contains("network 2002 5 5"));
  wait(100);
  EXPECT_THAT(grades(), Contains("network 2002 1 1"));
}

// --- Rules

TEST_F(NetObserverTest, ARuleIsHeldAndTheWayBackIsOneBandForEachHold) {
  // Renews the link sample and the peer's message each second, so that neither grows too old while
  // a hold runs out.
  const auto cleanFor = [&](int seconds) {
    for (; seconds > 0; --seconds) {
      wait(1000);
      linkSamples(1, {});
      peerSays({});
    }
  };
  firstChoice(losing(20));
  EXPECT_THAT(
      log.take("choose"),
      ElementsAre(
          "[tactics] choose version:20150101-0000 localType:WIFI/LAN/NULL peerTyep:WIFI/LAN/NULL "
          "lostrate:20 framecount/interleave:6/3 codec:RYXA duration:45 jitter:0 ext:audioMode success:0"));
  peerSays(losing(50, 29));
  // The second figure decides here: with 29 the held row stays, while 30 brings the row for
  // heavier loss at once, though the 45 seconds aren't over.
  EXPECT_THAT(codecs, ElementsAre("RYXA 6/3 100"));
  peerSays(losing(50, 30));
  cleanFor(59);
  EXPECT_EQ(codecs.back(), "RYXA 8/5 100");
  // The 1 completes the 60 seconds of the row 8/5, and 44 more stop one short of the 45 for 6/3.
  // Even with no loss at all the way back goes through 6/3 before it reaches 4/2.
  cleanFor(1 + 44);
  EXPECT_EQ(codecs.back(), "RYXA 6/3 100");
  cleanFor(100);
  EXPECT_THAT(codecs, ElementsAre("RYXA 6/3 100", "RYXA 8/5 100", "RYXA 6/3 100", "RYXA 4/2 100"));
}

TEST_F(NetObserverTest, NetworksAndLossesChooseTheRow) {
  // The first two cases are the two sides of a bound, at 15 and 16. The later ones show that the
  // network of either side can change the row, and that losses above 100 still find one.
  const struct {
    int32_t local, peer;
    TacticsAudioQuality quality;
    const char* chosen;
  } kCases[] = {
      {kNetworkLan, kNetworkLan, losing(15), "RYXA 4/2 100"},
      {kNetworkWifi, kNetworkWifi, losing(16), "RYXA 6/3 100"},
      {kNetworkWifi, kNetworkWifi, {.dQos = 101}, "RYXA 8/5 100"},
      {kNetwork4G, kNetworkWifi, losing(0), "RYXA 4/1 100"},
      {kNetworkWifi, kNetwork3G, losing(200), "OQTA 8/6 100"},
      {kNetwork2G, kNetwork2G, {.dQos = 20}, "OQTA 6/2 800"},
      {kNetworkWifi, kNetwork2G, losing(10), "OQTA 4/0 1200"},
  };
  for (const auto& [local, peer, quality, chosen] : kCases) {
    // The join drops the row held for the previous case, so each case makes a first choice on its
    // own network.
    context->networkMonitor().update({.type = local});
    join();
    EXPECT_EQ(firstChoice(quality, peer), chosen);
  }
}

TEST_F(NetObserverTest, AWebUserComesBeforeAPoorDeviceAndThatBeforeVideo) {
  peerCount = 6;
  EXPECT_EQ(firstChoice(losing(5)), "nothing");
  signals.videoStats(std::make_shared<VideoStatsReport>());
  EXPECT_EQ(firstChoice(losing(5)), "RYXA 4/2 300");
  // Each step outranks the one before it and so replaces a row that is still held. The three CPU
  // reports lead to one choice and one text between them.
  peerSays(losing(40, 40), kNetworkWifi, 1);
  signals.endpointQuality({.cpu = 3});
  signals.endpointQuality({.cpu = 4});
  signals.endpointQuality({.cpu = 4});
  signals.codecSwitchRequested(3003, {});
  EXPECT_THAT(codecs, ElementsAre("RYXA 4/2 300", "OQTA 8/2 400", "OQTA 6/2 400", "OPUS 1/0 100"));
  EXPECT_THAT(log.take("choose"), ElementsAre(HasSubstr("recvVideoMode"), HasSubstr("poorDevicePeer"),
                                              HasSubstr("poorDeviceLocal"), HasSubstr("webModePeer")));
  EXPECT_THAT(reporter.texts, ElementsAre(::testing::_, "peer device for uid2002", "poor quality device",
                                          "join WebUser: 3003"));
}

TEST_F(NetObserverTest, ConfiguredRowsForThisApplicationComeFirst) {
  // A "lost_3rd_max" of -1 sets no upper bound, since the row is chosen at a loss of 5. The row
  // names no interleave, which shows as the 0 in "2/0".
  const auto row = [](const std::string& whom, const std::string& version, const std::string& codec) {
    return R"({"local_net_type": "WIFI", "peer_net_type": "WIFI", "lost_3rd_max": -1, "FRAME_COUNT": 2, "verdon": ")" +
           whom + R"(", "version": ")" + version + R"(", "codec": ")" + codec + "\"}";
  };
  const std::string forAll = row("default", "default", "ALL"), forApp = row("app0/app1", "default", "APP");
  // The call is that of app1 in version 1.7.4. The exact version wins although it stands last,
  // then the row that lists the application, then the default. The 7 is no row and is passed over,
  // and "app" doesn't match "app1". An empty table replaces the built-in rows, so nothing is left
  // to choose.
  const std::pair<std::string, std::string> kCases[] = {
      {forAll + "," + forApp + "," + row("app1", "1.7.4", "EXACT"), "EXACT 2/0 100"},
      {forAll + "," + forApp + "," + row("app1", "1.7.3", "OTHER"), "APP 2/0 100"},
      {"7," + row("app", "default", "OTHER") + "," + forAll, "ALL 2/0 100"},
      {"", "nothing"},
  };
  for (const auto& [rows, chosen] : kCases) {
    joinWith("{\"tolvar\": [" + rows + "]}");
    EXPECT_EQ(firstChoice(losing(5)), chosen);
  }
}

TEST(TacticsConfigTest, TheFirstMissingTableEndsTheReading) {
  const auto sizes = [](const char* json) {
    const TacticsConfig config(JsonValue(json), 40);
    return std::tuple(config.audioRules.size(), config.videoRules.size(), config.poorDeviceRules.size());
  };
  // "tolvar" is missing, so the two empty arrays aren't read and all three tables keep their
  // built-in rows.
  EXPECT_EQ(sizes(R"({"tolvarVideo": [], "tolvarPoorDev": []})"), std::tuple(15, 13, 4));
  // The 1 counts as a row though it is no object. "tolvarVideo" is no array, which ends the
  // reading before the third table.
  EXPECT_EQ(sizes(R"({"tolvar": [1], "tolvarVideo": 2, "tolvarPoorDev": []})"), std::tuple(1, 13, 4));
  EXPECT_EQ(sizes(R"({"tolvar": [], "tolvarVideo": [], "tolvarPoorDev": [{}]})"), std::tuple(0, 0, 1));
}

TEST_F(NetObserverTest, BadMessagesAreDroppedWithALine) {
  TacticsAudioStat stat;
  stat.uid = kPeer;
  const auto changed = [&](size_t offset, char byte) { return stat.packed().replace(offset, 1, 1, byte); };
  // The whole message is 70 bytes long, so a length of 80 claims too much and 69 too little. A 3
  // at offset 4 makes it a video summary, which needs more bytes. Clearing the low byte of 2002,
  // or 0x07D2, leaves 0x0700, which is 1792 and not the sender.
  const std::pair<std::string, const char*> kCases[] = {
      {changed(0, 80), "length 80 exceeded data length 70!"},
      {changed(2, 98), "server:98 type error!"},
      {changed(0, 69), "too short"},
      {changed(4, 3), "too short"},
      {changed(6, 0), "names uid 1792"},
      {"", "server:0 type error!"},
  };
  for (const auto& [message, line] : kCases) {
    observer->onPeerMessage(kPeer, message);
    EXPECT_THAT(log.take(line), SizeIs(1)) << line;
  }
  // A dropped message leaves no trace: no row is chosen, and only the own user has a grade.
  EXPECT_THAT(codecs, IsEmpty());
  EXPECT_THAT(grades(), SizeIs(1));
}

// --- The second link

TEST_F(NetObserverTest, NoSecondLinkWhenItIsNotAllowedOrWithVideo) {
  joinWith(R"({"allowDualLink": false})");
  EXPECT_CALL(*manager, setLinkCount).Times(0);
  linkSamples(8, {.rxLoss = 60});
  // The same loss of 60 now stays below the configured 70.
  joinWith(R"({"badDUalLink": 70})");
  EXPECT_CALL(*manager, setLinkCount).Times(0);
  linkSamples(8, {.rxLoss = 60});
  set(R"({"rtc.video.enabled": true})");
  tick();
  // A loss of 90 is above 70, so here it is video that holds the second link back. The expectation
  // set after the last join still applies.
  linkSamples(8, {.rxLoss = 90});
}

TEST_F(NetObserverTest, ASecondLinkAlsoEndsWithVideo) {
  linkSamples(8, {.rxLoss = 60});
  set(R"({"rtc.video.enabled": true})");
  tick();
  // Set only after the tick, so it takes a call made during the clean samples to meet it.
  EXPECT_CALL(*manager, shutDownLink(0));
  linkSamples(8, {}, 1);
}

}  // namespace
}  // namespace vocta::rtc::netob
