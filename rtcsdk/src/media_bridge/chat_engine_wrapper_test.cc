#include "media_bridge/chat_engine_wrapper.h"

#include <gmock/gmock.h>

#include <future>

#include "common/chat_engine_exports.h"
#include "context/call_context.h"
#include "context/join_channel_command.h"
#include "context/mock_call_services.h"
#include "context/string_holder.h"
#include "context/test_context.h"
#include "context/video_stats_report.h"
#include "media_bridge/mock_media_engine.h"
#include "network/network_monitor.h"
#include "network/test_loop.h"
#include "protocol/peer_messages.h"
#include "protocol/vos_messages.h"

namespace {

vocta::media::IChatEngine* g_engine = nullptr;

}  // namespace

extern "C" vocta::media::IChatEngine* createChatEngine(const char*) { return g_engine; }

namespace vocta::rtc {
namespace {

using testing::_;
using testing::AllOf;
using testing::AnyNumber;
using testing::Contains;
using testing::DoAll;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::InSequence;
using testing::IsEmpty;
using testing::NiceMock;
using testing::Not;
using testing::Return;
using testing::SaveArg;
using testing::SizeIs;
using testing::StartsWith;
using testing::StrEq;

constexpr uint32_t kPeer = 7;

struct MockPacketProcessor : PacketProcessor {
  MOCK_METHOD(int, onAudioPacket, (AudioLinkPacket&), (override));
  MOCK_METHOD(int, onVideoPacket, (VideoLinkPacket&), (override));
};

class ChatEngineWrapperTest : public testing::Test {
 protected:
  ChatEngineWrapperTest() {
    g_engine = &engine;
    ON_CALL(engine, init(_)).WillByDefault(DoAll(SaveArg<0>(&observer), Return(0)));
    ON_CALL(engine, getAudioEngine()).WillByDefault(Return(&audio));
    ON_CALL(engine, getVideoEngine()).WillByDefault(Return(&video));
    ON_CALL(engine, startCall()).WillByDefault([this] {
      isCalling = true;
      return 0;
    });
    ON_CALL(engine, stopCall()).WillByDefault([this] {
      isCalling = false;
      return 0;
    });
    ON_CALL(engine, isCalling()).WillByDefault([this] { return isCalling; });
    ON_CALL(engine, setBoolParameter(_, _)).WillByDefault([this](const char* key, bool value) {
      return tell(key, value ? "true" : "false");
    });
    ON_CALL(engine, setIntParameter(_, _)).WillByDefault([this](const char* key, int value) {
      return tell(key, std::to_string(value));
    });
    ON_CALL(engine, setStringParameter(_, _)).WillByDefault([this](const char* key, const char* value) {
      return tell(key, std::string("\"") + value + "\"");
    });
    ON_CALL(engine, setObjectParameter(_, _)).WillByDefault([this](const char* key, const char* value) {
      return tell(key, value);
    });
    ON_CALL(audio, registerTransport(_)).WillByDefault(DoAll(SaveArg<0>(&transport), Return(0)));
    ON_CALL(audio, registerNetEQStatistics(_)).WillByDefault(DoAll(SaveArg<0>(&statistics), Return(0)));
    ON_CALL(video, setListener(_)).WillByDefault(DoAll(SaveArg<0>(&listener), Return(0)));
    ON_CALL(video, startCapture(nullptr)).WillByDefault([this] {
      isCapturing = true;
      return 0;
    });
    ON_CALL(video, stopCapture()).WillByDefault([this] {
      isCapturing = false;
      return 0;
    });
    ON_CALL(video, isCapturing()).WillByDefault([this] { return isCapturing; });
    context->resetTaskContext(std::make_unique<CallContext>(*context, ""));
  }

  CallServices services() {
    CallServices services;
    services.mediaEngine = [](CallContext& call) { return std::make_unique<ChatEngineWrapper>(call); };
    services.callManager = [this](CallContext& call) {
      auto service = std::make_unique<NiceMock<MockCallManager>>();
      manager = service.get();
      ON_CALL(*manager, packetProcessor()).WillByDefault([this] { return processor; });
      ON_CALL(*manager, reportCounters()).WillByDefault([this] { return std::span(counters); });
      ON_CALL(*manager, leave()).WillByDefault([&call] {
        call.signals().leaveChannel();
        return 0;
      });
      return service;
    };
    services.peerManager = [this](CallContext&) {
      auto service = std::make_unique<NiceMock<MockPeerManager>>();
      peers = service.get();
      return service;
    };
    return services;
  }

  int tell(const std::string& key, const std::string& value) {
    told.push_back(key + "=" + value);
    return key == "che.video.early" && !listener ? -19 : 0;
  }
  // The media engine was told a mode, or 0 others, since the last time.
  std::vector<std::string> modes() {
    std::vector<std::string> modes;
    for (const std::string& each : std::exchange(told, {})) {
      if (each.starts_with("che.engine_mode=")) modes.push_back(each.substr(each.find("\"mode\":") + 7, 1));
    }
    return modes;
  }

  CallContext& call() { return *context->getTaskContext(); }
  RtcParameters& settings() { return call().parameters(); }
  ChatEngineWrapper& bridge() { return static_cast<ChatEngineWrapper&>(*call().mediaEngine()); }
  void run(uint32_t ms) { advance(context->networkEngine(), ms); }
  void set(const char* parameters) { context->parameterRegistry().setParameters(parameters, true, true); }
  void beginToJoin() {
    JoinChannelCommand request;
    request.channelKey = "key";
    request.channelName = "room";
    EXPECT_EQ(call().joinChannel(request), 0);
  }
  void join() {
    beginToJoin();
    call().setJoined(true);
    call().signals().linkJoined(0);
  }

