#include "orvex/call_reporter.h"

#include <gmock/gmock.h>
#include <thrift/TToString.h>

#include <numeric>

#include "common/clock.h"
#include "common/formats/test_hex.h"
#include "context/join_channel_command.h"
#include "network/network_monitor.h"
#include "protocol/call_events.h"
#include "testing/clocked_call/clocked_call.h"

namespace vocta::rtc {
namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::IsSupersetOf;
using ::testing::Key;
using ::testing::Not;
using ::testing::SizeIs;

struct Sent {
  std::string hex;
  ReportItem item;
  int retries;
};

struct KeepingService : IReportService {
  explicit KeepingService(std::vector<Sent>& sent) : sent(sent) {}
  int sendReport(std::span<const uint8_t> report, int retries) override {
    sent.push_back({toHex(report), testing::decodeReport(report), retries});
    return 0;
  }
  void logStats() override {}
  uint32_t sentBytes() const override { return 0; }
  std::vector<Sent>& sent;
};

using Counters = std::vector<std::pair<int32_t, int32_t>>;
Counters countersOf(const ReportItem& item) {
  Counters counters;
  for (const PelkoCounterItem& counter : item.pelkoCounter.items)
    counters.emplace_back(counter.id, counter.value);
  return counters;
}

class CallReporterTest : public ::testing::Test {
 protected:
  CallReporterTest() {
    setWallClock([] { return uint64_t{1'700'000'000'000}; });
    setSteadyClock([] { return (uint64_t{1} << 40) + 250; });
    call.session() = {.channelName = "room", .sessionId = "S1", .joinTimeMs = uint64_t{1} << 40};
    setNetwork(kNetworkLan);
  }
  ~CallReporterTest() override {
    setWallClock(nullptr);
    setSteadyClock(nullptr);
  }

  CallServices services() {
    CallServices services;
    services.reportService = [this](RtcContext&) { return std::make_unique<KeepingService>(sent); };
    return services;
  }
  void setNetwork(int32_t type) {
    context->networkMonitor().update(
        {.type = type, .level = 3, .rssi = -70, .ssid = "home", .bssid = "aa:bb"});
  }
  // The last record, as it prints without what isn't set and without the fields that every header has.
  std::string last() {
    std::string text = apache::thrift::to_string(sent.back().item);
    for (size_t end; (end = text.find("=<null>")) != text.npos;) {
      const size_t begin = text.find_last_of("( ", end) + 1;
      text[begin - 1] == ' ' ? text.erase(begin - 2, end + 9 - begin) : text.erase(begin, end + 9 - begin);
    }
    for (const std::string_view common :
         {"ReportItem(uri=", "sid=S1, ", "cname=room, ", "lts=1700000000000"}) {
      if (const size_t at = text.find(common); at != text.npos) text.erase(at, common.size());
    }
    return text;
  }
  Counters lastCounters() { return countersOf(sent.back().item); }
  Counters periodicReport() {
    sent.clear();
    reporter.reportCounters();
    return sent.empty() ? Counters() : lastCounters();
  }

