/*
 * Checks the order, bound, statistics and end of the queues that feed an event loop. The plain
 * queue tests push on the test's own thread and turn the loop by hand. The command queue tests can
 * run the same loop on an engine thread, whose handler sends each question's text back as the
 * answer, so that a mixed-up answer shows as a wrong text.
 */
#include "common/queues/async_queue.h"

#include <event2/event.h>
#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <string>
#include <thread>

#include "common/errors.h"
#include "common/queues/api_command_queue.h"

namespace vocta::rtc {
namespace {

using ::testing::ElementsAre;

uint64_t g_now = 0;

class AsyncQueueTest : public testing::Test {
 protected:
  // Must come before a queue is built, whose waker gives its event one of these priorities.
  AsyncQueueTest() { event_base_priority_init(m_loop.get(), static_cast<int>(EventPriority::kCount)); }

  event_base* loop() { return m_loop.get(); }
  // Runs the events that are ready, of one priority.
  void runOnce() { event_base_loop(loop(), EVLOOP_ONCE | EVLOOP_NONBLOCK); }

 private:
  // Belongs to the base class so that it outlives the queues, whose events must be freed before
  // it.
  std::unique_ptr<event_base, void (*)(event_base*)> m_loop{event_base_new(), event_base_free};
};

TEST_F(AsyncQueueTest, ABoundedQueueDropsItsOldest) {
  std::vector<int> seen;
  async_queue<int> queue(
      loop(), EventPriority::kAudioTask, [&](int value) { seen.push_back(value); }, 1000);
  // The size is checked before each push: 0 to 1000 all go in, then 1001 finds 1,001 elements
  // waiting and 0 is dropped.
  for (int i = 0; i < 1002; ++i) EXPECT_TRUE(queue.push(i));
  runOnce();
  ASSERT_EQ(seen.size(), 1001u);
  EXPECT_EQ(seen.front(), 1);
  EXPECT_EQ(seen.back(), 1001);
}

TEST_F(AsyncQueueTest, OneWakeUpEmptiesTheQueue) {
  std::vector<int> seen;
  // Pushing from here can't deadlock, since the queue releases its lock while the consumer runs.
  // The extra wake-ups for 2 and 3 find the queue empty.
  async_queue<int> queue(loop(), EventPriority::kApiCommand, [&](int value) {
    seen.push_back(value);
    if (value < 3) queue.push(value + 1);
  });
  queue.push(1);
  runOnce();
  EXPECT_THAT(seen, ElementsAre(1, 2, 3));

  queue.push(7);
  queue.discard();
  queue.close();
  EXPECT_FALSE(queue.push(8));
  runOnce();
  EXPECT_EQ(seen.size(), 3u);
}

TEST_F(AsyncQueueTest, UrgentQueuesGoFirst) {
  std::string order;
  const auto note = [&](char c) { order += c; };
  async_queue<char> video(loop(), EventPriority::kVideoTask, note);
  async_queue<char> audio(loop(), EventPriority::kAudioTask, note);
  async_queue<char> commands(loop(), EventPriority::kApiCommand, note);
  video.push('v');
  audio.push('a');
  commands.push('c');
  event_base_loop(loop(), EVLOOP_NONBLOCK);
  EXPECT_EQ(order, "cav");
}

TEST_F(AsyncQueueTest, TellsHowLongElementsWaited) {
  setSteadyClock([] { return g_now; });
  async_queue<int> queue(loop(), EventPriority::kApiCommand, [](int) {});
  g_now = 100;
  queue.push(0);
  g_now = 110;
  queue.push(0);
  EXPECT_EQ(queue.readStats().waiting, 2u);
  // Taken at 115, the elements have waited 15 and 5 ms, a mean of 20 / 2 = 10.
  g_now = 115;
  runOnce();
  const QueueStats stats = queue.takeStats();
  EXPECT_EQ(stats.taken, 2u);
  EXPECT_EQ(stats.meanWaitMs, 10u);
  EXPECT_EQ(stats.longestWaitMs, 15u);
  EXPECT_EQ(queue.readStats().taken, 0u);
  EXPECT_EQ(queue.readStats().meanWaitMs, 0u);
  setSteadyClock(nullptr);
}

struct Question : Message<Question, 0, 6> {
  std::string text;

