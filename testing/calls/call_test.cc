// Calls as an application makes them: the shared library, its public headers, and servers that misbehave.

#include <gmock/gmock.h>

#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>
#include <string>

#include "local_servers/local_servers.h"
#include "platform/simulated_audio.h"
#include "rtc/parameter_accessor.h"
#include "rtc/rtc_engine.h"

namespace vocta::rtc::testing {
namespace {

using namespace std::chrono_literals;

// Keeps what the engine tells, one line for each event.
class Events : public IRtcEngineEventHandler {
 public:
  void onJoinChannelSuccess(const char* channel, uint32_t uid, int) override {
    add("joined " + std::string(channel) + " " + std::to_string(uid));
  }
  void onRejoinChannelSuccess(const char*, uint32_t, int) override { add("rejoined"); }
  void onConnectionInterrupted() override { add("interrupted"); }
  void onConnectionLost() override { add("lost"); }
  void onLeaveChannel(const RtcStats&) override { add("left"); }
  void onUserJoined(uint32_t uid, int) override { add("online " + std::to_string(uid)); }
  void onUserOffline(uint32_t uid, int reason) override {
    add("offline " + std::to_string(uid) + " " + std::to_string(reason));
  }
  void onStreamMessage(uint32_t, int, const char* data, size_t length) override {
    add("message " + std::string(data, length));
  }
  void onError(int code, const char*) override { add("error " + std::to_string(code)); }
  void onRequestChannelKey() override { add("key wanted"); }
  void onAudioVolumeIndication(const AudioVolumeInfo*, uint32_t, int) override { add("volume"); }

  // Whether the event comes in time. Those before it are forgotten with it.
  bool waitFor(const std::string& event, std::chrono::milliseconds patience = 10s) {
    std::unique_lock lock(m_lock);
    const auto find = [&] { return std::find(m_events.begin(), m_events.end(), event); };
    if (!m_changed.wait_for(lock, patience, [&] { return find() != m_events.end(); })) return false;
    m_events.erase(m_events.begin(), std::next(find()));
    return true;
  }

 private:
  void add(std::string event) {
    std::lock_guard lock(m_lock);
    m_events.push_back(std::move(event));
    m_changed.notify_all();
  }

  std::mutex m_lock;
  std::condition_variable m_changed;
  std::list<std::string> m_events;
};

class Party {
 public:
  explicit Party(const LocalServers& servers) : m_engine(createVoctaRtcEngine()) {
    m_engine->initialize({.eventHandler = &events, .appId = "0123456789abcdef"});
    const AutoPtr<ParameterAccessor> parameters = getParameterAccessor(*m_engine);
    parameters->setObject("rtc.vocs_list", "[\"127.0.0.1\"]");
    parameters->setInt("rtc.vocs_port", servers.directoryPort());
  }
  IRtcEngine* operator->() { return m_engine.get(); }
  IRtcEngine& operator*() { return *m_engine; }
  void join(uint32_t uid) { m_engine->joinChannel(nullptr, "room", nullptr, uid); }

  Events events;

 private:
  RtcEnginePtr m_engine;
};

template <class Condition>
bool eventually(Condition condition, std::chrono::milliseconds patience = 10s) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(5ms);
  }
  return true;
}

TEST(CallTest, TwoMeetAndPart) {
  LocalServers servers;
  Party ann(servers), bob(servers);
  ann.join(1);
  EXPECT_TRUE(ann.events.waitFor("joined room 1"));
  bob.join(2);
  EXPECT_TRUE(bob.events.waitFor("joined room 2"));
  EXPECT_EQ(servers.memberCount(), 2u);
  EXPECT_TRUE(bob.events.waitFor("online 1"));
  EXPECT_TRUE(ann.events.waitFor("online 2"));

  const int before = servers.received(kMediaService, VosPeerMessage::kMessageUri);
  bob->leaveChannel();
  EXPECT_TRUE(ann.events.waitFor("offline 2 0"));
  EXPECT_TRUE(bob.events.waitFor("left"));
  EXPECT_TRUE(eventually([&] { return servers.memberCount() == 1; }));
  // The good-bye is said four times, and once more for older peers.
  EXPECT_GE(servers.received(kMediaService, VosPeerMessage::kMessageUri) - before, 4);
  EXPECT_EQ(servers.received(kMediaService, VosCompatPeerMessage::kMessageUri), 1);
}

