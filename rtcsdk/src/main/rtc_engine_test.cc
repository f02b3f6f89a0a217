#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "common/chat_engine_exports.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/mock_call_services.h"
#include "context/parameter_registry.h"
#include "context/test_event_handler.h"
#include "main/rtc_engine_impl.h"
#include "network/network_info.h"
#include "objc/devices/audio_device_manager.h"
#include "platform/simulated_views.h"
#include "rtc/json_value.h"

namespace vocta::rtc {
namespace {

using testing::_;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::Field;
using testing::HasSubstr;
using testing::NiceMock;
using testing::Not;

using EnginePtr = std::unique_ptr<IRtcEngineEx, EngineReleaser>;

class RtcEngineTest : public testing::Test {
 protected:
  RtcEngineTest() : m_directory(testing::TempDir() + "rtc_engine_test." + std::to_string(getpid())) {
    std::filesystem::create_directory(m_directory);
  }
  ~RtcEngineTest() override {
    engine.reset();
    std::filesystem::remove_all(m_directory);
  }

  RtcEngineContextEx settings() {
    RtcEngineContextEx settings;
    settings.eventHandler = &application;
    settings.isExHandler = true;
    settings.appId = "0123456789abcdef";
    settings.storageDirectory = m_directory;
    settings.cacheDirectory = m_directory + "/Caches";
    settings.pluginDirectory = m_directory;
    settings.qualityReportHost = "report.example";
    return settings;
  }

  void start(CallServices services = {}) {
    engine.reset(new RtcEngine(std::move(services)));
    ASSERT_EQ(engine->initializeEx(settings()), 0);
    application.waitFor("api rtc.api.start_engine 0");
  }

  std::string logText() const {
    flushLog();
    std::ostringstream text;
    text << std::ifstream(m_directory + "/Logs/voctasdk.log").rdbuf();
    return text.str();
  }

  NotingHandler application;
  EnginePtr engine{new RtcEngine()};