  NiceMock<media::MockChatEngine> engine;
  NiceMock<media::MockAudioEngine> audio;
  NiceMock<media::MockVideoEngine> video;
  bool isCalling = false;
  bool isCapturing = false;
  std::vector<std::string> told;
  media::IChatEngineObserver* observer = nullptr;
  media::IAudioTransport* transport = nullptr;
  media::IJitterStatistics* statistics = nullptr;
  media::IVideoListener* listener = nullptr;

  NiceMock<MockCallManager>* manager = nullptr;
  NiceMock<MockPeerManager>* peers = nullptr;
  PacketProcessor* processor = nullptr;
  std::vector<int32_t> counters = std::vector<int32_t>(107);
  TestContext context{services()};
};

// --- The engine and its call

TEST_F(ChatEngineWrapperTest, LivesAndEndsWithTheCall) {
  {
    const InSequence order;
    EXPECT_CALL(engine, init(_));
    EXPECT_CALL(engine, startCall());
    EXPECT_CALL(engine, stopCall()).Times(AnyNumber());
    EXPECT_CALL(engine, terminate());
    EXPECT_CALL(engine, release());
  }
  join();
  call().signals().linkJoined(1);
  EXPECT_THAT(context.takeEvents(), ElementsAre("loaded", "started"));
  call().leaveChannel();
  EXPECT_FALSE(isCalling);
  EXPECT_EQ(call().mediaEngine(), nullptr);
}

TEST_F(ChatEngineWrapperTest, IsMadeInTheContextThatThePlatformLends) {
  struct MockContextProvider : MediaContextProvider {
    MOCK_METHOD(int, acquire, (void*&), (override));
    MOCK_METHOD(int, release, (void*), (override));
  };
  auto provider = std::make_unique<MockContextProvider>();
  int lent = 0;
  EXPECT_CALL(*provider, acquire(_))
      .WillOnce(Return(-1))
      .WillOnce(DoAll(testing::SetArgReferee<0>(&lent), Return(0)));
  EXPECT_CALL(*provider, release(&lent));
  context->setMediaContextProvider(std::move(provider));
  for (int i = 0; i < 2; ++i) {
    join();
    call().leaveChannel();
  }
}

TEST_F(ChatEngineWrapperTest, TellsWhenThereIsNoEngine) {
  g_engine = nullptr;
  join();
  EXPECT_EQ(bridge().muteLocalAudio(true), -7);
  EXPECT_EQ(bridge().startRender(0), -7);
  EXPECT_THAT(context.takeEvents(), Contains("error 1001 load chat engine error"));
  call().leaveChannel();

  g_engine = &engine;
  EXPECT_CALL(engine, startCall()).WillOnce(Return(-1));
  join();
  EXPECT_THAT(context.takeEvents(), Contains("error 1002 start call error"));
}

TEST_F(ChatEngineWrapperTest, ParametersReachTheEngineByTheirType) {
  set(R"({"che.audio.early": true, "che.audio.volume_indication": {"interval": 200}})");
  join();
  EXPECT_THAT(told, AllOf(Contains("che.audio.early=true"),
                          Contains(R"(che.audio.volume_indication={"interval":200})")));
  struct Case {
    const char* value;
    int result;
    const char* told;
  };
  const Case cases[] = {
      {"false", 0, "che.key=false"},         {"2.9", 0, "che.key=2"}, {"\"text\"", 0, "che.key=\"text\""},
      {"{\"a\":1}", 0, "che.key={\"a\":1}"}, {"[1]", -1, nullptr},    {"null", -1, nullptr},
  };
  for (const Case& each : cases) {
    told.clear();
    EXPECT_EQ(bridge().setParameter("che.key", JsonValue(each.value)), each.result) << each.value;
    EXPECT_EQ(told, each.told ? std::vector<std::string>{each.told} : std::vector<std::string>());
  }
  // The length of a file that begins to play is no error.
  EXPECT_CALL(engine, setStringParameter(_, _)).WillOnce(Return(9951));
  EXPECT_EQ(bridge().setParameter("che.audio.start_file_as_playout", JsonValue("\"song.wav\"")), 0);

  // A parameter that needs video waits for it.
  set(R"({"che.video.early": 5})");
  told.clear();
  set(R"({"rtc.video.enabled": true})");
  EXPECT_THAT(told, Contains("che.video.early=5"));

  // The next engine is told again the parameters that concern every engine.
  call().leaveChannel();
  told.clear();
  join();
  EXPECT_THAT(told, AllOf(Contains(R"(che.audio.volume_indication={"interval":200})"),
                          Not(Contains("che.audio.early=true"))));
}

TEST_F(ChatEngineWrapperTest, ChosenDevicesServeTheCallsThatFollow) {
  // The lists: their first device has the id "0", and there are two.
  ON_CALL(engine, getParameter(_, _, _)).WillByDefault([](auto, std::string place, AutoPtr<IString>& answer) {
    if (place != "[0]" && place != "[1]") return -1;
    answer = StringHolder::make("[0, \"" + place.substr(1, 1) + "\", \"name\"]");
    return 0;
  });
  ON_CALL(engine, setStringParameter(_, StrEq("gone"))).WillByDefault(Return(-1));
  const auto idFor = [this](const std::string& key) {
    const auto line = std::ranges::find_if(told, [&](auto& each) { return each.starts_with(key + "=\""); });
    return line == told.end() ? '-' : line->at(key.size() + 2);
  };
  const struct {
    const char* choices;
    std::string used;  // loudspeaker, microphone and camera; "-" for the media engine's own choice
  } kCases[] = {
      {R"({"che.audio.set_playback_device": "1", "che.video.local.camera_id": "0"})", "1-0"},
      {R"({"che.audio.set_recording_device": "1", "che.video.local.camera_index": 1})", "111"},
      {R"({"che.video.local.camera_index": 1, "che.video.local.camera_id": "0"})", "110"},
      {R"({"che.audio.set_playback_device": "gone", "che.video.local.camera_index": 7})", "110"},
      {R"({"che.audio.set_playback_device": "0"})", "-10"},  // the system's default one
  };
  set(R"({"rtc.video.enabled": true})");
  join();
  for (const auto& [choices, used] : kCases) {
    context.takeEvents();
    context->parameterRegistry().setParameters(choices, true, false);
    EXPECT_THAT(context.takeEvents(), SizeIs(JsonValue(choices).size())) << "the application hears of each";
    call().leaveChannel();
    told.clear();
    join();
    const std::string chosen = {idFor("che.audio.set_playback_device"),
                                idFor("che.audio.set_recording_device"), idFor("che.video.local.camera_id")};
    EXPECT_EQ(chosen, used) << choices;
  }
}

TEST_F(ChatEngineWrapperTest, ReportsWhatTheEngineNotices) {
  join();
  context.takeEvents();
  observer->onError(1018);
  observer->onError(1019);
  observer->onWarning(1025);
  observer->onEvent(10);
  observer->onEvent(11);
  observer->onDeviceStateChange("", 1, 1);
  observer->onDeviceStateChange("usb", 1, 2);
  run(10);
  const std::vector<std::string> events = context.takeEvents();
  EXPECT_THAT(events, SizeIs(5));
  EXPECT_THAT(events, AllOf(Contains(StartsWith("error 1018")), Contains(StartsWith("warning 1019")),
                            Contains(StartsWith("warning 1025")), Contains("mixing finished"),
                            Contains("audio device usb 1 2")));
}

TEST_F(ChatEngineWrapperTest, TheModeFollowsTheRoleAndTheCompany) {
  join();
  EXPECT_THAT(modes(), ElementsAre("0"));
  call().leaveChannel();
  set(R"({"rtc.channel_profile": 1})");
  join();
  EXPECT_THAT(modes(), ElementsAre("3"));
  call().setClientRole(kRoleBroadcaster);
  ON_CALL(*peers, peerCount()).WillByDefault(Return(0));
  run(2100);
  EXPECT_THAT(modes().back(), "2");
  ON_CALL(*peers, peerCount()).WillByDefault(Return(1));
  call().signals().peerOnline(kPeer, 0);
  call().signals().peerOnline(kPeer + 1, 0);
  EXPECT_THAT(modes(), ElementsAre("1"));
  EXPECT_EQ(bridge().updateEngineMode(false), 0);
  EXPECT_THAT(modes(), IsEmpty());
  EXPECT_EQ(bridge().updateEngineMode(true), 0);
  EXPECT_THAT(modes(), ElementsAre("1"));
}

TEST_F(ChatEngineWrapperTest, AnEngineThatStaysHasTheNextCallsModeBeforeThatIsJoined) {
  JsonValue ignored;
  call().getParameter("rtc.addref_media_engine", nullptr, ignored);
  set(R"({"rtc.channel_profile": 1})");
  told.clear();
  beginToJoin();
  EXPECT_THAT(modes(), ElementsAre("3"));  // the audience has no camera
}

TEST_F(ChatEngineWrapperTest, VoiceSettingsStopAtTheFirstThatFails) {
  settings().audio.codec.set("OPUS");
  settings().audio.framesPerPacket.set(3);
  settings().audio.interleavesPerPacket.set(1);
  EXPECT_CALL(audio, setDTXStatus(media::IAudioEngine::kDtxEmptyPackets)).WillOnce(Return(0));
  EXPECT_CALL(audio, setMultiFrameInterleave(3, 1));
  EXPECT_CALL(audio, setNetEQMinimumPlayoutDelay(100));
  join();
  EXPECT_THAT(told, Contains("che.audio.codec.name=\"OPUS\""));
  EXPECT_EQ(counters[22], 3);
  EXPECT_EQ(counters[23], 1);

  EXPECT_CALL(audio, setDTXStatus(media::IAudioEngine::kDtxOff)).WillOnce(Return(-1));
  EXPECT_EQ(bridge().setAudioCodec({.codecName = "RYXA", .dtx = 0, .minPlayoutDelayMs = 50}), -1);
  EXPECT_EQ(bridge().setAudioCodec({.codecName = ""}), -2);
  settings().session.channelProfile.set(kChannelLiveBroadcasting);
  EXPECT_CALL(audio, setNetEQMinimumPlayoutDelay(50));
  EXPECT_EQ(bridge().setAudioCodec({.codecName = "", .dtx = 0, .minPlayoutDelayMs = 50}), 0);
}

// --- Voice

TEST_F(ChatEngineWrapperTest, VoiceGoesOutWhileTheCallIsJoined) {
  join();
  std::vector<AudioLinkPacket> sent;
  ON_CALL(*manager, sendAudioPacket(_)).WillByDefault([&](AudioLinkPacket& packet) {
    sent.push_back(packet);
  });
  EXPECT_EQ(transport->sendPacket("voice", 5, 0x155, 1, 640, 9), 0);
  EXPECT_EQ(transport->sendPacket(nullptr, 0, 0, 0, 0, 10), 0);
  NiceMock<MockPacketProcessor> dropper;
  ON_CALL(dropper, onAudioPacket(_)).WillByDefault(Return(1));
  processor = &dropper;
  EXPECT_EQ(transport->sendPacket("voice", 5, 85, 1, 640, 11), 0);
  EXPECT_THAT(sent, IsEmpty());
  run(10);
  ASSERT_THAT(sent, SizeIs(1));
  EXPECT_EQ(std::tuple(sent[0].uid, sent[0].seq, sent[0].timestamp, sent[0].kind, sent[0].payloadType),
            std::tuple(0u, 9, 640u, 1, 0x55));
  EXPECT_EQ(sent[0].payload, "voice");
  EXPECT_EQ(sent[0].senderClock, static_cast<uint16_t>(sent[0].createTimeMs));
  call().setJoined(false);
  EXPECT_EQ(transport->sendPacket("voice", 5, 85, 1, 640, 12), -3);
}

TEST_F(ChatEngineWrapperTest, MutedVoiceTakesNoNumbers) {
  join();
  std::vector<uint16_t> numbers;
  ON_CALL(*manager, sendAudioPacket(_)).WillByDefault([&](AudioLinkPacket& packet) {
    numbers.push_back(packet.seq);
  });
  for (const uint16_t sequence : {1, 2, 3, 4, 5, 6}) {
    settings().audio.muteMe.set(sequence == 3 || sequence == 4);
    transport->sendPacket("voice", 5, 85, 1, 640, sequence);
  }
  run(10);
  EXPECT_THAT(numbers, ElementsAre(1, 2, 3, 4));
}

TEST_F(ChatEngineWrapperTest, ASilentMicrophoneIsCounted) {
  join();
  run(4100);
  EXPECT_GE(counters[2], 1);
  const int before = counters[2];
  settings().audio.muteMe.set(true);
  run(4000);
  EXPECT_EQ(counters[2], before);
  transport->sendPacket(nullptr, 0, 0, 0, 0, 1);
  QueueStats stats;
  call().signals().collectCommandStats(stats);
  EXPECT_GE(counters[24], 8000);
}

TEST_F(ChatEngineWrapperTest, VoiceComesInDirectly) {
  join();
  AudioLinkPacket packet;
  packet.uid = kPeer;
  packet.payload = "voice";
  packet.payloadType = 85;
  packet.timestamp = 640;
  packet.seq = 9;
  EXPECT_CALL(audio, receiveNetPacket(kPeer, _, 5, 85, 640, 9)).WillOnce(Return(1));
  EXPECT_EQ(bridge().onAudioPacket(packet), 0);
  EXPECT_EQ(packet.result, 1);
}

TEST_F(ChatEngineWrapperTest, EncryptedVoiceComesInOnAThreadOfItsOwn) {
  settings().session.encryptionMasterKey.set("S3cret");
  NiceMock<MockPacketProcessor> decryptor;
  ON_CALL(decryptor, onAudioPacket(_)).WillByDefault([](AudioLinkPacket& packet) {
    packet.payload = "clear";
    return packet.seq == 9 ? 0 : 1;
  });
  processor = &decryptor;
  join();
  std::promise<std::string> heard;
  EXPECT_CALL(audio, receiveNetPacket(kPeer, _, 5, _, _, 9))
      .WillOnce([&, engineThread = std::this_thread::get_id()](uint32_t, const void* payload, uint16_t length,
                                                               int, uint32_t, uint16_t) {
        EXPECT_NE(std::this_thread::get_id(), engineThread);
        heard.set_value({static_cast<const char*>(payload), length});
        return 0;
      });
  AudioLinkPacket packet;
  packet.uid = kPeer;
  packet.payload = "cipher";
  for (uint16_t seq : {8, 9}) {
    packet.seq = seq;
    EXPECT_EQ(bridge().onAudioPacket(packet), 0);
  }
  EXPECT_EQ(packet.payload, "cipher");
  EXPECT_EQ(heard.get_future().get(), "clear");
  call().leaveChannel();  // ends the thread, which may still be using `heard`
}

TEST_F(ChatEngineWrapperTest, APlayedStreamIsNotDecrypted) {
  settings().session.encryptionMasterKey.set("S3cret");
  set(R"({"rtc.video.enabled": true})");
  MockPacketProcessor decryptor;
  EXPECT_CALL(decryptor, onAudioPacket(_)).Times(0);
  EXPECT_CALL(decryptor, onVideoPacket(_)).Times(0);
  processor = &decryptor;
  join();
  std::promise<void> heard, seen;
  EXPECT_CALL(audio, receiveNetPacket(kPlayedStreamUid, _, 4, _, _, _)).WillOnce([&](auto...) {
    heard.set_value();
    return 0;
  });
  constexpr size_t kFrameSize = 70'000;  // larger than any other packet
  EXPECT_CALL(video, receiveNetPacket(kPlayedStreamUid, _)).WillOnce([&](auto, const auto& packet) {
    EXPECT_EQ(packet.length, kFrameSize);
    seen.set_value();
    return 0;
  });
  AudioLinkPacket song;
  VideoLinkPacket picture;
  for (LinkPacket* packet : {static_cast<LinkPacket*>(&song), static_cast<LinkPacket*>(&picture)}) {
    packet->uid = kPlayedStreamUid;
    packet->isPlayedStream = true;
    packet->payload = "song";
  }
  picture.payload.resize(kFrameSize);
  bridge().onAudioPacket(song);
  bridge().onVideoPacket(picture);
  heard.get_future().wait();
  seen.get_future().wait();
  call().leaveChannel();  // ends the threads, which may still be using the two
}

// A user who shows none himself has no thread for it.
TEST_F(ChatEngineWrapperTest, EncryptedVideoComesInWhileTheOwnIsOff) {
  settings().session.encryptionMasterKey.set("S3cret");
  set(R"({"rtc.video.enabled": true})");
  NiceMock<MockPacketProcessor> decryptor;
  EXPECT_CALL(decryptor, onVideoPacket(_)).WillOnce([](VideoLinkPacket& packet) {
    packet.payload = "clear";
    return 0;
  });
  processor = &decryptor;
  join();
  set(R"({"rtc.video.enabled": false})");
  VideoLinkPacket picture;
  picture.payload = "cipher";
  EXPECT_CALL(video, receiveNetPacket(_, Field(&media::IVideoListener::PacketInfo::length, 5)));
  bridge().onVideoPacket(picture);
}

TEST_F(ChatEngineWrapperTest, TellsHowVoiceIsReceived) {
  join();
  call().session().linkRttMs = 41;
  ON_CALL(*peers, getPeerDelay(kPeer, _)).WillByDefault(DoAll(testing::SetArgReferee<1>(30), Return(true)));
  std::vector<VosAudioReceiveReport> reports;
  SlotOwner slots;
  call().signals().audioStats.connect(
      &slots, [&](const VosAudioReceiveReport& report) { reports.push_back(report); });
  media::JitterStatistics stats;
  EXPECT_EQ(statistics->onJitterStatistics(kPeer, stats), 0);
  stats = {.baseDelayMs = 100,
           .lostFrames = 3,
           .maxBufferMs = 80,
           .longestLossBurst = 2,
           .firstSequence = 1000,
           .lastSequence = 1100,
           .missingRedundantFrames = 5};
  EXPECT_CALL(*manager, onRemoteAudioStat(Field(&RemoteAudioStat::periodMs, 2000u))).Times(2);
  EXPECT_EQ(statistics->onJitterStatistics(kPeer, stats), 0);
  EXPECT_EQ(statistics->onJitterStatistics(kPeer + 1, stats), 0);
  run(10);
  ASSERT_THAT(reports, SizeIs(1));
  const VosAudioReceiveReport& report = reports[0];
  EXPECT_EQ(std::tuple(report.user, report.window.firstSeq, report.window.expected, report.window.durationMs),
            std::tuple(kPeer, 1000u, 100, 2000));
  EXPECT_EQ(
      std::tuple(report.networkDelayMs, report.bufferDelayMs, report.lostPercent, report.longestLossBurst),
      std::tuple(150, 80, 3, 2));

  context.takeEvents();
  const media::SpeakerVolume speaker = {kPeer, 200};
  EXPECT_EQ(statistics->onSpeakersReport(&speaker, 1, 200), 0);
  EXPECT_EQ(statistics->onSpeakersReport(nullptr, 0, 0), -2);
  EXPECT_THAT(context.takeEvents(), ElementsAre("volume speakers 1 200", "7 200"));
}

TEST_F(ChatEngineWrapperTest, TheEngineHearsOfJitter) {
  join();
  ON_CALL(*peers, lastVideoTime()).WillByDefault(Return(steadyMs()));
  call().signals().peerNetworkJitter(kPeer, 20, -1);
  run(25'100);
  call().signals().peerNetworkJitter(kPeer, 20, 30);
  const std::string key = "che.audio.network_jitter=";
  EXPECT_THAT(told,
              AllOf(Contains(key + R"({"audioJitter":20,"videoJitter":-1,"uid":7,"videoReceived":true})"),
                    Contains(key + R"({"audioJitter":20,"videoJitter":30,"uid":7,"videoReceived":false})")));
}

// --- Video

struct VideoBridgeTest : ChatEngineWrapperTest {
  VideoBridgeTest() { settings().video.enabled.set(true); }

  static media::IVideoListener::PacketInfo picture() {
    return {.data = "picture",
            .length = 7,
            .frameNumber = 0xff000280,
            .framePackets = 2,
            .packetIndex = 1,
            .codec = 1,
            .frameKind = 2,
            .streamType = media::kSmallStream,
            .flags = 3,
            .version = 1};
  }
};

TEST_F(VideoBridgeTest, TheCameraRunsWithTheCall) {
  settings().video.codec.set("e264");
  EXPECT_CALL(video, setCodec(media::IVideoEngine::kCodecE264)).Times(5);  // for each engine and each start
  EXPECT_CALL(video, setCodecResolution(640, 360)).Times(testing::AtLeast(1));
  EXPECT_CALL(video, setMaxVideoBitrate(400'000)).Times(testing::AtLeast(1));
  join();
  EXPECT_TRUE(isCapturing);
  EXPECT_THAT(told, Contains("che.video.local.adjust.frame_rate=15"));
  EXPECT_THAT(context.takeEvents(), ElementsAre("loaded", "started", "camera ready"));
  set(R"({"rtc.video.capture": false})");
  EXPECT_FALSE(isCapturing);
  set(R"({"rtc.video.capture": true})");
  EXPECT_TRUE(isCapturing);
  context.takeEvents();
  call().leaveChannel();
  EXPECT_FALSE(isCapturing);
  EXPECT_THAT(context.takeEvents(), ElementsAre("video stopped"));

  settings().video.preview.set(true);
  join();
  call().signals().leaveChannel();
  EXPECT_TRUE(isCapturing);
  EXPECT_EQ(listener->sendVideoPacket(picture()), -3);
  EXPECT_CALL(video, RequestEncodeKeyFrame());  // the others have nothing from before
  call().signals().linkJoined(0);
}

// To one login there may be several answers.
TEST_F(VideoBridgeTest, ABroadcastGoesOnWithOneKeyFrameAfterAnInterruption) {
  for (const int32_t profile : {kChannelLiveBroadcasting, kChannelCommunication}) {
    settings().session.channelProfile.set(profile);
    join();
    EXPECT_CALL(video, RequestEncodeKeyFrame()).Times(0);
    call().signals().linkJoined(0);
    testing::Mock::VerifyAndClearExpectations(&video);
    EXPECT_CALL(video, RequestEncodeKeyFrame()).Times(profile == kChannelLiveBroadcasting);
    call().setJoined(false);
    run(1000);
    call().setJoined(true);
    for (int i = 0; i < 3; ++i) call().signals().linkJoined(0);
    testing::Mock::VerifyAndClearExpectations(&video);
    call().leaveChannel();
  }
}

TEST_F(VideoBridgeTest, VideoThatIsEnabledWhileJoiningDoesNotWaitForAServer) {
  settings().video.enabled.set(false);
  beginToJoin();
  set(R"({"rtc.video.enabled": true})");
  EXPECT_TRUE(isCapturing);
  call().leaveChannel();
  EXPECT_FALSE(isCapturing);
}

// The parameter is told to each new engine, before the call begins.
TEST_F(VideoBridgeTest, AStoredParameterMayStartTheCamera) {
  settings().video.codec.set("vp8");
  set(R"({"che.video.local.capture": true})");
  bool hasCodec = false;
  EXPECT_CALL(video, setCodec(media::IVideoEngine::kCodecVp8)).WillRepeatedly([&](auto) {
    hasCodec = true;
    return 0;
  });
  EXPECT_CALL(engine, setBoolParameter(_, _)).Times(AnyNumber());
  EXPECT_CALL(engine, setBoolParameter(StrEq("che.video.local.capture"), true)).WillRepeatedly([&](auto...) {
    EXPECT_TRUE(hasCodec);
    isCapturing = true;
    return 0;
  });
  join();
  context.takeEvents();
  listener->onLocalFirstFrameDrawed(320, 180);
  run(10);
  EXPECT_THAT(context.takeEvents(), ElementsAre(testing::MatchesRegex("local frame 320 180 [0-9]{1,5}")));
}

TEST_F(VideoBridgeTest, ACameraThatIsRefused) {
  EXPECT_CALL(video, startCapture(nullptr)).WillOnce(Return(-1501)).WillOnce(Return(-5));
  EXPECT_CALL(audio, setNetEQMinimumPlayoutDelay(_)).Times(2);  // each call gets its audio settings
  join();
  EXPECT_THAT(context.takeEvents(), AllOf(Contains("error 1501 no right to access camera"),
                                          Contains(StartsWith("warning 16")), Not(Contains("camera ready"))));
  // The voice is heard all the same, and looked after.
  run(4100);
  EXPECT_GE(counters[2], 1);
  call().leaveChannel();
  join();
  EXPECT_THAT(context.takeEvents(), Contains("error 1003 start camera error"));
}

// The voice fails to start, as without a sound device.
TEST_F(VideoBridgeTest, WhoHasNoVoiceIsSeenAllTheSame) {
  EXPECT_CALL(engine, startCall()).WillOnce(Return(-1));
  EXPECT_CALL(audio, setNetEQMinimumPlayoutDelay(100)).Times(2);  // for when the voice can start
  join();
  EXPECT_TRUE(isCapturing);
  EXPECT_THAT(context.takeEvents(), ElementsAre("loaded", "error 1002 start call error", "camera ready"));
  EXPECT_EQ(listener->sendVideoPacket(picture()), 0);

  // Each further link is another try, until there is a voice.
  EXPECT_CALL(engine, startCall()).Times(1);
  for (int link : {1, 2}) call().signals().linkJoined(link);
  EXPECT_THAT(context.takeEvents(), ElementsAre("started"));
}

// A stream may be played in a call or without one, and either may end first.
TEST_F(VideoBridgeTest, APlayedStreamOpensNothingAndLeavesTheCallAlone) {
  bool isMicrophoneClosed = false;
  ON_CALL(audio, setListenOnly(_)).WillByDefault(DoAll(SaveArg<0>(&isMicrophoneClosed), Return(0)));
  const auto state = [&] { return std::tuple(isCalling, !isMicrophoneClosed, isCapturing); };
  const std::tuple kPlays(true, false, false), kIsInCall(true, true, true);
  JsonValue ignored;
  call().getParameter("rtc.addref_media_engine", nullptr, ignored);  // as who plays a stream does
  call().signals().playStreamState(true);
  EXPECT_EQ(state(), kPlays);
  join();
  EXPECT_EQ(state(), kIsInCall);
  call().leaveChannel();
  EXPECT_EQ(state(), kPlays);
  join();
  call().signals().playStreamState(false);
  EXPECT_EQ(state(), kIsInCall);
  call().leaveChannel();
  EXPECT_FALSE(isCalling);
}

TEST_F(VideoBridgeTest, TheCameraIsAskedForWhileAShareRuns) {
  isCapturing = true;
  EXPECT_CALL(video, startCapture(nullptr));
  join();
}

TEST_F(VideoBridgeTest, TheCallHearsOfAnotherSourceBeforeItBegins) {
  join();
  told.clear();
  SlotOwner slots;
  call().signals().videoProfileApplied.connect(
      &slots, [this](const VideoSettings& profile) { tell("profile", std::to_string(profile.bitrateKbps)); });
  EXPECT_CALL(video, setMaxVideoBitrate(_)).Times(0);  // the application may have set its own
  set(R"({"che.video.start_screen_capture": 0, "che.video.local.max_bitrate": 300000,
          "che.video.stop_screen_capture": true, "che.video.local.camera_index": 1})");
  EXPECT_THAT(told, ElementsAre("profile=400", "che.video.start_screen_capture=0",
                                "che.video.local.max_bitrate=300000", "profile=400",
                                "che.video.stop_screen_capture=true", "profile=400",
                                "che.video.local.camera_index=1"));
}

TEST_F(VideoBridgeTest, ThePreviewGoesOnWhenTheKindOfCallChanges) {
  ON_CALL(engine, setObjectParameter(StrEq("che.engine_mode"), _)).WillByDefault([this](auto...) {
    isCapturing = false;  // since the engine begins anew
    return 0;
  });
  settings().video.codec.set("vp8");
  set(R"({"rtc.video.preview": true})");
  for (const int profile : {kChannelLiveBroadcasting, kChannelCommunication}) {
    EXPECT_CALL(video, setCodec(media::IVideoEngine::kCodecVp8)).Times(1);
    settings().session.channelProfile.set(profile);
    call().setClientRole(kRoleBroadcaster);
    bridge().updateEngineMode(false);
    EXPECT_TRUE(isCapturing);
  }
}

TEST_F(VideoBridgeTest, ACodecThatIsChosenDuringThePreviewIsUsed) {
  set(R"({"rtc.video.preview": true})");
  EXPECT_CALL(video, terminate()).Times(3).WillRepeatedly([this] {
    isCapturing = false;
    return 0;
  });
  EXPECT_CALL(video, init()).Times(3);  // the second time for the engine's own choice
  EXPECT_CALL(video, setCodec(media::IVideoEngine::kCodecVp8)).Times(1);
  for (const char* codec : {"vp8", "vp8", "", ""}) {
    settings().video.codec.set(codec);
    join();
    EXPECT_TRUE(isCapturing);
    call().leaveChannel();
  }
  // A user who only watches needs the codec too.
  EXPECT_CALL(video, setCodec(media::IVideoEngine::kCodecH264)).Times(1);
  settings().video.capture.set(false);
  settings().video.codec.set("h264");
  join();
  EXPECT_FALSE(isCapturing);
}

// A web user has VP8 alone, and an old release evp. The media engine is kept from call to call.
TEST_F(VideoBridgeTest, ACodecThatSomebodyAsksForCountsForTheCall) {
  constexpr int kOwnChoice = -1;
  int codec = kOwnChoice;
  ON_CALL(video, setCodec(_)).WillByDefault(DoAll(SaveArg<0>(&codec), Return(0)));
  ON_CALL(video, init()).WillByDefault([&] {
    codec = kOwnChoice;
    return 0;
  });
  VideoLinkPacket old;
  old.codec = media::IVideoListener::PacketInfo::kEvpVp8;
  settings().video.enabled.set(false);
  JsonValue ignored;
  call().getParameter("rtc.addref_media_engine", nullptr, ignored);

  join();
  bridge().setVideoSettings({.codec = media::IVideoEngine::kCodecVp8});
  set(R"({"rtc.video.enabled": true})");
  EXPECT_EQ(codec, media::IVideoEngine::kCodecVp8);
  bridge().onVideoPacket(old);  // was on its way
  EXPECT_EQ(codec, media::IVideoEngine::kCodecVp8);
  call().leaveChannel();

  join();
  EXPECT_EQ(codec, kOwnChoice);
  bridge().onVideoPacket(old);
  EXPECT_EQ(codec, media::IVideoEngine::kCodecEvp);
  call().leaveChannel();

  settings().session.channelProfile.set(kChannelLiveBroadcasting);
  join();
  bridge().onVideoPacket(old);
  EXPECT_EQ(codec, kOwnChoice) << "the audience of a broadcast has no evp";
}

TEST_F(VideoBridgeTest, TheEngineKnowsTheNetwork) {
  NetworkMonitor& monitor = context->networkMonitor();
  monitor.update({.type = kNetwork2G});
  EXPECT_CALL(video, notifyNetworkType(0, kNetwork2G));
  join();
  EXPECT_CALL(video, notifyNetworkType(0, kNetworkWifi));
  monitor.update({.type = kNetworkWifi});
}

TEST_F(VideoBridgeTest, TheVoiceEngineMayBeReplacedByVideo) {
  settings().video.enabled.set(false);
  join();
  NiceMock<media::MockAudioEngine> other;
  EXPECT_CALL(engine, initVideo()).WillOnce([&] {
    ON_CALL(engine, getAudioEngine()).WillByDefault(Return(&other));
    return 0;
  });
  EXPECT_CALL(other, registerTransport(_));
  EXPECT_CALL(other, registerNetEQStatistics(_));
  EXPECT_CALL(other, setNetEQMinimumPlayoutDelay(100));
  set(R"({"rtc.video.enabled": true})");
  AudioLinkPacket packet;
  packet.payload = "voice";
  EXPECT_CALL(audio, receiveNetPacket(_, _, _, _, _, _)).Times(0);
  EXPECT_CALL(other, receiveNetPacket(_, _, 5, _, _, _));
  bridge().onAudioPacket(packet);
}

TEST_F(VideoBridgeTest, PicturesGoOutAndComeIn) {
  join();
  std::vector<VideoLinkPacket> sent;
  ON_CALL(*manager, sendVideoPacket(_)).WillByDefault([&](VideoLinkPacket& packet) {
    sent.push_back(packet);
  });
  EXPECT_EQ(listener->sendVideoPacket(picture()), 0);
  settings().video.muteMe.set(true);
  EXPECT_EQ(listener->sendVideoPacket(picture()), 0);
  settings().video.muteMe.set(false);
  // Whoever gets a number twice takes the second for a copy.
  set(R"({"rtc.video.capture": false})");
  set(R"({"rtc.video.capture": true})");
  EXPECT_EQ(listener->sendVideoPacket(picture()), 0);
  EXPECT_EQ(listener->sendVideoPacket({}), 0);
  run(10);
  ASSERT_THAT(sent, SizeIs(2));
  EXPECT_EQ(sent[0].seq, 0);
  EXPECT_EQ(sent[1].seq, 1);

  // Another user's engine gets what ours gave, but for one flag.
  media::IVideoListener::PacketInfo received;
  EXPECT_CALL(video, receiveNetPacket(kPeer, _)).WillRepeatedly(DoAll(SaveArg<1>(&received), Return(0)));
  sent[0].uid = kPeer;
  bridge().onVideoPacket(sent[0]);
  const auto fields = [](const media::IVideoListener::PacketInfo& info) {
    return std::tuple(info.length, info.framePackets, info.packetIndex, info.codec, info.frameKind,
                      info.streamType, info.version);
  };
  EXPECT_EQ(fields(received), fields(picture()));
  EXPECT_EQ(received.frameNumber, 0x280u);
  EXPECT_EQ(received.flags, 1);

  // A user who receives evp answers in evp.
  EXPECT_CALL(video, setCodec(media::IVideoEngine::kCodecEvp)).Times(1);
  sent[0].codec = 3;
  sent[0].version = 0;
  for (int i = 0; i < 2; ++i) bridge().onVideoPacket(sent[0]);

  std::string message;
  EXPECT_CALL(*manager, sendEngineMessage(_, true)).WillOnce(SaveArg<0>(&message));
  EXPECT_EQ(listener->sendVideoRtcpPacket(kPeer, "rtcp", 4, true), 4);
  run(10);
  EXPECT_THAT(message, HasSubstr("rtcp"));
  EXPECT_EQ(message.size(), 16u);
  EXPECT_CALL(video, receiveRtcpPacket(kPeer, _, 16, false)).WillOnce(Return(5));
  EXPECT_EQ(bridge().onEngineMessage(kPeer, message, false), 5);
}

TEST_F(VideoBridgeTest, PicturesLeaveOnlyAsThePacketProcessorLeavesThem) {
  join();
  NiceMock<MockPacketProcessor> encryptor;
  EXPECT_CALL(encryptor, onVideoPacket(_)).WillOnce(Return(1)).WillOnce([](VideoLinkPacket& packet) {
    packet.payload = "encrypted";
    return 0;
  });
  processor = &encryptor;
  EXPECT_CALL(*manager, sendVideoPacket(testing::Field(&VideoLinkPacket::payload, "encrypted")));
  for (int i = 0; i < 2; ++i) listener->sendVideoPacket(picture());
  run(10);
  processor = nullptr;
}

TEST_F(VideoBridgeTest, LargePicturesAreSpreadWhilePacketsAreLost) {
  join();
  int sent = 0;
  ON_CALL(*manager, sendVideoPacket(_)).WillByDefault([&](VideoLinkPacket&) { ++sent; });
  const std::string content(1100, 'p');
  media::IVideoListener::PacketInfo packet = picture();
  packet.data = content.data();
  packet.length = static_cast<uint16_t>(content.size());
  const auto sendLargePicture = [&](size_t peerCount, int rttMs, int lossPercent) {
    ON_CALL(*peers, peerCount()).WillByDefault(Return(peerCount));
    media::IVideoListener::LocalVideoStat stat;
    stat.rttMs = rttMs;
    stat.lossPercent = lossPercent;
    listener->onVideoStat(stat, nullptr, 0);
    run(10);
    sent = 0;
    for (int i = 0; i < 20; ++i) listener->sendVideoPacket(packet);
    run(10);
    return sent;
  };
  EXPECT_EQ(sendLargePicture(0, 0, 0), 20);
  EXPECT_EQ(sendLargePicture(1, 50, 2), 20);
  EXPECT_LT(sendLargePicture(1, 50, 3), 20);
  run(300);
  EXPECT_EQ(sent, 20);
  EXPECT_LT(sendLargePicture(1, 0, 0), 20) << "nobody has confirmed a picture";
  const int sentBefore = sent;
  call().signals().videoEnabled(false);
  run(300);
  EXPECT_EQ(sent, sentBefore);
}

TEST_F(VideoBridgeTest, TellsHowVideoGoes) {
  join();
  ON_CALL(*peers, hasVideoMark(kPeer, _)).WillByDefault(DoAll(testing::SetArgReferee<1>(true), Return(true)));
  ON_CALL(*peers, getVideoStreamType(kPeer, _))
      .WillByDefault(DoAll(testing::SetArgReferee<1>(1), Return(true)));
  context.takeEvents();
  media::IVideoListener::LocalVideoStat local;
  local.high.bytes = 100'000;
  local.high.frames = 30;
  local.low.bytes = 25'000;
  local.intervalMs = 2000;
  media::IVideoListener::RemoteVideoStat remotes[3];
  remotes[0].uid = kPeer;
  remotes[0].delayMs = 90;
  remotes[0].renderedFrames = 28;
  remotes[0].bytes = 50'000;
  remotes[0].packets = 100;
  remotes[0].width = 640;
  remotes[0].height = 360;
  remotes[0].intervalMs = 2000;
  remotes[1].uid = kPeer + 1;  // not known any more
  std::shared_ptr<VideoStatsReport> first;
  SlotOwner slots;
  call().signals().videoStats.connect(&slots, [&](const std::shared_ptr<VideoStatsReport>& report) {
    if (!first) first = report;
  });
  listener->onVideoStat(local, remotes, 3);
  listener->onVideoStat({}, nullptr, 0);
  run(10);
  EXPECT_THAT(context.takeEvents(),
              ElementsAre("local video 400 15", "remote video 7 90 640 360 200 14 1", "local video 0 0"));
  EXPECT_EQ(first->smallSentKbps, 100u);
  EXPECT_EQ(first->remotes[0].receivedPacketRate, 50u);
}

TEST_F(VideoBridgeTest, FirstPicturesAreShownAndTold) {
  join();
  ON_CALL(*peers, hasPeer(kPeer)).WillByDefault(Return(true));
  context.takeEvents();
  EXPECT_CALL(video, startRemoteRender(kPeer));
  for (uint32_t uid : {kPeer, kPeer + 1}) {
    listener->onRemoteFirstFrameDecoded(uid, 640, 360);
    listener->onRemoteFirstFrameDrawed(0, uid, 640, 360);
  }
  listener->onLocalFirstFrameDrawed(320, 180);
  run(10);
  EXPECT_THAT(context.takeEvents(),
              ElementsAre(StartsWith("decoded 7 640 360"), StartsWith("remote frame 7 640 360"),
                          StartsWith("local frame 320 180")));
  call().signals().peerOffline(kPeer, 0);
  EXPECT_THAT(told, Contains("che.video.peer.stop_render=7"));
}

}  // namespace
}  // namespace vocta::rtc
