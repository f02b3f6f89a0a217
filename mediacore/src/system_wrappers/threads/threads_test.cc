// Threads, and what they wait for and share.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <future>
#include <mutex>
#include <thread>
#include <vector>

#include "system_wrappers/logging/test_trace.h"
#include "system_wrappers/threads/application_hook.h"
#include "system_wrappers/threads/event_wrapper.h"
#include "system_wrappers/threads/process_thread.h"
#include "system_wrappers/threads/thread_wrapper.h"
#include "system_wrappers/tick_time.h"

namespace VoctaRTC {
namespace {

using testing::Contains;
using testing::EndsWith;

constexpr uint32_t kPatienceMs = 60'000;

TEST(ThreadTest, RunsUntilStoppedThenExits) {
  TraceCapture capture;
  std::atomic<int> runs = 0;
  int exits = 0;
  const std::string name(70, 'n');
  const auto thread = ThreadWrapper::CreateThreadEx(
      [&] {
        ++runs;
        SleepMs(1);
        return true;
      },
      [&] { ++exits; }, kLowPriority, name.c_str());
  ASSERT_TRUE(thread->Start());
  while (runs < 3) SleepMs(1);
  EXPECT_TRUE(thread->Stop());
  const int at_stop = runs;
  SleepMs(10);
  EXPECT_EQ(runs, at_stop);
  EXPECT_EQ(exits, 1);
  EXPECT_THAT(capture.Lines(),
              Contains(EndsWith("; Thread with name:" + std::string(63, 'n') + " started ")));
  EXPECT_THAT(capture.Lines(), Contains(EndsWith("; Thread with name:" + std::string(63, 'n') + " stopped")));
}

TEST(ThreadTest, EndsWhenItsFunctionSaysSo) {
  std::atomic<int> runs = 0;
  const auto thread = ThreadWrapper::CreateThread([&] { return ++runs < 3; });
  ASSERT_TRUE(thread->Start());
  while (runs < 3) SleepMs(1);
  SleepMs(20);
  EXPECT_TRUE(thread->Stop());
  EXPECT_EQ(runs, 3);
}

// Owners free what the thread uses next, also after a Stop that has given up.
TEST(ThreadTest, TheWrappersEndWaitsForTheThread) {
  const auto started = EventWrapper::Create();
  std::atomic<bool> ended = false;
  auto thread = ThreadWrapper::CreateThread([&] {
    started->Set();
    SleepMs(100);
    ended = true;
    return true;
  });
  ASSERT_TRUE(thread->Start());
  started->Wait(kPatienceMs);
  thread.reset();
  EXPECT_TRUE(ended);
}

TEST(ThreadTest, PriorityMapsToTheSystemsRange) {
  const int expected[] = {16, 30, 44, 45, 46};
  for (int level = 1; level <= 5; ++level) {
    EXPECT_EQ(ConvertToSystemPriority(static_cast<ThreadPriority>(level), 15, 47), expected[level - 1]);
  }
}

TEST(EventTest, WaitTakesTheSignal) {
  const auto event = EventWrapper::Create();
  EXPECT_EQ(event->Wait(0), kEventTimeout);
  event->Set();
  EXPECT_EQ(event->Wait(0), kEventSignalled);
  EXPECT_EQ(event->Wait(0), kEventTimeout);
  event->Set();
  event->Reset();
  EXPECT_EQ(event->Wait(0), kEventTimeout);
}

TEST(EventTest, SetWakesAllWaiters) {
  const auto event = EventWrapper::Create();
  // After `pause_ms` all of them should be waiting.
  const auto wakes_all = [&](int pause_ms) {
    std::vector<std::future<EventResult>> waiters;
    for (int i = 0; i < 4; ++i)
      waiters.push_back(std::async(std::launch::async, [&] { return event->Wait(2 * pause_ms + 1000); }));
    SleepMs(pause_ms);
    event->Set();
    return std::ranges::count(waiters, kEventSignalled, [](auto& waiter) { return waiter.get(); }) == 4;
  };
  EXPECT_TRUE(wakes_all(50) || wakes_all(1000) || wakes_all(5000));  // a busy machine needs longer
}

int64_t Elapsed(const std::function<void()>& function) {
  const int64_t start = TickTime::Milliseconds();
  function();
  return TickTime::Milliseconds() - start;
}

TEST(EventTest, PeriodicTimerSetsItAgainAndAgain) {
  const auto event = EventWrapper::Create();
  const int64_t elapsed = Elapsed([&] {
    ASSERT_TRUE(event->StartTimer(true, 10));
    EXPECT_FALSE(event->StartTimer(true, 10));
    for (int i = 0; i < 20; ++i) ASSERT_EQ(event->Wait(kPatienceMs), kEventSignalled);
  });
  EXPECT_GE(elapsed, 200);
  EXPECT_TRUE(event->StopTimer());
  event->Reset();
  EXPECT_EQ(event->Wait(30), kEventTimeout);
}

TEST(EventTest, OneShotTimerRestarts) {
  const auto event = EventWrapper::Create();
  const int64_t elapsed = Elapsed([&] {
    event->StartTimer(false, 10 * kPatienceMs);
    SleepMs(50);
    EXPECT_TRUE(event->StartTimer(false, 100));
    EXPECT_EQ(event->Wait(kPatienceMs), kEventSignalled);
  });
  EXPECT_GE(elapsed, 150);
  EXPECT_EQ(event->Wait(150), kEventTimeout);
  event->StartTimer(false, 1);
  EXPECT_EQ(event->Wait(kPatienceMs), kEventSignalled);
}

class TestModule final : public Module {
 public:
  TestModule(int32_t interval, std::function<void()> process)
      : interval_(interval), process_(std::move(process)) {}