  std::vector<Sent> sent;
  TestContext context{services(), "app1"};
  CallContext call{*context, ""};
  CallSignals& signals = call.signals();
  CallReporter reporter{call};
};

TEST_F(CallReporterTest, AQuitHasTheseBytes) {
  call.session().channelId = 0x11223344;
  call.session().uid = 4294967295;
  signals.leaveChannel();
  ASSERT_THAT(sent, SizeIs(1));
  EXPECT_EQ(sent[0].hex, "15da0f0cda0f1c180253311804726f6f6d1688cd9192021680a0abfef96226feffffff1f000000");
  EXPECT_EQ(sent[0].retries, 5);
}

TEST_F(CallReporterTest, TheSessionTellsOfTheNetworkWhatItsKindAllows) {
  const auto session = [&](int32_t network, int32_t countryFlag) {
    setNetwork(network);
    call.session().countryFlag = countryFlag;
    signals.joinChannel({});
    return last();
  };
  EXPECT_THAT(
      session(kNetworkLan, 1),
      AllOf(HasSubstr("vk=app1, ver=1.7.4_"), HasSubstr("net1=1, siglevel=3, os1=8, did="),
            HasSubstr("info=, channelMode=0, cheVer="),
            HasSubstr("channelProfile=0, netSubType=0, clientType=1, clientRole=2"), Not(HasSubstr("pnq"))));
  EXPECT_THAT(session(kNetworkWifi, -1), HasSubstr("net1=2, siglevel=3, os1"));
  EXPECT_THAT(session(kNetworkWifi, 1), HasSubstr("net1=2, ssid=home, bssid=aa:bb, siglevel=3, os1"));
  call.parameters().network.lastmileTest.set(true);
  call.previousSession() = {{2, 7}, "cut", "failed"};
  EXPECT_THAT(session(kNetwork4G, 1),
              AllOf(HasSubstr("net1=5, siglevel=3, rssi=-70"), HasSubstr("pnq=2, lost=7, info=, lsid=cut"),
                    HasSubstr("fsid=failed")));
  signals.networkChanged(false, 0, 0);
  EXPECT_THAT(last(), HasSubstr("networkType=5, networkSubType=0, localIp=, siglevel=3, rssi=-70)"));
}

TEST_F(CallReporterTest, TheDirectorysAnswerLendsChannelAndUserUntilTheSessionHasThem) {
  const SocketAddress server = SocketAddress::fromText("127.0.0.2", 8000);
  signals.vocsResult({.cid = 5, .uid = 6, .responder = server, .count = 1, .elapsedMs = 40});
  EXPECT_THAT(last(), HasSubstr("cid=5, , uid=6, success=1, elapse=250), serverIp=127.0.0.2, firstSuccess=1, "
                                "responseTime=40)"));
  call.session().channelId = 8;
  call.session().uid = 9;
  signals.vocsResult({.cid = 5, .uid = 6, .timedOut = {server, {}}, .count = 1, .error = 104, .code = 3});
  EXPECT_THAT(last(), HasSubstr("cid=8, , uid=9, success=0, elapse=250), ec=104, sc=3, responseTime=0, "
                                "serverIpList=[127.0.0.2, ])"));
}

TEST_F(CallReporterTest, EachEventFillsItsRecord) {
  const AddressEntry server = {"127.0.0.9", {3000}}, seenAs = {"127.0.0.1", {5001}};
  const struct {
    std::function<void()> event;
    const char* uri;
    const char* fields;
  } kCases[] = {
      {[&] { signals.peerOnline(7, 30); }, "1006", "elapse=30), peerUid=7)"},
      {[&] { signals.firstVideoFrame(true, 0, 640, 360, 31); }, "1007", "elapse=31), height=360, width=640)"},
      {[&] { signals.firstVideoFrame(false, 7, 64, 36, 32); }, "1008",
       "elapse=32), peerUid=7, height=36, width=64)"},
      {[&] { signals.firstRemoteVideoDecoded(7, 64, 36, 33); }, "1024",
       "elapse=33), peerUid=7, height=36, width=64)"},
      {[&] {
         signals.videoStreamSwitchEvent({VideoStreamSwitchEvent::kAnswered, 7, 1, 3, 10, 20});
       },
       "1025", "elapse=250, peer=7), eventType=2, expectedStream=1, requestId=3, beginTs=10, endTs=20)"},
      {[&] { signals.p2pOpen(); }, "1016", "elapse=250))"},
      {[&] {
         signals.p2pJoinIce(7, 1, {{server, seenAs}}, {seenAs});
       },
       "1014",
       "peerUid=7, openTs=1, externalAddresses={127.0.0.9:3000: 127.0.0.1:5001}, "
       "localAddress=[127.0.0.1:5001])"},
      {[&] { signals.p2pStartStun(7, 1, 2); }, "1012", "peerUid=7, openTs=1, joinIceTs=2)"},
      {[&] { signals.p2pStunSucceeded(7, 1, 2, 3, "a:1"); }, "1015",
       "joinIceTs=2, startStunTs=3, peerAddr=a:1)"},
      {[&] { signals.p2pSendDataBeginning(7, 1, 2, 3, 4); }, "1013",
       "joinIceTs=2, startStunTs=3, succStunTs=4)"},
      {[&] { signals.p2pSwitch(1); }, "1018", "status=1, reportTs=1700000000000)"},
      {[&] {
         signals.p2pStunStat({20, "s", "r", "me", "you", "here", "there"});
       },
       "1019", "code=20, stunId=s, resource=r, fromId=me, toId=you, sourceIp=here, destIp=there)"},
      {[&] { reporter.reportNetOb2("text"); }, "1021", "PelkoHeader(), payload=text)"},
  };
  for (const auto& [event, uri, fields] : kCases) {
    event();
    EXPECT_THAT(last(), AllOf(::testing::StartsWith(uri), HasSubstr(fields)));
  }
  sent.clear();
  signals.peerOnline(8, 40);
  EXPECT_EQ(reporter.reportNetOb4(""), -2);
  EXPECT_THAT(sent, IsEmpty());
  // The bytes go as a list of three, not as a text.
  reporter.reportNetOb3("ab\xff");
  EXPECT_THAT(sent.at(0).hex, ::testing::EndsWith("19336162ff0000"));
}

TEST_F(CallReporterTest, VideoCountersFollowLevelStreamAndRole) {
  const auto report = std::make_shared<VideoStatsReport>(
      VideoStatsReport{.sentKbps = 500, .sentFrameRate = 15, .smallSentKbps = 50, .smallSentFrameRate = 5});
  report->raw = {.high = {.width = 640, .height = 360, .quantizer = 30},
                 .rttMs = 41,
                 .lossPercent = 2,
                 .targetKbps = 600,
                 .minFecLevel = 9,
                 .uplinkFreezes = 1,
                 .uplinkFreezeMs = 700};
  report->remotes = {{.uid = 7,
                      .delayMs = 80,
                      .receivedKbps = 400,
                      .receivedFrameRate = 14,
                      .width = 64,
                      .height = 36,
                      .decodedFrameRate = 13,
                      .raw = {.lossPercentAfterFec = 3,
                              .failedDecodes = 4,
                              .streamType = 1,
                              .quantizer = 28,
                              .freezes = 2,
                              .freezeMs = 1300}}};
  signals.videoStats(report);
  ASSERT_THAT(sent, SizeIs(2));
  EXPECT_EQ(countersOf(sent[0].item), (Counters{{83, 500},
                                                {84, 15},
                                                {88, 50},
                                                {89, 5},
                                                {85, 640},
                                                {86, 360},
                                                {87, 30},
                                                {90, 41},
                                                {91, 2},
                                                {92, 600},
                                                {109, 9},
                                                {156, 1},
                                                {157, 700}}));
  EXPECT_FALSE(sent[0].item.pelkoCounter.header.__isset.peer);
  EXPECT_EQ(lastCounters(), (Counters{{135, 400},
                                      {136, 14},
                                      {137, 64},
                                      {138, 36},
                                      {97, 80},
                                      {98, 3},
                                      {99, 1},
                                      {100, 4},
                                      {75, 13},
                                      {139, 28},
                                      {152, 2},
                                      {153, 1300}}));
  EXPECT_THAT(last(), HasSubstr("PelkoHeader(, peer=7)"));
  EXPECT_EQ(sent[1].retries, 2);

  call.parameters().session.reportLevel.set(40);
  call.parameters().session.channelProfile.set(kChannelLiveBroadcasting);
  signals.videoStats(report);
  EXPECT_THAT(lastCounters(), AllOf(Contains(Key(112)), Contains(Key(164))));
  call.setClientRole(kRoleBroadcaster);
  signals.videoStats(report);
  EXPECT_THAT(lastCounters(), Contains(Key(158)));
  call.session().roleUpgraded = true;
  signals.videoStats(report);
  EXPECT_THAT(lastCounters(), Contains(Key(164)));
}

TEST_F(CallReporterTest, StreamCountersIgnoreTheLevelAndOn2GAreSentWhenTheyChange) {
  call.parameters().session.reportLevel.set(0);
  PeerNetStat stat{.bitrateKbps = 8, .jitter95 = 20, .loss = 3, .delay = 15, .packetRate = 30};
  signals.peerCounters(7, 0xc002, stat);
  EXPECT_EQ(lastCounters(), (Counters{{201, 8}, {202, 30}, {203, 35}, {204, 3}}));
  signals.streamMessageError({7, 1, 117, 2, 5});
  EXPECT_EQ(lastCounters(), (Counters{{204, 117}, {205, 2}, {206, 5}}));
  signals.peerCounters(7, 6, stat);
  signals.streamMessageError({7, 0xc000, 117, 2, 5});
  EXPECT_THAT(sent, SizeIs(2));

  setNetwork(kNetwork2G);
  stat.packetRate = 31;
  signals.peerCounters(7, 2, stat);
  EXPECT_EQ(lastCounters(), (Counters{{202, 31}, {204, 3}}));
  // The record is sent although no counter passes.
  reporter.reportWebAgentVideoStats({7, {1, 2, 3, 4}});
  EXPECT_THAT(last(), HasSubstr("items=[]"));
  call.parameters().session.reportLevel.set(30);
  reporter.reportWebAgentVideoStats({7, {1, 2, 3, 4}});
  EXPECT_EQ(lastCounters(), (Counters{{122, 1}, {123, 3}, {125, 2}, {124, 4}}));
}

TEST_F(CallReporterTest, SlotsAreSentWhenTheyChangeAndSomeAlways) {
  const Counters always = {{25, 0}, {33, 0}, {36, 0}, {37, 0}, {38, 0}, {39, 0}, {40, 0}, {41, 0}, {43, 0}};
  EXPECT_THAT(periodicReport(), AllOf(SizeIs(10), Contains(std::pair(16, -1)), IsSupersetOf(always)));
  EXPECT_EQ(periodicReport(), always);

  // A receiver that clears a slot on hearing of the report has made no change.
  SlotOwner slots;
  signals.countersReported.connect(&slots, [&] { reporter.counters()[40] = 0; });
  reporter.counters()[40] = 77;
  EXPECT_THAT(periodicReport(), Contains(std::pair(26, 77)));
  EXPECT_EQ(periodicReport(), always);

  call.parameters().session.reportLevel.set(40);
  std::iota(reporter.counters().begin(), reporter.counters().end(), 1000);
  EXPECT_THAT(periodicReport(),
              AllOf(SizeIs(90), IsSupersetOf(Counters{{3, 1002}, {18, 1037}, {148, 1009}})));

  setNetwork(kNetwork2G);
  reporter.counters()[55] = reporter.counters()[2] = 1;
  EXPECT_THAT(periodicReport(), IsEmpty());
  EXPECT_THAT(sent, IsEmpty());
  reporter.counters()[13] = 50;
  EXPECT_EQ(periodicReport(), (Counters{{12, 50}}));
}

TEST(ReportedCallTest, TellsOfItselfFromTheJoinToTheEnd) {
  testing::ClockedCall world;
  testing::ClockedClient &ann = world.addClient(1), &bob = world.addClient(2);
  ann.join();
  bob.join();
  world.run(10'100);
  ann.call().leaveChannel();
  world.run(20);
  std::vector<int32_t> uris = ann.reportedUris();
  EXPECT_EQ(std::erase(uris, 1022), 5u);
  EXPECT_EQ(std::erase(uris, 1023), 5u);
  EXPECT_THAT(uris, ElementsAre(1001, 1021, 1002, 1003, 1006, 1000, 1005));
  const PelkoVos login = world.collector.items(1003).at(0).pelkoVos;
  EXPECT_TRUE(login.header.success && login.firstSuccess);
  EXPECT_EQ(login.serverIp, "127.0.0.1");
  EXPECT_EQ(login.channelCount, 1);
  EXPECT_EQ(world.collector.items(1000).at(0).pelkoCounter.header.lts, 1'700'000'008'000);
}

}  // namespace
}  // namespace vocta::rtc