 private:
  const std::string m_directory;
};

CallServices withCallManager(std::function<void(MockCallManager&)> expect = [](auto&) {}) {
  CallServices services;
  services.callManager = [expect = std::move(expect)](CallContext&) {
    auto manager = std::make_unique<NiceMock<MockCallManager>>();
    expect(*manager);
    return manager;
  };
  return services;
}

TEST_F(RtcEngineTest, OnlyWrongArgumentsAreNoticedBeforeTheStart) {
  int stream;
  void* object;
  AutoPtr<IString> text;
  JsonValue json;
  const struct {
    int result;
    int expected;
  } rows[] = {
      {engine->initialize({}), -kErrorInvalidAppId},
      {engine->initialize({.appId = "id"}), -kErrorInvalidArgument},
      {engine->joinChannel("", "", "", 0), -kErrorNotInitialized},
      {engine->leaveChannel(), -kErrorNotInitialized},
      {engine->renewChannelKey(nullptr), -kErrorInvalidArgument},
      {engine->renewChannelKey("key"), -kErrorNotInitialized},
      {engine->setChannelProfile(2), -kErrorInvalidArgument},
      {engine->setChannelProfile(1), -kErrorNotInitialized},
      {engine->setClientRole(0, nullptr), -kErrorInvalidArgument},
      {engine->setClientRole(1, nullptr), -kErrorNotInitialized},
      {engine->enableVideo(), -kErrorNotInitialized},
      {engine->setVideoProfile(-1, false), -kErrorInvalidArgument},
      {engine->setVideoProfile(32, false), -kErrorNotSupported},
      {engine->setVideoProfile(30, false), -kErrorNotInitialized},
      {engine->setVideoProfileEx(1, 1, 1, 1), -kErrorNotInitialized},
      {engine->setupRemoteVideo({}), -kErrorInvalidArgument},
      {engine->setupLocalVideo({}), -kErrorNotInitialized},
      {engine->getCallId(text), -kErrorNotInitialized},
      {engine->rate("", 5, nullptr), -kErrorInvalidArgument},
      {engine->complain("id", nullptr), -kErrorNotInitialized},
      {engine->registerPacketObserver(nullptr), -kErrorNotInitialized},
      {engine->createDataStream(nullptr, true, true), -kErrorInvalidArgument},
      {engine->createDataStream(&stream, true, true), -kErrorNotInitialized},
      {engine->sendStreamMessage(1, nullptr, 0), -kErrorInvalidArgument},
      {engine->sendStreamMessage(1, "", 1025), -kErrorStreamMessageTooLong},
      {engine->sendReportMessage("", 0, 0), -kErrorInvalidArgument},
      {engine->sendReportMessage("", 1201, 0), -kErrorInvalidArgument},
      {engine->setParameters(""), -kErrorNotInitialized},
      {engine->getParameters("[]", json), -kErrorNotInitialized},
      {engine->enableTraceCallback(true), -kErrorNotInitialized},
      {engine->queryInterface(kParameterAccessor, &object), -kErrorNotInitialized},
      {engine->startEchoTest(), -kErrorNotInitialized},
      {engine->enableLastmileTest(), -kErrorNotInitialized},
      {engine->setEncryptionMode(""), -kErrorNotInitialized},
      {engine->setEncryptionSecret("secret"), -kErrorNotInitialized},
      {engine->sendStreamMessage(1, "x", 1), -kErrorNotInitialized},
      {engine->sendReportMessage("x", 1, 0), -kErrorNotInitialized},
      {engine->setProfile("{}", false), -kErrorNotInitialized},
      {engine->getProfile(json), -kErrorNotInitialized},
      {engine->getVideoProfileInfo(30, nullptr), -kErrorNotInitialized},
      {engine->updateNetworkInfo({}), -kErrorNotInitialized},
      {engine->makeQualityReportUrl("demo", 7, 0, 0, text), -kErrorNotInitialized},
      {engine->reportWebAgentVideoStats({}), -kErrorNotInitialized},
  };
  for (const auto& row : rows) EXPECT_EQ(row.result, row.expected) << "row " << &row - rows;
}

TEST_F(RtcEngineTest, ADirectoryThatIsTooLongCanBeReplaced) {
  RtcEngineContextEx tooLong = settings();
  tooLong.cacheDirectory.assign(70'000, 'd');
  EXPECT_EQ(engine->initializeEx(tooLong), -kErrorInvalidArgument);
  EXPECT_EQ(engine->leaveChannel(), -kErrorNotInitialized);
  EXPECT_EQ(engine->initializeEx(settings()), 0);
  application.waitFor("api rtc.api.start_engine 0");
  EXPECT_THAT(logText(), HasSubstr("Vocta Rtc Engine started"));
}

TEST_F(RtcEngineTest, ChannelNames) {
  start();
  const struct {
    std::string name;
    int result;
  } rows[] = {
      {std::string(64, 'a'), 0},
      {" !#$%&()+,-:;<=.>?@[]^_`{|}~", 0},
      {"", -102},
      {std::string(65, 'a'), -102},
      {"a/b", -102},
      {"it's", -102},
      {"\"q\"", -102},
      {"caf\xC3\xA9", -102},
  };
  for (const auto& row : rows)
    EXPECT_EQ(engine->joinChannel(nullptr, row.name.c_str(), nullptr, 0), row.result);
}

TEST_F(RtcEngineTest, JoinsOneChannelAtATime) {
  start(withCallManager([](MockCallManager& manager) {
    EXPECT_CALL(manager, join(AllOf(Field(&JoinChannelCommand::channelKey, "0123456789abcdef"),
                                    Field(&JoinChannelCommand::channelName, "demo"),
                                    Field(&JoinChannelCommand::uid, 7))));
  }));
  EXPECT_EQ(engine->joinChannel(nullptr, "demo", nullptr, 7), 0);
  EXPECT_THAT(application.waitFor("api rtc.api.join"), Contains("api rtc.api.join_channel 0"));
  AutoPtr<IString> callId;
  EXPECT_EQ(engine->getCallId(callId), 0);

  EXPECT_EQ(engine->joinChannel(nullptr, "demo", nullptr, 7), 0);
  EXPECT_THAT(application.waitFor("api rtc.api.join"),
              ElementsAre("error 17 null", "api rtc.api.join_channel 17"));

  EXPECT_EQ(engine->leaveChannel(), 0);
  application.waitFor("api rtc.api.leave_channel 0");
  EXPECT_EQ(engine->getCallId(callId), -1);
}

TEST_F(RtcEngineTest, SecretsStayOutOfTheLog) {
  start();
  setLogFilter(0x7FFF);
  engine->setEncryptionSecret("S3cret");
  engine->renewChannelKey("K3y");
  engine->setClientRole(kRoleBroadcaster, "P3rmit");
  application.waitFor("api rtc.client_role");
  const std::string text = logText();
  setLogFilter(kLogInfo | kLogWarning | kLogError | kLogFatal);
  EXPECT_THAT(text, HasSubstr("API call to setEncryptionSecret"));
  for (const char* secret : {"S3cret", "K3y", "P3rmit"}) EXPECT_THAT(text, Not(HasSubstr(secret)));
}

TEST_F(RtcEngineTest, SendsStreamMessagesDuringACall) {
  std::promise<void> sent;
  start(withCallManager([&](MockCallManager& manager) {
    EXPECT_CALL(manager, sendStreamMessage(49153, 2, "hello")).WillOnce([&] {
      sent.set_value();
      return 0;
    });
  }));
  int stream = 0;
  EXPECT_EQ(engine->createDataStream(&stream, true, true), 0);
  EXPECT_EQ(stream, 49153);
  EXPECT_EQ(engine->sendStreamMessage(stream, "early", 5), 0);
  application.waitFor("api rtc.api.send_stream_message 113");

  engine->joinChannel(nullptr, "demo", nullptr, 7);
  application.waitFor("api rtc.api.join_channel 0");
  EXPECT_EQ(engine->sendStreamMessage(stream, "hello", 5), 0);
  for (int unknown : {stream + 1, stream + 0x10000})
    EXPECT_EQ(engine->sendStreamMessage(unknown, "hello", 5), -kErrorInvalidArgument);
  sent.get_future().wait();

  for (int i = 2; i <= 5; ++i) EXPECT_EQ(engine->createDataStream(&stream, false, false), 0);
  EXPECT_EQ(engine->createDataStream(&stream, false, false), -kErrorNoStreamLeft);
}

TEST_F(RtcEngineTest, AMessageGoesBeforeTheLeaveThatFollowsIt) {
  testing::Sequence order;
  start(withCallManager([&](MockCallManager& manager) {
    // Both find the engine thread busy.
    EXPECT_CALL(manager, join).WillOnce([&] {
      int stream = 0;
      engine->createDataStream(&stream, true, true);
      EXPECT_EQ(engine->sendStreamMessage(stream, "last", 4), 0);
      return engine->leaveChannel();
    });
    EXPECT_CALL(manager, sendStreamMessage(_, 1, "last")).InSequence(order);
    EXPECT_CALL(manager, leave).InSequence(order);
  }));
  engine->joinChannel(nullptr, "demo", nullptr, 7);
  application.waitFor("api rtc.api.leave_channel 0");
}

TEST_F(RtcEngineTest, VideoProfiles) {
  start();
  VideoProfileInfo info;
  EXPECT_EQ(engine->getVideoProfileInfo(1, &info), -kErrorInvalidArgument);
  EXPECT_EQ(engine->getVideoProfileInfo(30, &info), 0);
  EXPECT_EQ(std::tie(info.width, info.height, info.frameRate, info.bitrate), std::tuple(640, 360, 15, 400));
  EXPECT_EQ(engine->setVideoProfileEx(333, 222, 11, 123), 0);
  application.waitFor("api rtc.video.profile 0");
  EXPECT_EQ(engine->getVideoProfileInfo(-1, &info), 0);
  EXPECT_EQ(info.width, 333);
  EXPECT_EQ(info.bitrate, 123);

  // The media engine's profile may set one bitrate for all.
  engine->setProfile(R"({"audioEngine": {"zelapp": true, "maxBitRateSupported": 900000}})", false);
  JsonValue fence;
  EXPECT_EQ(engine->getProfile(fence), 0);
  EXPECT_EQ(engine->getVideoProfileInfo(30, &info), 0);
  EXPECT_EQ(info.bitrate, 900);
}

TEST_F(RtcEngineTest, TheMediaEnginesProfileCanBeReplacedAndMerged) {
  start();
  JsonValue profile;
  EXPECT_EQ(engine->getProfile(profile), 0);
  EXPECT_FALSE(profile.isValid());
  EXPECT_EQ(engine->setProfile(R"({"a": 1})", false), 0);
  EXPECT_EQ(engine->setProfile(R"({"b": 2})", true), 0);
  EXPECT_EQ(engine->getProfile(profile), 0);
  EXPECT_EQ(profile.toString(), R"({"a":1,"b":2})");
  EXPECT_EQ(engine->setProfile("no JSON", false), 0);
  EXPECT_EQ(engine->getProfile(profile), 0);
  EXPECT_FALSE(profile.isValid());
}

TEST_F(RtcEngineTest, EveryThreadGetsItsOwnAnswer) {
  start();
  std::vector<std::thread> threads;
  for (const char* key : {"rtc.vos_port", "rtc.peer.offline_period", "rtc.video.enabled"}) {
    threads.emplace_back([this, key] {
      for (int i = 0; i < 200; ++i) {
        JsonValue answer;
        ASSERT_EQ(engine->getParameters((std::string("[\"") + key + "\"]").c_str(), answer), 0);
        ASSERT_TRUE(answer.getItem(key)) << answer.toString();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// A view that is bound out of the order in which they were announced stays black.
TEST_F(RtcEngineTest, EveryThreadMaySetViewsUpToTheRelease) {
  start();
  const simulated_views::View views[] = {{4, 4}, {4, 4}, {4, 4}, {4, 4}};
  std::vector<std::thread> threads;
  for (const simulated_views::View& view : views) {
    threads.emplace_back([&, uid = static_cast<uint32_t>(threads.size())] {
      const VideoCanvas canvas = {.view = view.handle(), .uid = uid};
      for (int i = 0; i < 250; ++i) uid ? engine->setupRemoteVideo(canvas) : engine->setupLocalVideo(canvas);
    });
  }
  for (std::thread& thread : threads) thread.join();
  JsonValue fence;
  EXPECT_EQ(engine->getProfile(fence), 0);
  EXPECT_THAT(logText(), Not(HasSubstr("Mismatched binding")));
  engine.reset();
  for (const simulated_views::View& view : views) EXPECT_EQ(view.retainCount(), 1);
}

TEST_F(RtcEngineTest, TakesTheApplicationsDescriptionOfTheNetwork) {
  start();
  NetworkInfo network;
  network.type = kNetwork4G;
  network.localIpv4 = "10.0.0.7";
  network.nameServers = {"10.0.0.1", "10.0.0.2"};
  EXPECT_EQ(engine->updateNetworkInfo(network), 0);
  JsonValue fence;
  EXPECT_EQ(engine->getProfile(fence), 0);
  EXPECT_THAT(logText(), HasSubstr("10.0.0.7"));
}

TEST_F(RtcEngineTest, Interfaces) {
  start();
  void* object = nullptr;
  EXPECT_EQ(engine->queryInterface(kRtcEngineInterface, &object), 0);
  EXPECT_EQ(object, engine.get());
  EXPECT_EQ(engine->queryInterface(InterfaceId{5}, &object), -kErrorInvalidArgument);
  EXPECT_EQ(engine->queryInterface(kMediaEngineRegistrar, &object), 0);
  void* again = nullptr;
  EXPECT_EQ(engine->queryInterface(kMediaEngineRegistrar, &again), 0);
  EXPECT_EQ(object, again);

  const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(*engine);
  bool enabled = false;
  EXPECT_EQ(engine->enableVideo(), 0);
  EXPECT_EQ(parameters->getBool("rtc.video.enabled", enabled), 0);
  EXPECT_TRUE(enabled);
}

TEST_F(RtcEngineTest, DeviceManagersHoldTheMediaEngine) {
  struct LivingEngine : NiceMock<MockMediaEngine> {
    explicit LivingEngine(std::atomic<int>& living) : living(living) { ++living; }
    ~LivingEngine() override { --living; }
    std::atomic<int>& living;
  };
  std::atomic<int> living = 0;
  CallServices services;
  services.mediaEngine = [&](CallContext&) { return std::make_unique<LivingEngine>(living); };
  services.audioDeviceManager = [](IRtcEngineEx& engine, std::unique_ptr<MediaEngineLease> lease) {
    return AutoPtr<AudioDeviceManager>(new AudioDeviceManagerImpl(engine, std::move(lease)));
  };
  start(services);
  void* object = nullptr;
  EXPECT_EQ(engine->queryInterface(kVideoDeviceManager, &object), -kErrorNotSupported);
  EXPECT_EQ(engine->queryInterface(kAudioDeviceManager, nullptr), -kErrorInvalidArgument);
  EXPECT_EQ(living, 0);
  ASSERT_EQ(engine->queryInterface(kAudioDeviceManager, &object), 0);
  EXPECT_EQ(living, 1);
  static_cast<AudioDeviceManager*>(object)->release();
  EXPECT_EQ(living, 0);

  struct : IParameterHandler {
    int setParameter(const char*, const JsonValue&) override { return 0; }
    int getParameter(const char*, const char*, JsonValue& value) override {
      value.setInt(-9);
      return 0;
    }
  } refusing;
  ParameterRegistry& registry = engine->getRtcContext()->parameterRegistry();
  registry.registerHandler("rtc.addref_media_engine", &refusing);
  object = nullptr;
  EXPECT_EQ(engine->queryInterface(kAudioDeviceManager, &object), -9);
  EXPECT_EQ(object, nullptr);
  registry.unregisterHandler("rtc.addref_media_engine");
}

TEST_F(RtcEngineTest, WebAgentStatisticsReachTheCall) {
  std::promise<WebAgentVideoStats> reported;
  start(withCallManager([&](MockCallManager& manager) {
    EXPECT_CALL(manager, reportWebAgentVideoStats(_)).WillOnce([&](const WebAgentVideoStats& stats) {
      reported.set_value(stats);
      return 0;
    });
  }));
  EXPECT_EQ(engine->reportWebAgentVideoStats({.uid = 6}), 0);  // outside a call: not reported
  engine->joinChannel(nullptr, "demo", nullptr, 7);
  EXPECT_EQ(engine->reportWebAgentVideoStats({.uid = 9, .counters = {1, 2, 3, 4}}), 0);
  const WebAgentVideoStats stats = reported.get_future().get();
  EXPECT_EQ(stats.uid, 9u);
  EXPECT_THAT(stats.counters, ElementsAre(1, 2, 3, 4));
}

TEST_F(RtcEngineTest, QualityReportAddresses) {
  start();
  AutoPtr<IString> url;
  EXPECT_EQ(engine->makeQualityReportUrl("demo", 7, 9, 0, url), 0);
  EXPECT_STREQ(url->c_str(),
               "http://report.example/pelko/public/"
               "report?speaker=9&listener=7&venderID=0123456789abcdef&channelName=demo");
  EXPECT_EQ(engine->makeQualityReportUrl("a&listener=1 #", 7, 0, 1, url), 0);
  EXPECT_STREQ(url->c_str(),
               "http://report.example/pelko/public/report?listener=7&venderID=0123456789abcdef"
               "&channelName=a%26listener%3D1%20%23&needHtml=1");
  EXPECT_EQ(engine->makeQualityReportUrl("demo", 0, 9, 0, url), -kErrorInvalidArgument);
}

// The log is the process's, and other engines still write to it.
TEST_F(RtcEngineTest, AnEngineThatEndsLeavesTheOthersTheLog) {
  start();
  EnginePtr other(new RtcEngine());
  ASSERT_EQ(other->initializeEx(settings()), 0);
  other.reset();
  engine->log(kLogWarning, "still %s", "here");
  EXPECT_THAT(logText(), HasSubstr("still here"));
}

TEST_F(RtcEngineTest, AHandlerThatStillAsksDoesNotHoldUpTheRelease) {
  struct AskingHandler : IRtcEngineEventHandler {
    void onApiCallExecuted(const char*, int) override {
      if (std::exchange(asked, true)) return;
      asking.set_value();
      JsonValue answer;
      while (engine->getProfile(answer) == 0) continue;
    }
    IRtcEngineEx* engine = nullptr;
    bool asked = false;
    std::promise<void> asking;
  };
  const auto isHeldUp = [this] {
    AskingHandler handler;
    engine.reset(new RtcEngine());
    handler.engine = engine.get();
    RtcEngineContextEx context = settings();
    context.eventHandler = &handler;
    EXPECT_EQ(engine->initializeEx(context), 0);
    handler.asking.get_future().wait();
    const auto begin = std::chrono::steady_clock::now();
    engine.reset();
    return std::chrono::steady_clock::now() - begin >= std::chrono::seconds(2);
  };
  // A busy machine may hold it up too, but not each time.
  int heldUp = 0;
  while (heldUp < 5 && isHeldUp()) ++heldUp;
  EXPECT_LT(heldUp, 5);
}

// With `sync` the engine waits for the very handler that calls it: it gives up after two seconds.
TEST_F(RtcEngineTest, AHandlerMayReleaseTheEngine) {
  struct ReleasingHandler : NotingHandler {
    bool onEvent(int, const std::string*) override {
      const auto begin = std::chrono::steady_clock::now();
      engine->release(sync);
      released.set_value(std::chrono::steady_clock::now() - begin);
      return false;
    }
    IRtcEngineEx* engine = nullptr;
    bool sync = false;
    std::promise<std::chrono::steady_clock::duration> released;
  };
  for (bool sync : {false, true}) {
    auto handler = std::make_unique<ReleasingHandler>();
    handler->engine = new RtcEngine();
    handler->sync = sync;
    RtcEngineContextEx context = settings();
    context.eventHandler = handler.get();
    handler->engine->initializeEx(context);
    EXPECT_GE(handler->released.get_future().get(), std::chrono::milliseconds(sync ? 1990 : 0));
    EXPECT_THAT(logText(), HasSubstr(sync ? "!!DEAD LOCKED detected in async task!"
                                          : "async task notify worker thread to exit and return"));
  }
}

TEST_F(RtcEngineTest, ExtendedHandlersMayReadTheLog) {
  struct ReadingHandler : IRtcEngineEventHandler {
    void onLogEvent(int, const char* message, int) override {
      if (std::string_view(message).find("read this") != std::string_view::npos) heard.set_value();
    }
    std::promise<void> heard;
  } handler;
  RtcEngineContextEx context = settings();
  context.eventHandler = &handler;
  ASSERT_EQ(engine->initializeEx(context), 0);
  EXPECT_EQ(engine->enableTraceCallback(true), 0);
  EXPECT_EQ(engine->enableTraceCallback(true), 0);
  engine->log(kLogWarning, "read this");
  handler.heard.get_future().wait();
  EXPECT_EQ(engine->enableTraceCallback(false), 0);

  EnginePtr other(new RtcEngine());
  context.isExHandler = false;
  ASSERT_EQ(other->initializeEx(context), 0);
  EXPECT_EQ(other->enableTraceCallback(true), -kErrorInvalidArgument);
  engine.reset();  // before its handler ends
}

}  // namespace
}  // namespace vocta::rtc
