#include "context/call_context.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "common/chat_engine_exports.h"
#include "context/join_channel_command.h"
#include "context/mock_call_services.h"
#include "context/test_context.h"
#include "mediacore/entries.h"

namespace vocta::rtc {
namespace {

std::vector<unsigned> g_keptViews;  // by each call that had the others forgotten

using testing::_;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::NiceMock;
using testing::Not;
using testing::Pair;
using testing::Return;

class FakeLastmileTester : public ILastmileTester {
 public:
  LastmileQuality lastQuality() const override { return {3, 25}; }
};

class FakePolicyService : public IPolicyService {
 public:
  explicit FakePolicyService(bool& localConfiguration) : m_localConfiguration(localConfiguration) {}
  void setLocalConfigurationApplied() override { m_localConfiguration = true; }

 private:
  bool& m_localConfiguration;
};

struct FakePlayStream : IPlayStreamClient {
  int startPlayingStream(const std::string&) override { return 0; }
  int stopPlayingStream() override { return 0; }
};

struct NotedKeys : IParameterHandler {
  int setParameter(const char* key, const JsonValue&) override {
    keys.push_back(key);
    return 0;
  }
  int getParameter(const char*, const char*, JsonValue&) override { return -kErrorNotSupported; }
  std::vector<std::string> keys;
};

// A service that notes its end.
template <class Service>
struct Ending : Service {
  Ending(std::vector<std::string>& ended, const char* name, auto&... arguments)
      : Service(arguments...), ended(ended), name(name) {}
  ~Ending() override { ended.push_back(name); }
  std::vector<std::string>& ended;
  const char* const name;
};

class CallContextTest : public testing::Test {
 protected:
  // The newest mock of a kind, while it lives.
  template <class Mock>
  struct Service : NiceMock<Mock> {
    explicit Service(Service*& slot) : m_slot(slot) { m_slot = this; }
    ~Service() override { m_slot = nullptr; }
    Service*& m_slot;
  };

  CallServices services() {
    CallServices services;
    services.callManager = [this](CallContext&) {
      return std::make_unique<Service<MockCallManager>>(callManager);
    };
    services.peerManager = [this](CallContext&) {
      return std::make_unique<Service<MockPeerManager>>(peerManager);
    };
    services.mediaEngine = [this](CallContext&) {
      return std::make_unique<Service<MockMediaEngine>>(mediaEngine);
    };
    services.lastmileTester = [](CallContext&) { return std::make_unique<FakeLastmileTester>(); };
    services.policyService = [this](CallContext&) {
      return std::make_unique<FakePolicyService>(localConfiguration);
    };
    services.playStream = [](CallContext&) { return std::make_unique<FakePlayStream>(); };
    return services;
  }

  int set(const std::string& text) {
    context->parameterRegistry().setParameters(text.c_str(), true, false);
    const std::vector<std::string> events = context.takeEvents();
    return events.empty() ? 0 : -std::stoi(events.back().substr(events.back().rfind(' ')));
  }
  std::string get(const std::string& key) {
    JsonValue values;
    context->parameterRegistry().getParameters(("[\"" + key + "\"]").c_str(), values);
    return JsonValue(values.getItem(key.c_str()), false).toString();
  }

  static JoinChannelCommand request() {
    JoinChannelCommand request;
    request.timeMs = 1000;
    request.channelKey = "key";
    request.channelName = "demo";
    request.uid = 7;
    return request;
  }

