/*
 * Tests timers, stopping, and the failure paths of connecting and sending on a real engine. The
 * timer tests record the time of each expiry since the start of the fixture and compare the whole
 * list, so a missing or an extra expiry fails too.
 */
#include "network/network_engine.h"

#include <event2/bufferevent.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "common/clock.h"
#include "network/test_loop.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class TimerTest : public ::testing::Test {
 protected:
  std::unique_ptr<Timer> createTimer(uint32_t periodMs, bool repeat) {
    return m_engine.createTimer([this] { m_expiries.push_back(elapsedMs()); }, periodMs, repeat);
  }
  uint64_t elapsedMs() const { return steadyMs() - m_start; }

  NetworkEngine m_engine;
  const uint64_t m_start = steadyMs();
  std::vector<uint64_t> m_expiries;
};

TEST_F(TimerTest, RepeatingTimerFiresAfterEachPeriodFromItsCreation) {
  const auto timer = createTimer(2000, true);
  advance(m_engine, 6020);
  EXPECT_THAT(m_expiries, ElementsAre(2000, 4000, 6000));
}

TEST_F(TimerTest, RestartChangesThePeriod) {
  const auto timer = createTimer(2000, true);
  timer->restart(1500);
  advance(m_engine, 3020);
  // The new period also holds for later expiries: the second comes at 3000, not at 3500.
  EXPECT_THAT(m_expiries, ElementsAre(1500, 3000));
}

TEST_F(TimerTest, OneShotTimerWaitsForRestartAndFiresOnce) {
  const auto timer = createTimer(100, false);
  advance(m_engine, 1000);
  EXPECT_THAT(m_expiries, IsEmpty());

  timer->restart(300);
  timer->cancel();
  timer->restart(500);
  advance(m_engine, 2020);
  // Creation alone starts nothing. After 1000 ms the cancelled 300 ms are void, and the restart
  // with 500 ms expires at 1500.
  EXPECT_THAT(m_expiries, ElementsAre(1500));
}

TEST_F(TimerTest, CallbackMayDeleteItsTimer) {
  std::unique_ptr<Timer> timer;
  std::string text = "held by the callback, on the heap";
  timer = m_engine.createTimer(
      [&timer, &calls = m_expiries, text] {
        timer.reset();
        // Reads the captured text after the timer is gone, so the callable must survive the
        // deletion of its timer while it runs.
        calls.push_back(text.size());
      },
      10, true);
  advance(m_engine, 100);
  EXPECT_THAT(m_expiries, ElementsAre(text.size()));
}

TEST(NetworkEngineTest, StopsFromAnotherThread) {
  NetworkEngine engine;
  engine.initPriorities(4);
  std::promise<void> running;
  const auto signal = engine.createTimer([&] { running.set_value(); }, 0, false);
  // Without a pending event the loop could end by itself, and the test would prove nothing about
  // stop().
  const auto keepsRunning = engine.createTimer([] {}, 1'000'000, true);
  signal->restart(0);
  std::thread thread([&] { engine.run(); });
  // Waits until the loop is running, since a stop before that would be lost.
  running.get_future().wait();
  engine.stop();
  thread.join();
}

struct IgnoringHandler : TcpConnectHandler {
  void onConnect(bufferevent*, short) override {}
};

TEST(NetworkEngineTest, ConnectNeedsAnAddress) {
  NetworkEngine engine;
  IgnoringHandler handler;
  // Holds a short form that inet_aton() would accept and a name that would need resolving; neither
  // counts as an address.
  for (const char* text : {"", "0.0.0.0", "127.0.1", "localhost", "1.2.3.4.5"}) {
    EXPECT_EQ(engine.connect(text, 80, handler), nullptr) << text;
  }
}

TEST(NetworkEngineTest, RefusedDatagramKeepsItsError) {
  NetworkEngine engine;
  const uint8_t byte = 0;
  EXPECT_EQ(engine.sendDatagram(-1, SocketAddress::fromText("127.0.0.1", 9), {&byte, 1}), kSendFailed);
  EXPECT_EQ(errno, EBADF);
}

}  // namespace
}  // namespace vocta::rtc
