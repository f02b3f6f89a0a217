#include "context/rtc_context.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <thread>

#include "context/call_context.h"
#include "context/test_context.h"
#include "network/network_monitor.h"
#include "network/test_dns_server.h"

namespace vocta::rtc {
namespace {

using testing::Contains;
using testing::ElementsAre;

TEST(RtcContextTest, OneTaskContextForEachId) {
  std::vector<std::string> events;
  struct FakeTaskContext : TaskContext {
    FakeTaskContext(const char* name, std::vector<std::string>& events) : m_name(name), m_events(events) {}
    ~FakeTaskContext() override { m_events.push_back(m_name + " ends"); }
    uint32_t getTaskContextId() const override { return 5; }
    const std::string m_name;
    std::vector<std::string>& m_events;
  };
  {
    TestContext context;
    context->resetTaskContext(std::make_unique<FakeTaskContext>("first", events));
    context->resetTaskContext(std::make_unique<FakeTaskContext>("second", events));
    EXPECT_THAT(events, ElementsAre("first ends"));
    EXPECT_EQ(context->getTaskContext(), nullptr);
    EXPECT_FALSE(context->removeTaskContext(kCallContextId));
    context->resetTaskContext(std::make_unique<CallContext>(*context, ""));
    EXPECT_NE(context->getTaskContext(), nullptr);
  }
  EXPECT_THAT(events, ElementsAre("first ends", "second ends"));
}

// Whoever ends a context deletes the handler next.
TEST(RtcContextTest, EndsOnlyWhenTheHandlerHasReturned) {
  struct SlowHandler : IRtcEngineEventHandler {
    void onCameraReady() override {
      entered.set_value();
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      returned = true;
    }
    std::promise<void> entered;
    std::atomic<bool> returned = false;
  } handler;
  {
    RtcContext context(nullptr, {.eventHandler = &handler});
    context.eventNotifier().onCameraReady();
    handler.entered.get_future().wait();
  }
  EXPECT_TRUE(handler.returned);
}

TEST(RtcContextTest, LooksUpTheAddressesThatTheNetworkCanUse) {
  TestContext context;
  TestDnsServer server(context->networkEngine());
  NetworkInfo network;
  network.type = kNetworkWifi;
  network.nameServers = {server.text};
  network.localIpv4 = network.gatewayIpv4 = "10.0.0.1";
  const auto lookUp = [&] {
    context->networkMonitor().update(network);
    const auto lookup = context->resolveHost(
        this, "host.example", [&](int, const std::vector<std::string>&) { context->networkEngine().stop(); },
        false);
    context->networkEngine().run();
  };
  lookUp();
  EXPECT_THAT(server.questions, ElementsAre("A host.example"));
  network.gatewayIpv4.clear();
  network.localIpv6 = "2001:db8::1";
  lookUp();
  EXPECT_THAT(server.questions, Contains("AAAA host.example"));
}

// Applications ask for video profiles while the engine thread changes the media engine's.
TEST(RtcContextTest, VideoProfilesFollowTheMediaEngineProfile) {
  TestContext context;
  EXPECT_FALSE(context->getChatEngineProfile().isValid());
  std::thread application([&] {
    for (int i = 0; i < 100; ++i) EXPECT_TRUE(context->getVideoProfile(30, false));
  });
  context->setChatEngineProfile(
      JsonValue(R"({"audioEngine": {"zelapp": true, "maxBitRateSupported": 900000}})"));
  application.join();
  EXPECT_EQ(context->getVideoProfile(30, false)->bitrateKbps, 900);
}

}  // namespace
}  // namespace vocta::rtc
