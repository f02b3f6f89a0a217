// A call whose media and messages go over a direct link, on a clock that the tests move.

#include "call_engine/call_manager.h"

#include <gmock/gmock.h>

#include "context/cache_manager.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "context/mock_call_services.h"
#include "context/test_context.h"
#include "context/video_stats_report.h"
#include "network/network_monitor.h"
#include "network/test_loop.h"

namespace vocta::rtc {
namespace {

using testing::_;
using testing::AllOf;
using testing::Contains;
using testing::DoAll;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::NiceMock;
using testing::Not;
using testing::Return;
using testing::SetArgReferee;
using testing::SizeIs;
using testing::StartsWith;

constexpr uint32_t kUser = 1001;
constexpr uint32_t kPeer = 2002;

struct DirectTraffic {
  std::vector<PeerLinkPacket> messages;
  std::vector<VideoLinkPacket> video;
  std::vector<StreamLinkPacket> streamMessages;
  std::vector<uint32_t> syncs;  // the last number of each
};

class FakeDirectLink : public IDirectLink {
 public:
  explicit FakeDirectLink(DirectTraffic& traffic) : m_traffic(traffic) {}

  bool isUsable() const override { return false; }
  uint16_t peerDelay() const override { return 40; }
  uint32_t transferredBytes() const override { return 0; }
  bool sendVideoPacket(const VideoLinkPacket& packet) override { return take(m_traffic.video, packet); }
  bool sendPeerMessage(const PeerLinkPacket& packet) override { return take(m_traffic.messages, packet); }
  bool sendStreamMessage(const StreamLinkPacket& packet) override {
    return take(m_traffic.streamMessages, packet);
  }
  bool sendStreamSync(uint16_t, uint32_t, uint32_t lastSeq) override {
    return take(m_traffic.syncs, lastSeq);
  }
  bool sendStreamResendRequest(std::string_view) override { return true; }

 private:
  static bool take(auto& list, const auto& packet) {
    list.push_back(packet);
    return true;
  }

  DirectTraffic& m_traffic;
};

struct FakeReporter : ICallReporter {
  explicit FakeReporter(std::vector<int32_t>& slots) : slots(slots) { slots.assign(107, 0); }
  std::span<int32_t> counters() override { return slots; }
  void reportCounters() override { ++slots[0]; }  // a slot that is never sent
  int reportWebAgentVideoStats(const WebAgentVideoStats& stats) override { return stats.counters[0]; }
  int reportNetOb2(std::string_view) override { return 0; }
  int reportNetOb3(std::string_view) override { return 0; }
  int reportNetOb4(std::string_view) override { return 0; }
  std::vector<int32_t>& slots;
};

std::string packed(const Packet& message) {
  Packer packer;
  const auto bytes = message.pack(packer);
  return {bytes.begin(), bytes.end()};
}

template <class M>
M unpacked(const std::string& text) {
  Unpacker unpacker(text.data(), text.size());
  uint16_t service = 0, uri = 0;
  EXPECT_TRUE(unpacker.checkHeader(service, uri));
  M message;
  message.unmarshal(unpacker);
  EXPECT_EQ(std::pair(message.service, message.uri), std::pair(M::kMessageService, M::kMessageUri));
  return message;
}

class CallManagerTest : public testing::Test {
 protected:
  CallManagerTest() {
    context->resetTaskContext(std::make_unique<CallContext>(*context, ""));
    settings().network.channelMode.set(3);
    settings().network.vocsList.set({"127.0.0.1"});
    settings().network.vocsPort.set(9);  // whose service never answers
  }
  ~CallManagerTest() override { settings().session.clientType.set(3); }  // leaves without ceremony

  CallServices services() {
    CallServices services;
    services.callManager = [this](CallContext& call) {
      CallCompanions companions;
      companions.directLink = [this](CallContext&) { return std::make_unique<FakeDirectLink>(sent); };
      companions.reporter = [this](CallContext&) { return std::make_unique<FakeReporter>(slots); };
      return std::make_unique<CallManager>(call, companions);
    };
    services.peerManager = [this](CallContext&) {
      auto manager = std::make_unique<NiceMock<MockPeerManager>>();
      peers = manager.get();
      return manager;
    };
    services.mediaEngine = [this](CallContext&) {
      auto engine = std::make_unique<NiceMock<MockMediaEngine>>();
      media = engine.get();
      ON_CALL(*media, getEngineEvents(_)).WillByDefault(DoAll(SetArgReferee<0>(std::ref(events)), Return(0)));
      return engine;
    };
    return services;
  }