TEST(CallTest, MessagesOfAReliableStreamArriveInOrderThroughABadNetwork) {
  LocalServers servers;
  servers.setConditions({.lossPercent = 30, .jitterMs = 60});
  Party ann(servers), bob(servers);
  ann.join(1);
  bob.join(2);
  // Each tells of itself once in three seconds, and that may be lost many times in a row.
  ASSERT_TRUE(ann.events.waitFor("online 2", 45s));
  ASSERT_TRUE(bob.events.waitFor("online 1", 45s));
  int stream = 0;
  ASSERT_EQ(ann->createDataStream(&stream, true, true), 0);
  // A stream begins with the first message that arrives.
  do {
    ann->sendStreamMessage(stream, "hello", 5);
  } while (!bob.events.waitFor("message hello", 300ms));
  for (char message = 'a'; message <= 't'; ++message) ann->sendStreamMessage(stream, &message, 1);
  for (char message = 'a'; message <= 't'; ++message) {
    ASSERT_TRUE(bob.events.waitFor(std::string("message ") + message)) << message;
  }
}

// Each call has a media engine of its own.
TEST(CallTest, SettingsOfTheMediaEngineReachTheCallsThatFollow) {
  simulated_audio::Device headset{.inputChannels = 1, .outputChannels = 1};
  headset.microphone = [](std::span<float> samples, uint64_t) {
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = i / 32 % 2 ? 0.3f : -0.3f;
  };
  const AudioDeviceID device = simulated_audio::plugIn(std::move(headset));
  LocalServers servers;
  Party ann(servers);
  getParameterAccessor(*ann)->setObject("che.audio.volume_indication", R"({"interval": 100, "smooth": 3})");
  for (int call = 1; call <= 2; ++call) {
    ann.join(1);
    EXPECT_TRUE(ann.events.waitFor("joined room 1"));
    EXPECT_TRUE(ann.events.waitFor("volume")) << "call " << call;
    ann->leaveChannel();
    EXPECT_TRUE(ann.events.waitFor("left"));
  }
  simulated_audio::unplug(device);
}

TEST(CallTest, AnExpiredKeyIsAskedForAndRenewed) {
  LocalServers servers;
  servers.refuseChannels(9);
  Party ann(servers);
  ann.join(1);
  EXPECT_TRUE(ann.events.waitFor("error 110"));
  EXPECT_TRUE(ann.events.waitFor("key wanted"));
  const int asked = servers.received(kDirectoryService, VocsCreateChannelRequest::kMessageUri);
  servers.refuseChannels(0);
  ann->renewChannelKey("another key");
  // A directory server that refused is left alone for four seconds.
  EXPECT_TRUE(ann.events.waitFor("joined room 1"));
  EXPECT_EQ(servers.received(kDirectoryService, VocsCreateChannelRequest::kMessageUri), asked + 1);
}

TEST(CallTest, ASilentServerInterruptsTheCallUntilItIsHeardAgain) {
  LocalServers servers;
  Party ann(servers);
  const auto start = std::chrono::steady_clock::now();
  ann.join(1);
  ASSERT_TRUE(ann.events.waitFor("joined room 1"));
  servers.silenceRelay(true);
  EXPECT_TRUE(ann.events.waitFor("interrupted"));
  EXPECT_GT(std::chrono::steady_clock::now() - start, 4s);
  servers.silenceRelay(false);
  EXPECT_TRUE(ann.events.waitFor("rejoined"));
}

TEST(CallTest, ARestartedServerIsJoinedAgain) {
  LocalServers servers;
  Party ann(servers), bob(servers);
  ann.join(1);
  bob.join(2);
  ASSERT_TRUE(ann.events.waitFor("online 2"));
  ASSERT_TRUE(bob.events.waitFor("online 1"));
  servers.restartRelay();
  EXPECT_TRUE(ann.events.waitFor("interrupted"));
  EXPECT_TRUE(ann.events.waitFor("rejoined"));
  EXPECT_TRUE(bob.events.waitFor("rejoined"));
  bob->leaveChannel();
  EXPECT_TRUE(ann.events.waitFor("offline 2 0"));
}

TEST(CallTest, ADirectoryThatAnswersLateAndTwiceIsBelievedOnce) {
  LocalServers servers;
  servers.setConditions({.delayMs = 800, .duplicatePercent = 100}, Way::kFromDirectory);
  Party ann(servers);
  ann.join(1);
  EXPECT_TRUE(ann.events.waitFor("joined room 1"));
  EXPECT_FALSE(ann.events.waitFor("joined room 1", 1s));
}

TEST(CallTest, AServerThatRefusesIsNotFlooded) {
  LocalServers servers;
  servers.answerLoginsWith(VosLoginResponse::kRefused);
  Party ann(servers);
  ann.join(1);
  EXPECT_FALSE(ann.events.waitFor("joined room 1", 3s));
  EXPECT_LT(servers.received(kMediaService, VosLoginRequest::kMessageUri), 15);
  EXPECT_LT(servers.received(kDirectoryService, VocsCreateChannelRequest::kMessageUri), 6);
  servers.answerLoginsWith(VosLoginResponse::kJoined);
  EXPECT_TRUE(ann.events.waitFor("joined room 1"));
}

}  // namespace
}  // namespace vocta::rtc::testing