  int32_t TimeUntilNextProcess() override { return static_cast<int32_t>(next_ - TickTime::Milliseconds()); }
  int32_t Process() override {
    next_ = TickTime::Milliseconds() + interval_;
    process_();
    return 0;
  }

 private:
  const int32_t interval_;
  const std::function<void()> process_;
  int64_t next_ = 0;
};

TEST(ProcessThreadTest, CallsModulesWhenDueNewestFirst) {
  const auto thread = ProcessThread::CreateProcessThread("TestProcessThread");
  EXPECT_EQ(thread->Stop(), 0);
  std::string order;
  const auto fast_done = EventWrapper::Create();
  std::atomic<int> fast_calls = 0;
  TestModule slow(100'000, [&] { order += 'S'; });
  TestModule fast(20, [&] {
    if (fast_calls == 0) order += 'F';
    if (++fast_calls == 5) fast_done->Set();
  });
  EXPECT_EQ(thread->RegisterModule(&slow), 0);
  EXPECT_EQ(thread->RegisterModule(&fast), 0);
  EXPECT_EQ(thread->RegisterModule(&fast), -1);

  const int64_t elapsed = Elapsed([&] {
    ASSERT_EQ(thread->Start(), 0);
    EXPECT_EQ(thread->Start(), -1);
    EXPECT_EQ(fast_done->Wait(kPatienceMs), kEventSignalled);
  });
  EXPECT_GE(elapsed, 80);
  EXPECT_EQ(thread->DeRegisterModule(&fast), 0);
  EXPECT_EQ(thread->DeRegisterModule(&fast), -1);
  const int calls = fast_calls;
  SleepMs(50);
  EXPECT_EQ(fast_calls, calls);
  EXPECT_EQ(thread->Stop(), 0);
  EXPECT_EQ(order, "FS");
  EXPECT_EQ(thread->DeRegisterModule(&slow), 0);
}

// A module that is always due must not keep others from the thread.
TEST(ProcessThreadTest, BusyModuleLetsOthersIn) {
  const auto thread = ProcessThread::CreateProcessThread();
  TestModule busy(0, [] {});
  TestModule other(0, [] {});
  thread->RegisterModule(&busy);
  const auto lets_others_in = [&] {
    thread->Start();
    return Elapsed([&] {
             for (int i = 0; i < 20; ++i) {
               thread->RegisterModule(&other);
               thread->DeRegisterModule(&other);
             }
             EXPECT_EQ(thread->Stop(), 0);
           }) < 2000;
  };
  // A busy machine may hold them up too, but not each time.
  bool is_fair = false;
  for (int tries = 10; tries > 0 && !is_fair; --tries) is_fair = lets_others_in();
  EXPECT_TRUE(is_fair);
  thread->DeRegisterModule(&busy);
}

struct Observer {
  void Call() {
    ++running;
    ++calls;
    std::this_thread::yield();
    --running;
  }
  std::atomic<int> calls = 0, running = 0;
};

TEST(ApplicationHookTest, AnObjectThatWasTakenOutMayBeDeleted) {
  std::array<Observer, 100> observers;
  ApplicationHook<Observer> hook;
  std::atomic<bool> ended = false;
  std::vector<std::future<void>> callers;
  for (int i = 0; i < 3; ++i) {
    callers.push_back(std::async(std::launch::async, [&] {
      while (!ended) {
        if (const auto held = hook.Hold()) held->Call();
      }
    }));
  }
  for (size_t i = 0; i < observers.size(); ++i) {
    Observer& observer = observers[i];
    hook.Set(&observer);
    while (observer.calls < 10) std::this_thread::yield();
    if (i % 2 == 0) {  // it takes itself out before
      const auto own_call = hook.Hold();
      hook.Set(nullptr);
    }
    const int64_t waited_ms = Elapsed([&] { hook.Set(nullptr); });
    // On a machine that stood still, the calls may have had no chance to return in time.
    if (waited_ms < 1000) EXPECT_EQ(observer.running, 0);
  }
  ended = true;
}

TEST(ApplicationHookTest, ACallThatWantsTheCallersLockIsWaitedForBriefly) {
  ApplicationHook<Observer> hook;
  Observer observer;
  hook.Set(&observer);
  std::mutex lock;
  std::unique_lock application(lock);
  const auto call = std::async(std::launch::async, [&] {
    const auto held = hook.Hold();
    held->Call();
    std::scoped_lock hold(lock);
  });
  while (observer.calls == 0) SleepMs(1);
  hook.Set(nullptr);
  application.unlock();
}

TEST(ApplicationHookTest, AnObjectTakesItselfOutAtOnce) {
  ApplicationHook<Observer> hook;
  Observer observer;
  int64_t shortest = 1000;
  for (int tries = 0; tries < 5; ++tries) {  // a busy machine may take its time too
    hook.Set(&observer);
    const auto held = hook.Hold();
    shortest = std::min(shortest, Elapsed([&] { hook.Set(nullptr); }));
  }
  EXPECT_LT(shortest, 1000);
}

}  // namespace
}  // namespace VoctaRTC