  CallContext& call() { return *context->getTaskContext(); }
  RtcParameters& settings() { return call().parameters(); }
  CallManager& manager() { return static_cast<CallManager&>(*call().callManager()); }
  void run(uint32_t ms) { advance(context->networkEngine(), ms); }
  void set(const char* parameters) { context->parameterRegistry().setParameters(parameters, true, true); }
  void beginToJoin() {
    JoinChannelCommand request;
    request.channelKey = "key";
    request.channelName = "room";
    request.uid = kUser;
    EXPECT_EQ(call().joinChannel(request), 0);
  }
  void join() {
    beginToJoin();
    manager().onLinkStateChanged(0, 0);
    context.takeEvents();
    sent.messages.clear();
  }
  void receive(const Packet& command, uint32_t uid = kPeer) {
    PeerLinkPacket packet;
    packet.uid = uid;
    packet.payload = packed(command);
    manager().onPeerMessage(packet);
  }

  // As the application last heard them.
  RtcStats lastStats(const std::string& event) {
    RtcStats stats{};
    for (const std::string& heard : context.takeEvents()) {
      if (!heard.starts_with(event + " ")) continue;
      std::istringstream(heard.substr(event.size())) >> stats.duration >> stats.txBytes >> stats.rxBytes >>
          stats.txKBitrate >> stats.rxKBitrate >> stats.rxAudioKBitrate >> stats.txAudioKBitrate >>
          stats.rxVideoKBitrate >> stats.txVideoKBitrate >> stats.users;
    }
    return stats;
  }