  Service<MockCallManager>* callManager = nullptr;
  Service<MockPeerManager>* peerManager = nullptr;
  Service<MockMediaEngine>* mediaEngine = nullptr;
  bool localConfiguration = false;
  TestContext context{services()};
  CallContext call{*context, ""};
};

TEST_F(CallContextTest, ACallLivesFromJoinToLeave) {
  set(R"({"rtc.encryption.master_key": "S3cret"})");
  EXPECT_EQ(call.joinChannel(request()), 0);
  EXPECT_TRUE(callManager && peerManager && mediaEngine);
  EXPECT_EQ(call.state(), CallState::kCall);
  EXPECT_EQ(call.session().channelName, "demo");
  EXPECT_EQ(call.session().uid, 7u);
  EXPECT_EQ(get("rtc.call_id").size(), 34u);
  const uint16_t stream = context->dataStreams().create(false, false);

  set(R"({"rtc.audio.mute_peers": true})");
  EXPECT_TRUE(call.isPacketProcessingNeeded());

  EXPECT_CALL(*callManager, leave()).WillOnce(Return(-3));
  EXPECT_EQ(call.leaveChannel(), -3);
  EXPECT_FALSE(callManager || peerManager || mediaEngine);
  EXPECT_EQ(get("rtc.call_id"), "\"\"");
  EXPECT_FALSE(call.isPacketProcessingNeeded());
  EXPECT_FALSE(call.parameters().audio.mutePeers());
  EXPECT_EQ(context->dataStreams().create(false, false), stream);
}

TEST_F(CallContextTest, ASecretThatIsSetDuringACallIsForTheNextOne) {
  const std::string& secret = call.parameters().session.encryptionMasterKey();
  set(R"({"rtc.encryption.master_key": "first"})");
  call.joinChannel(request());
  set(R"({"rtc.encryption.master_key": "second"})");
  EXPECT_EQ(secret, "first");  // a recording service may still ask for it
  call.leaveChannel();
  EXPECT_EQ(secret, "second");
  call.joinChannel(request());
  call.leaveChannel();
  EXPECT_EQ(secret, "");
}

TEST_F(CallContextTest, AnEchoTestLeavesTheSettingsOfTheNextCallAlone) {
  const uint16_t stream = context->dataStreams().create(false, false);
  set(R"({"rtc.encryption.master_key": "S3cret", "rtc.audio.mute_me": true, "rtc.audio.mute_peers": true})");
  set(R"({"che.video.start_screen_capture": 0})");
  call.startEchoTest();
  call.stopEchoTest();
  EXPECT_EQ(call.parameters().session.encryptionMasterKey(), "S3cret");
  EXPECT_TRUE(call.parameters().audio.muteMe());
  EXPECT_TRUE(call.parameters().audio.mutePeers());
  EXPECT_NE(context->dataStreams().create(false, false), stream);
  NotedKeys nextMediaEngine;
  context->parameterRegistry().registerPrefixHandler("che.", &nextMediaEngine);
  EXPECT_THAT(nextMediaEngine.keys, ElementsAre("che.video.start_screen_capture"));
  context->parameterRegistry().unregisterPrefixHandler("che.");
}

// Without video, the media engine can't take the mute.
TEST_F(CallContextTest, AMuteThatWaitsForVideoEndsWithItsCall) {
  const auto waiting = [this] {
    NotedKeys nextMediaEngine;
    context->parameterRegistry().registerPrefixHandler("che.", &nextMediaEngine);
    context->parameterRegistry().unregisterPrefixHandler("che.");
    return nextMediaEngine.keys;
  };
  const char* const mute = R"({"rtc.video.mute_me": true, "che.video.local.send": false})";
  call.joinChannel(request());
  set(mute);
  call.leaveChannel();
  EXPECT_THAT(waiting(), Not(Contains("che.video.local.send")));
  set(mute);  // for the next call
  EXPECT_THAT(waiting(), Contains("che.video.local.send"));
}

TEST_F(CallContextTest, OnlyACallForgetsViewsAndNotThatOfAStream) {
  bindChatEngineExports();
  g_keptViews.clear();
  call.startEchoTest();
  call.stopEchoTest();
  EXPECT_THAT(g_keptViews, IsEmpty());
  for (const char* change : {"{}", R"({"rtc.api.video.start_play_stream": "http://stream"})",
                             R"({"rtc.api.video.stop_play_stream": true})"}) {
    set(change);
    call.joinChannel(request());
    call.leaveChannel();
  }
  EXPECT_THAT(g_keptViews, ElementsAre(0, 1, 0));
}

TEST_F(CallContextTest, RefusesWhatDoesNotFitItsState) {
  JoinChannelCommand withoutKey = request();
  withoutKey.channelKey.clear();
  JoinChannelCommand withoutName = request();
  withoutName.channelName.clear();

  EXPECT_EQ(call.joinChannel(withoutKey), -101);
  EXPECT_EQ(call.joinChannel(withoutName), -102);
  EXPECT_EQ(call.leaveChannel(), -18);
  EXPECT_EQ(call.stopEchoTest(), -5);
  EXPECT_THAT(context.takeEvents(),
              ElementsAre("error 101 null", "error 102 null", "error 18 null", "error 5 null"));

  EXPECT_EQ(call.startEchoTest(), 0);
  EXPECT_EQ(call.joinChannel(request()), -17);
  EXPECT_EQ(call.state(), CallState::kEchoTest);
  EXPECT_GT(call.session().joinTimeMs, 0u);  // onJoinChannelSuccess counts from it
  EXPECT_EQ(set(R"({"rtc.channel_profile": 1})"), 0);
  EXPECT_EQ(call.stopEchoTest(), 0);

  EXPECT_EQ(call.joinChannel(request()), 0);
  EXPECT_EQ(call.startEchoTest(), -5);
  EXPECT_EQ(set(R"({"rtc.channel_profile": 0})"), -5);
  EXPECT_EQ(get("rtc.channel_profile"), "1");
  EXPECT_EQ(set(R"({"rtc.encryption.mode": ""})"), -5);
}

TEST_F(CallContextTest, ChecksSettingsBeforeStoringThem) {
  const struct {
    const char* key;
    const char* value;
    int result;
    const char* stored;
  } kCases[] = {
      {"rtc.encryption.mode", "\"AES-256-XTS\"", 0, "\"aes-256-xts\""},
      {"rtc.encryption.mode", "\"aes-128-ecb\"", -2, "\"aes-256-xts\""},
      {"rtc.encryption.mode", "\"\"", 0, "\"\""},
      {"rtc.channel_profile", "2", -2, "0"},
      {"rtc.video.profile", "[31, false]", -2, "[30,false]"},
      {"rtc.video.profile", "[40, true]", 0, "[40,true]"},
      {"rtc.video.set_remote_video_stream", R"({"uid": 0, "stream": 1})", -2, ""},
      {"rtc.video.set_remote_video_stream", R"({"uid": 5, "stream": 4})", -2, ""},
      {"rtc.video.set_remote_video_stream", R"({"uid": 5, "stream": 1})", -3, ""},  // outside a call
      {"rtc.api.start_recording_service", "\"\"", -2, ""},
      {"rtc.api.video.stop_play_stream", "true", -2, ""},
  };
  for (const auto& [key, value, result, stored] : kCases) {
    EXPECT_EQ(set(std::string("{\"") + key + "\":" + value + "}"), result) << key << value;
    EXPECT_EQ(get(key), stored) << key;
  }
  VideoSettings settings;
  EXPECT_TRUE(call.getVideoProfile(settings));
  EXPECT_EQ(settings.width, 480);
  EXPECT_EQ(settings.height, 640);
  EXPECT_EQ(settings.fecLevel, kUnchanged);
}

TEST_F(CallContextTest, AudienceIsMuteAndBroadcastersAreQuick) {
  const auto expectSettings = [this](int audioDelay, int videoDelay, bool muted) {
    EXPECT_EQ(call.parameters().audio.minPlayoutDelay(), audioDelay);
    EXPECT_EQ(call.parameters().video.minPlayoutDelay(), videoDelay);
    EXPECT_EQ(call.parameters().audio.muteMe(), muted);
    EXPECT_EQ(call.parameters().video.muteMe(), muted);
  };
  expectSettings(100, 500, false);
  set(R"({"rtc.channel_profile": 1})");
  expectSettings(1000, 1000, true);

  call.joinChannel(request());
  call.leaveChannel();
  expectSettings(1000, 1000, false);
  call.joinChannel(request());
  expectSettings(1000, 1000, true);

  EXPECT_CALL(*mediaEngine, muteLocalAudio(false));
  EXPECT_CALL(*mediaEngine, updateEngineMode(false));
  set(R"({"rtc.client_role": [1, ""]})");
  expectSettings(350, 350, false);
  EXPECT_TRUE(call.session().roleUpgraded);

  // With a key the servers decide.
  EXPECT_CALL(*callManager, requestClientRoleChange()).WillOnce([this] {
    EXPECT_EQ(call.parameters().session.clientRole().permissionKey, "key");
    return 0;
  });
  set(R"({"rtc.client_role": [2, "key"]})");
  EXPECT_EQ(call.clientRole(), kRoleBroadcaster);
  EXPECT_EQ(set(R"({"rtc.client_role": [3, "key"]})"), -1);
  EXPECT_EQ(get("rtc.client_role"), "[2,\"key\"]");
}

TEST_F(CallContextTest, TheUsersMuteAndTheRolesLeaveEachOtherAlone) {
  const auto isMuted = [this] {
    return std::pair(call.parameters().audio.muteMe(), call.parameters().video.muteMe());
  };
  const std::pair kAll(true, true), kVoice(true, false), kNothing(false, false);
  set(R"({"rtc.audio.mute_me": true})");
  set(R"({"rtc.channel_profile": 1})");
  EXPECT_EQ(isMuted(), kAll);
  set(R"({"rtc.client_role": [1, ""]})");
  call.joinChannel(request());
  EXPECT_EQ(isMuted(), kVoice);
  set(R"({"rtc.client_role": [2, ""]})");
  set(R"({"rtc.audio.mute_me": false})");
  EXPECT_EQ(isMuted(), kAll);
  set(R"({"rtc.client_role": [1, ""]})");
  EXPECT_EQ(isMuted(), kNothing);

  set(R"({"rtc.audio.mute_me": true})");
  call.leaveChannel();
  EXPECT_EQ(isMuted(), kNothing);
  set(R"({"rtc.client_role": [2, ""]})");
  set(R"({"rtc.client_role": [1, ""]})");
  EXPECT_EQ(isMuted(), kNothing);
}

TEST_F(CallContextTest, ARoleMayBeChosenBeforeTheProfile) {
  set(R"({"rtc.client_role": [1, ""]})");
  set(R"({"rtc.channel_profile": 1})");
  EXPECT_EQ(call.clientRole(), kRoleBroadcaster);
  EXPECT_FALSE(call.parameters().video.muteMe());
}

TEST_F(CallContextTest, TheMediaEngineLivesAsLongAsSomebodyHoldsIt) {
  get("rtc.addref_media_engine");
  get("rtc.addref_media_engine");
  get("rtc.delref_media_engine");
  EXPECT_TRUE(mediaEngine);
  get("rtc.delref_media_engine");
  EXPECT_FALSE(mediaEngine);
  get("rtc.delref_media_engine");

  // Each holder counts once, however often it asks.
  set(R"({"rtc.video.preview": true})");
  set(R"({"rtc.video.preview": true})");
  EXPECT_TRUE(mediaEngine);
  set(R"({"rtc.video.preview": false})");
  EXPECT_FALSE(mediaEngine);
  get("rtc.addref_media_engine");
  set(R"({"rtc.video.preview": false})");
  EXPECT_TRUE(mediaEngine);
  get("rtc.delref_media_engine");

  // A preview can end in a call.
  set(R"({"rtc.video.preview": true})");
  call.joinChannel(request());
  set(R"({"rtc.video.preview": false})");
  EXPECT_TRUE(mediaEngine);
  // No preview begins there.
  set(R"({"rtc.video.preview": true})");
  EXPECT_EQ(get("rtc.video.preview"), "false");
  call.leaveChannel();
  EXPECT_FALSE(mediaEngine);
}

TEST_F(CallContextTest, ALastmileTestPausesForTheCall) {
  set(R"({"rtc.lastmile_test": true})");
  EXPECT_EQ(call.previousSession().lastmileQuality.grade, 0);
  call.joinChannel(request());
  EXPECT_EQ(call.previousSession().lastmileQuality.grade, 3);
  EXPECT_EQ(call.previousSession().lastmileQuality.lostPercent, 25);
}

TEST_F(CallContextTest, AsksOnlyForAnotherVideoStream) {
  SlotOwner owner;
  std::vector<int> requested;
  call.signals().switchVideoStream.connect(&owner, [&](uint32_t, int type) { requested.push_back(type); });
  call.joinChannel(request());
  ON_CALL(*peerManager, getRequestedVideoStreamType(5, _)).WillByDefault([](uint32_t, int& type) {
    type = 1;
    return true;
  });
  for (int type : {1, 2}) call.switchRemoteVideoStream(5, type);
  call.switchRemoteVideoStream(6, 1);
  EXPECT_THAT(requested, ElementsAre(2, 1));
}

TEST_F(CallContextTest, TheMediaEngineKeepsToTheApplicationsSmallStream) {
  SlotOwner owner;
  std::vector<std::pair<uint32_t, int>> requested;
  call.signals().switchVideoStream.connect(
      &owner, [&](uint32_t uid, int type) { requested.emplace_back(uid, type); });
  call.joinChannel(request());
  set(R"({"rtc.video.set_remote_video_stream": {"uid": 5, "stream": 1}})");
  for (const uint32_t uid : {5, 6}) call.switchRemoteVideoStream(uid, 0);
  set(R"({"rtc.video.set_remote_video_stream": {"uid": 5, "stream": 0}})");
  call.switchRemoteVideoStream(5, 1);
  EXPECT_THAT(requested, ElementsAre(Pair(5, 1), Pair(6, 0), Pair(5, 0), Pair(5, 1)));
}

TEST_F(CallContextTest, DualStreamModeReachesTheMediaEngineOfALaterCall) {
  set(R"({"rtc.channel_profile": 1, "rtc.dual_stream_mode": true})");
  struct : IParameterHandler {
    int setParameter(const char* key, const JsonValue& value) override {
      text += key + value.toString();
      return 0;
    }
    int getParameter(const char*, const char*, JsonValue&) override { return 0; }
    std::string text;
  } bridge;
  context->parameterRegistry().registerPrefixHandler("che.", &bridge);
  EXPECT_EQ(bridge.text, "che.video.enableLowBitRateStreamtrue");
}

TEST_F(CallContextTest, ThePolicyServiceEndsBeforeWhatItUses) {
  std::vector<std::string> ended;
  CallServices services;
  services.policyService = [&](CallContext&) {
    return std::make_unique<Ending<FakePolicyService>>(ended, "policy", localConfiguration);
  };
  services.lastmileTester = [&](CallContext&) {
    return std::make_unique<Ending<FakeLastmileTester>>(ended, "tester");
  };
  services.mediaEngine = [&](CallContext&) {
    return std::make_unique<Ending<NiceMock<MockMediaEngine>>>(ended, "media engine");
  };
  {
    TestContext other(services);
    other->parameterRegistry().setParameters(R"({"rtc.lastmile_test": true})", true, true);
    const CallContext ending(*other, "");
    JsonValue values;
    other->parameterRegistry().getParameters(R"(["rtc.addref_media_engine"])", values);
  }
  EXPECT_THAT(ended, ElementsAre("policy", "tester", "media engine"));
}

TEST_F(CallContextTest, AConfigurationFileHoldsAgainstPolicies) {
  EXPECT_FALSE(localConfiguration);
  const std::filesystem::path directory =
      testing::TempDir() + "call_context_test." + std::to_string(getpid());
  std::filesystem::create_directories(directory);
  std::ofstream(directory / "voctasdk.json") << R"({"rtc.peer.offline_period": 500})";
  {
    TestContext other(services());
    const CallContext configured(*other, directory);
    EXPECT_EQ(configured.parameters().network.peerOfflinePeriod(), 500);
    EXPECT_TRUE(localConfiguration);
    EXPECT_THAT(other.takeEvents(), IsEmpty());
  }
  std::filesystem::remove_all(directory);
}

}  // namespace
}  // namespace vocta::rtc

void userManagerForgetCall(unsigned keptUid) { vocta::rtc::g_keptViews.push_back(keptUid); }