  static auto fields(auto& m) { return std::tie(m.text); }
};
struct Pause : Message<Pause, 0, 1> {};
struct Stop : Message<Stop, 0, 2> {};

Question question(std::string text) {
  Question result;
  result.text = std::move(text);
  return result;
}

// An engine thread that answers each question with its own text.
class ApiCommandQueueTest : public AsyncQueueTest {
 protected:
  ApiCommandQueueTest() {
    m_dispatcher.registerHandler<Question>(
        [this](const Question& asked, const SocketAddress&, uint8_t) { answer(asked.text); });
    m_dispatcher.registerHandler<Pause>(
        [this](const Pause&, const SocketAddress&, uint8_t) { m_resumed.get_future().wait(); });
    m_dispatcher.registerHandler<Stop>(
        [this](const Stop&, const SocketAddress&, uint8_t) { event_base_loopbreak(loop()); });
    m_queue.emplace(loop(), EventPriority::kApiCommand, m_dispatcher);
  }

  // The queue must exist by now: its waker's event keeps the dispatch from returning at once for
  // want of events.
  void runEngine() {
    m_engine = std::thread([this] { event_base_dispatch(loop()); });
  }
  // Stop queues behind all earlier commands, so those are still handled before the thread ends.
  void stopEngine() {
    m_queue->post(Stop());
    m_engine.join();
  }
  void answer(const std::string& text) {
    JsonValue value;
    value.setString(text.c_str());
    m_queue->answer(std::move(value));
  }
  std::string ask(const std::string& text) {
    JsonValue result;
    const int error = m_queue->call(question(text), result, 10'000);
    return error ? std::to_string(error) : result.asString("");
  }

  // A promise gives out its future only once, so a test may post one Pause at most.
  std::promise<void> m_resumed;
  PacketDispatcher m_dispatcher;
  std::optional<ApiCommandQueue> m_queue;
  std::thread m_engine;
};

TEST_F(ApiCommandQueueTest, EveryCallerGetsItsOwnAnswer) {
  runEngine();
  std::atomic<int> wrong = 0;
  std::vector<std::thread> callers;
  for (int caller = 0; caller < 4; ++caller) {
    callers.emplace_back([&, caller] {
      for (int i = 0; i < 100; ++i) {
        const std::string text = std::to_string(caller) + "/" + std::to_string(i);
        wrong += ask(text) != text;
      }
    });
  }
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(wrong, 0);
  stopEngine();
}

TEST_F(ApiCommandQueueTest, ALateAnswerIsDropped) {
  runEngine();
  m_queue->post(Pause());
  JsonValue result;
  EXPECT_EQ(m_queue->call(question("late"), result, 20), -kErrorTimedOut);
  EXPECT_FALSE(result.isValid());
  m_resumed.set_value();
  // Nobody waits for this answer or the late one, yet the engine gives both. Each must use up its
  // own place, or "next" would get the wrong text.
  EXPECT_EQ(m_queue->call(question("not waited for"), result, 0), 0);
  EXPECT_EQ(ask("next"), "next");
  stopEngine();
}

TEST_F(ApiCommandQueueTest, RefusesWhatAMessageCannotHold) {
  JsonValue result;
  EXPECT_EQ(m_queue->post(question(std::string(70'000, 'x'))), -kErrorInvalidArgument);
  // A refused call must leave no waiter behind, which would take the answer meant for "next".
  EXPECT_EQ(m_queue->call(question(std::string(70'000, 'x')), result, 10'000), -kErrorInvalidArgument);
  runEngine();
  EXPECT_EQ(ask("next"), "next");
  stopEngine();
}

TEST_F(ApiCommandQueueTest, EndingTheQueueLetsCallersOut) {
  // No engine runs, so nothing can answer; a waiting command shows that the caller has posted.
  auto caller = std::async(std::launch::async, [this] { return ask("never answered"); });
  while (m_queue->readStats().waiting == 0) std::this_thread::yield();
  m_queue.reset();
  EXPECT_EQ(caller.get(), "-11");
}

TEST_F(ApiCommandQueueTest, PostingNeverBlocks) {
  // Nobody reads the wake-up bytes. Once the socket pair is full, a wake-up still counts as
  // successful, and so does the post.
  for (int i = 0; i < 100'000; ++i) ASSERT_EQ(m_queue->post(question("")), 0);
  EXPECT_EQ(m_queue->readStats().waiting, 100'000u);
}

}  // namespace
}  // namespace vocta::rtc