  DirectTraffic sent;
  std::vector<int32_t> slots;
  media::ChatEngineEventData events;
  TestContext context{services()};
  NiceMock<MockPeerManager>* peers = nullptr;
  NiceMock<MockMediaEngine>* media = nullptr;
};

// --- Said and heard between the members of a channel

TEST_F(CallManagerTest, TellsThePeersOfItselfAndSaysGoodBye) {
  join();
  run(3100);
  ASSERT_THAT(sent.messages, SizeIs(1));
  EXPECT_EQ(sent.messages[0].uid, kUser);
  EXPECT_EQ(unpacked<PeerStateMessage>(sent.messages[0].payload).flags, 0u);

  set(R"({"rtc.audio.mute_me": true})");
  set(R"({"rtc.video.enabled": true, "rtc.video.mute_me": true})");
  NetworkInfo network;
  network.type = kNetwork4G;
  context->networkMonitor().update(network);
  ASSERT_THAT(sent.messages, SizeIs(5));
  EXPECT_EQ(unpacked<PeerStateMessage>(sent.messages[1].payload).flags, 0x01u);
  EXPECT_EQ(unpacked<PeerStateMessage>(sent.messages[2].payload).flags, 0x11u);
  EXPECT_EQ(unpacked<PeerStateMessage>(sent.messages[3].payload).flags, 0x13u);
  EXPECT_EQ(unpacked<PeerStateMessage>(sent.messages[4].payload).networkType, kNetwork4G);
  EXPECT_EQ(slots[65], kNetwork4G);

  sent.messages.clear();
  call().leaveChannel();
  ASSERT_THAT(sent.messages, SizeIs(4));
  for (const PeerLinkPacket& message : sent.messages) EXPECT_EQ(message.payload, packed(PeerQuit()));
  EXPECT_NE(sent.messages[0].seq, sent.messages[1].seq);
}

TEST_F(CallManagerTest, ManyPeersAndAudienceHearNothingOfIt) {
  struct Case {
    int32_t profile, role, clientType;
    size_t peers;
    bool isTold;
  };
  const Case cases[] = {
      {kChannelCommunication, kRoleAudience, 1, 20, true},
      {kChannelCommunication, kRoleAudience, 1, 21, false},
      {kChannelCommunication, kRoleAudience, 3, 0, false},
      {kChannelLiveBroadcasting, kRoleBroadcaster, 1, 0, true},
      {kChannelLiveBroadcasting, kRoleAudience, 1, 0, false},
  };
  join();
  const auto tells = [&] {
    sent.messages.clear();
    set(R"({"rtc.audio.mute_me": true})");
    return !sent.messages.empty();
  };
  for (const Case& each : cases) {
    settings().session.channelProfile.set(each.profile);
    settings().session.clientType.set(each.clientType);
    ON_CALL(*peers, peerCount()).WillByDefault(Return(each.peers));
    call().setClientRole(each.role);
    run(10'010);
    EXPECT_EQ(tells(), each.isTold) << each.profile << each.role << each.clientType << " " << each.peers;
  }
  // A user who has just become audience still has something to say.
  call().setClientRole(kRoleBroadcaster);
  call().setClientRole(kRoleAudience);
  run(9'500);
  EXPECT_TRUE(tells());
  EXPECT_TRUE(sent.messages[0].allowedForAudience);
  run(500);
  EXPECT_FALSE(tells());
  call().leaveChannel();
  EXPECT_THAT(sent.messages, IsEmpty());
}

TEST_F(CallManagerTest, PeersCommandWhatIsTheirs) {
  join();
  {
    const testing::InSequence order;
    EXPECT_CALL(*peers, setPeerAudioMuted(kPeer, true));
    EXPECT_CALL(*peers, touchPeer(kPeer));
    EXPECT_CALL(*peers, setPeerVideoMuted(kPeer, false));
    EXPECT_CALL(*peers, touchPeer(kPeer));
    EXPECT_CALL(*peers, setPeerRemoteState(kPeer, 0x11));
    EXPECT_CALL(*peers, touchPeer(kPeer));
    EXPECT_CALL(*peers, removePeer(kPeer, IPeerManager::kBecameAudience, _));
    EXPECT_CALL(*peers, removePeer(kPeer, IPeerManager::kQuit, _));
  }
  receive(PeerMuteAudio());
  receive(PeerUnmuteVideo());
  PeerStateMessage state;
  state.flags = 0x11;
  receive(state);
  state.flags = 0x80;
  receive(state);
  receive(PeerQuit());
  receive(Packet(99, 99));
  PeerLinkPacket cut;
  cut.uid = kPeer;
  cut.payload = packed(state).substr(0, 8);
  manager().onPeerMessage(cut);

  // Repeats are done with when they were heard once.
  EXPECT_CALL(*peers, onPeerMessage(_)).WillOnce(Return(1));
  EXPECT_CALL(*peers, setPeerAudioMuted(_, _)).Times(0);
  receive(PeerMuteAudio());
}

TEST_F(CallManagerTest, MediaEnginesTalkToEachOther) {
  join();
  PeerEngineMessage message;
  message.message = "rtcp";
  EXPECT_CALL(*media, onEngineMessage(kPeer, testing::Eq("rtcp"), false)).Times(2);
  for (uint32_t target : {0u, kUser, kUser + 1}) {
    message.target = target;
    receive(message);
  }
  sent.messages.clear();
  manager().sendEngineMessage("packed", false);
  ASSERT_THAT(sent.messages, SizeIs(1));
  EXPECT_EQ(sent.messages[0].payload, "packed");
}

TEST_F(CallManagerTest, APeerChoosesTheCodec) {
  join();
  std::vector<std::string> codecs;
  ON_CALL(*media, setAudioCodec(_)).WillByDefault([&](const AudioCodecSettings& settings) {
    codecs.push_back(settings.codecName.value_or("unchanged"));
    return 0;
  });
  PeerAudioCodecSwitch command;
  for (uint8_t codec : {'x', 'U', 'T', 'Z'}) {
    command.codec = {codec};
    receive(command);
  }
  EXPECT_THAT(codecs, ElementsAre("OPUS", "RYXA", "HELP"));
  EXPECT_TRUE(call().session().codecSwitchReceived);

  // A client that hears that the other one was told to switch switches too, once.
  call().session().codecSwitchReceived = false;
  EXPECT_CALL(*media, setVideoSettings(Field(&VideoSettings::codec, 0))).Times(1);
  PeerStateMessage state;
  state.flags = PeerStateMessage::kCodecSwitchReceived;
  receive(state);
  receive(state);
}

// --- Media and data

TEST_F(CallManagerTest, SilenceTravelsBetweenThePeers) {
  join();
  AudioLinkPacket silence;
  silence.seq = 5;
  silence.senderClock = 0x1234;
  silence.payloadType = 85;
  silence.timestamp = 640;
  silence.payload = "\x10";
  manager().sendAudioPacket(silence);
  ASSERT_THAT(sent.messages, SizeIs(1));
  const std::string message = sent.messages[0].payload;
  EXPECT_EQ(unpacked<VosAudioPacket>(message).length, 8);

  // The message, as the other side would get it from us.
  PeerLinkPacket relayed;
  relayed.uid = kUser;
  relayed.payload = message;
  EXPECT_CALL(*media, onAudioPacket(AllOf(
                          Field(&AudioLinkPacket::uid, kUser), Field(&AudioLinkPacket::seq, 5),
                          Field(&AudioLinkPacket::senderClock, 0x1234),
                          Field(&AudioLinkPacket::payloadType, 85), Field(&AudioLinkPacket::timestamp, 640u),
                          Field(&AudioLinkPacket::payload, "\x10"), Field(&AudioLinkPacket::kind, 0))));
  manager().onPeerMessage(relayed);
  relayed.uid = kPeer;  // speaks for another
  manager().onPeerMessage(relayed);
}

TEST_F(CallManagerTest, MutedMediaStaysHere) {
  join();
  VideoLinkPacket video;
  manager().sendVideoPacket(video);
  video.payload = "picture";
  manager().sendVideoPacket(video);
  EXPECT_THAT(sent.video, SizeIs(1));
  settings().video.muteMe.set(true);
  settings().audio.muteMe.set(true);
  manager().sendVideoPacket(video);
  AudioLinkPacket silence;
  silence.payload = "silence";
  manager().sendAudioPacket(silence);
  EXPECT_THAT(sent.video, SizeIs(1));
  EXPECT_THAT(sent.messages, IsEmpty());
  EXPECT_CALL(*media, muteLocalVideo(false));
  set(R"({"rtc.video.mute_me": false})");

  EXPECT_CALL(*media, onAudioPacket(_)).Times(0);
  EXPECT_CALL(*peers, onAudioPacket(_)).WillOnce(Return(0)).WillOnce(Return(1));
  settings().audio.mutePeers.set(true);
  manager().onAudioPacket(silence);
  settings().audio.mutePeers.set(false);
  manager().onAudioPacket(silence);
}

TEST_F(CallManagerTest, DataStreamsAreSynchronisedWhileThereIsALink) {
  join();
  const uint16_t stream = context->dataStreams().create(true, true);
  uint32_t sequence = 0;
  context->dataStreams().admit(stream, 5, sequence);
  manager().sendStreamMessage(stream, sequence, "hello");
  ASSERT_THAT(sent.streamMessages, SizeIs(1));
  EXPECT_EQ(sent.streamMessages[0].payload, "hello");
  EXPECT_TRUE(manager().streamCache()->find(stream, 1));
  run(2100);
  EXPECT_THAT(sent.syncs, ElementsAre(1, 1));
  manager().onLinkStateChanged(0, 106);
  run(2100);
  EXPECT_THAT(sent.syncs, SizeIs(2));
  manager().onLinkStateChanged(0, 0);
  run(2100);
  EXPECT_THAT(sent.syncs, SizeIs(4));

  StreamLinkPacket message;
  message.uid = kPeer;
  message.streamId = 3;
  message.payload = "answer";
  manager().onStreamMessage(message);
  EXPECT_CALL(*peers, onStreamMessageResend(_)).WillOnce(Return(1));
  manager().onStreamMessageResend(message);
  EXPECT_THAT(context.takeEvents(), Contains("stream message 2002 3 answer").Times(1));
  call().leaveChannel();
  EXPECT_EQ(sent.streamMessages.back().streamSeq, 2u);
  EXPECT_EQ(sent.streamMessages.back().payload, "");
}

TEST_F(CallManagerTest, TheFirstMessageIsSaidAgainAheadOfWhatFollowsIt) {
  join();
  const uint16_t stream = context->dataStreams().create(true, true);
  for (uint32_t sequence = 1; sequence <= 3; ++sequence)
    manager().sendStreamMessage(stream, sequence, "text");
  run(5000);
  std::vector<uint32_t> sequences;
  for (const StreamLinkPacket& packet : sent.streamMessages) sequences.push_back(packet.streamSeq);
  EXPECT_THAT(sequences, ElementsAre(1, 1, 2, 3, 1));
}

TEST_F(CallManagerTest, MessagesAreSaidAgainOnceTheOthersCanHearThemAndBeforeTheGoodBye) {
  const uint16_t stream = context->dataStreams().create(true, true);
  const auto write = [&](const char* text) {
    uint32_t sequence = 0;
    context->dataStreams().admit(stream, 5, sequence);
    manager().sendStreamMessage(stream, sequence, text);
  };
  const auto takeTexts = [&] {
    std::vector<std::string> texts;
    for (const StreamLinkPacket& packet : std::exchange(sent.streamMessages, {}))
      texts.push_back(packet.payload);
    return texts;
  };
  beginToJoin();
  write("early");
  run(6000);
  sent = {};
  manager().onLinkStateChanged(0, 0);
  // Receivers take what was sent long before its neighbours for another stream's.
  EXPECT_EQ(sent.streamMessages.at(0).sendTimeMs, static_cast<uint32_t>(steadyMs()));
  EXPECT_THAT(takeTexts(), ElementsAre("early"));
  run(2010);
  manager().onLinkStateChanged(0, 106);
  write("apart");
  sent = {};
  manager().onLinkStateChanged(0, 0);
  EXPECT_THAT(takeTexts(), ElementsAre("apart"));

  write("old");
  run(2010);
  write("last");
  const uint32_t sendTimeMs = sent.streamMessages.back().sendTimeMs;
  sent = {};
  run(10);
  call().leaveChannel();
  EXPECT_EQ(sent.streamMessages.at(1).sendTimeMs, sendTimeMs);  // or it would count as new
  EXPECT_THAT(takeTexts(), ElementsAre("last", "last", ""));
}

// --- The link

TEST_F(CallManagerTest, AnInterruptedCallIsLostAfterAWhile) {
  join();
  manager().onLinkJoined(0);
  manager().onLinkStateChanged(0, 106);
  run(9'500);
  EXPECT_THAT(context.takeEvents(), AllOf(Contains("interrupted"), Not(Contains("lost"))));
  run(500);
  EXPECT_THAT(context.takeEvents(), Contains("lost"));
  EXPECT_EQ(call().session().connectionState, ConnectionState::kLost);
  manager().onLinkStateChanged(0, 0);
  manager().onLinkJoined(0);
  EXPECT_THAT(context.takeEvents(), Contains(StartsWith("rejoin")));
  EXPECT_EQ(call().session().connectionState, ConnectionState::kConnected);
  run(20'000);
  EXPECT_THAT(context.takeEvents(), Not(Contains("lost")));
}

TEST_F(CallManagerTest, RemembersSessionsThatWereCutOffOrNeverJoined) {
  CacheDocument& cache = context->cacheManager().document();
  cache.__set_lastSid("cut off");
  beginToJoin();
  EXPECT_EQ(cache.lastSid, call().session().sessionId);
  const std::string failed = cache.lastSid;
  call().leaveChannel();
  EXPECT_EQ(cache.lastSid, "");
  EXPECT_EQ(cache.failedSid, failed);
  join();
  EXPECT_EQ(cache.failedSid, "");
  manager().onLinkStateChanged(0, 106);  // the link is lost
  call().leaveChannel();
  EXPECT_EQ(cache.failedSid, "");
  beginToJoin();
  call().leaveChannel();
  EXPECT_NE(cache.failedSid, "");
}

TEST_F(CallManagerTest, ANoticeIsGivenThreeTimes) {
  int notices = 0;
  std::unique_ptr<RepeatedPacketSender> slot;
  const auto repeat = [&] {
    slot = std::make_unique<RepeatedPacketSender>(context->networkEngine(), slot, 2, 2000, PeerMuteAudio(),
                                                  [&](const Packet&) { ++notices; });
  };
  repeat();
  run(1500);
  EXPECT_EQ(notices, 1);
  repeat();  // takes the place of the first
  run(4500);
  EXPECT_EQ(notices, 4);
  run(2000);
  EXPECT_EQ(notices, 4);
  EXPECT_FALSE(slot);
}

// --- Statistics

TEST_F(CallManagerTest, TellsTheApplicationHowTheCallGoes) {
  join();
  ON_CALL(*peers, peerCount()).WillByDefault(Return(2));
  AudioLinkPacket voice;
  voice.payload.assign(1000, 'v');
  const auto receive = [&] {
    for (int i = 0; i < 25; ++i) manager().onAudioPacket(voice);
    context->networkEngine().traffic().countReceived(50'000);
  };
  receive();
  run(2010);
  RtcStats stats = lastStats("stats");
  EXPECT_EQ(std::tuple(stats.duration, stats.rxBytes, stats.rxKBitrate, stats.users),
            std::tuple(2u, 50'000u, 0, 3u));
  receive();
  run(2000);
  stats = lastStats("stats");
  EXPECT_EQ(std::tuple(stats.duration, stats.rxBytes, stats.users), std::tuple(4u, 100'000u, 3u));
  EXPECT_NEAR(stats.rxKBitrate, 200, 2);
  EXPECT_NEAR(stats.rxAudioKBitrate, 100, 1);
  EXPECT_EQ(stats.rxVideoKBitrate, 0);
  settings().session.clientType.set(3);
  call().leaveChannel();
  EXPECT_EQ(lastStats("leave").rxBytes, 100'000u);
  join();
  run(2010);
  EXPECT_EQ(lastStats("stats").rxBytes, 0u);
}

TEST_F(CallManagerTest, FillsTheQualityReport) {
  events.captureCalls = 1'000'000;  // of calls before this one
  join();
  run(2010);
  events.captureCalls += 180;  // 30 in a second
  events.playoutCalls += 120;  // switched on a moment ago
  events.encodedFrames += 100;
  events.captureMs += 300;
  for (int i = 0; i < 2; ++i) manager().onRemoteAudioStat({8, 100, 90, 10, 200, 100, 2000});
  VideoStatsReport video;
  video.raw = {.high = {.bytes = 100'000},
               .encodeMs = 90,
               .captureWidth = 640,
               .captureHeight = 360,
               .capturedFrames = 30,
               .encodedFrames = 30,
               .intervalMs = 2000};
  video.remotes.push_back(
      {.raw = {
           .renderedFrames = 28, .packets = 200, .decodedFrames = 30, .decodeMs = 60, .intervalMs = 2000}});
  for (int i = 0; i < 2; ++i) manager().onVideoCodecStat(video);
  VideoLinkPacket picture;
  picture.payload = "picture";
  picture.codec = 2;
  picture.flags = 4;
  for (int i = 0; i < 60; ++i) manager().sendVideoPacket(picture);
  settings().audio.mutePeers.set(true);
  EXPECT_EQ(manager().reportWebAgentVideoStats({.uid = 9, .counters = {122}}), 122);
  EXPECT_EQ(slots[0], 0);
  run(6000);
  EXPECT_EQ(slots[0], 1);

  const std::pair<size_t, int> expected[] = {
      {21, 2},  {27, 0},   {28, 150}, {29, 100}, {36, 1},   {39, 2},   {52, kRoleAudience},
      {60, 40}, {72, 16},  {73, 50},  {77, 50},  {79, 640}, {80, 360}, {81, 15},
      {83, 15}, {89, 400}, {92, 100}, {96, 14},  {105, 0},
  };
  for (const auto& [slot, value] : expected) EXPECT_EQ(slots[slot], value) << slot;
  EXPECT_NEAR(slots[13], 30, 1);
  EXPECT_NEAR(slots[14], 20, 1);
  EXPECT_NEAR(slots[103], 10, 1);
  EXPECT_EQ(slots[26], 150);
  const std::vector<std::string> heard = context.takeEvents();
  EXPECT_THAT(heard, Contains("warning 1021 audio recording device is malfunctioning"));
  EXPECT_THAT(heard, Not(Contains(StartsWith("warning 1020"))));
}

TEST_F(CallManagerTest, DevicesAreNotMeasuredWhileThisMachineSleeps) {
  events.captureCalls = events.playoutCalls = 100;
  join();
  run(2010);
  events.captureCalls = events.playoutCalls = 200;
  advance(context->networkEngine(), 15'000, 15'000);
  EXPECT_EQ(slots[0], 1);  // it was reported
  EXPECT_THAT(context.takeEvents(), Not(Contains(StartsWith("warning 102"))));
}

TEST_F(CallManagerTest, DevicesAreNotMeasuredByTheLastCall) {
  events.captureCalls = 250;
  join();
  events.captureCalls = 100;  // a new media engine begins anew
  run(2010);
  events.captureCalls += 300;
  run(6000);
  EXPECT_NEAR(slots[13], 50, 1);
  EXPECT_THAT(context.takeEvents(), Not(Contains(StartsWith("warning 1021"))));
}

TEST_F(CallManagerTest, DevicesThatRestartForARoleOrASpeakerAreNotSlow) {
  settings().session.channelProfile.set(kChannelLiveBroadcasting);
  events.captureCalls = 100;
  join();
  run(2010);
  const auto isWarnedOfHalfTheCalls = [&] {
    events.captureCalls += 150;
    run(6000);
    return std::ranges::any_of(context.takeEvents(),
                               [](const std::string& event) { return event.starts_with("warning 1021"); });
  };
  call().signals().clientRoleChanged(kRoleAudience, kRoleBroadcaster);
  EXPECT_FALSE(isWarnedOfHalfTheCalls());
  call().signals().peerOnline(7, 0);
  EXPECT_FALSE(isWarnedOfHalfTheCalls());
  EXPECT_TRUE(isWarnedOfHalfTheCalls());
}

TEST_F(CallManagerTest, GradesTheAudioDevices) {
  join();
  std::vector<std::pair<uint32_t, uint32_t>> grades;
  SlotOwner slots;
  call().signals().endpointQuality.connect(&slots, [&](const EndpointQuality& quality) {
    grades.emplace_back(quality.recording, quality.playout);
  });
  // Each pair has the calls of two seconds.
  const std::pair<int, int> calls[] = {{0, 0}, {0, 100}, {60, 100}, {100, 92}, {100, 82}, {100, 0}, {100, 0}};
  run(10);
  for (const auto& [captured, played] : calls) {
    events.captureCalls += captured;
    events.playoutCalls += played;
    run(2000);
  }
  // The first pair is not graded; a bad one counts twice.
  EXPECT_THAT(
      grades,
      ElementsAre(std::pair(kQualityUnknown, kQualityExcellent), std::pair(kQualityBad, kQualityExcellent),
                  std::pair(kQualityBad, kQualityGood), std::pair(kQualityExcellent, kQualityPoor),
                  std::pair(kQualityExcellent, kQualityPoor), std::pair(kQualityExcellent, kQualityUnknown)));
}

TEST_F(CallManagerTest, EachReportBeginsWithoutTheEndpointsFigures) {
  join();
  std::ranges::fill(slots, 1);
  call().signals().countersReported();
  std::vector<size_t> cleared;
  for (size_t slot = 0; slot < slots.size(); ++slot) {
    if (!slots[slot]) cleared.push_back(slot);
  }
  EXPECT_THAT(cleared, ElementsAre(40, 41, 44, 45, 46, 47, 48, 49, 50, 51, 66, 67));
}

TEST(CallStatsTest, Texts) {
  EXPECT_EQ(durationText(59), "59s");
  EXPECT_EQ(durationText(61), "1m1s");
  EXPECT_EQ(durationText(3725), "1h2m5s");
  EXPECT_EQ(byteCountText(1000), "1000");
  EXPECT_EQ(byteCountText(1536), "1.512K");
  EXPECT_EQ(byteCountText(0x100000 + 2048), "1.2M");
}

}  // namespace
}  // namespace vocta::rtc
