/*
 * Checks the order of tasks, the limit on those that wait, and what stopping, restarting and
 * destroying the worker do to a task that still runs. Promises fix the moments that matter:
 * block() holds the thread inside a task, so that later posts surely wait, and finish() uses a
 * last task as a barrier.
 */
#include "common/queues/async_task_worker.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <future>
#include <vector>

namespace vocta::rtc {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using Clock = std::chrono::steady_clock;

class AsyncTaskWorkerTest : public testing::Test {
 protected:
  // Keeps the worker busy until `release`.
  void block() {
    std::promise<void> started;
    // The future is shared because a std::function needs a copyable callable. It can be fetched
    // only once, so a test may call block() once.
    worker.post([&started, released = released.get_future().share()] {
      started.set_value();
      released.wait();
    });
    started.get_future().wait();
  }
  void release() { released.set_value(); }
  // Returns once all tasks posted so far have run.
  void finish() {
    std::promise<void> done;
    worker.post([&] { done.set_value(); });
    done.get_future().wait();
  }

  std::promise<void> released;
  AsyncTaskWorker worker{"worker test"};
};

TEST_F(AsyncTaskWorkerTest, RunsInOrderAndDropsTheOldest) {
  std::vector<int> ran;
  block();
  for (int i = 0; i < 1002; ++i) worker.post([&, i] { ran.push_back(i); });
  EXPECT_EQ(worker.readStats().waiting, 1001u);
  worker.postFront([&] { ran.push_back(-1); });  // takes the place of task 1
  release();
  while (worker.readStats().waiting > 0) std::this_thread::yield();
  // Posted only after the queue has drained, as a post into a full queue would drop a task. It
  // also makes sure that the last task has ended, not merely been taken.
  finish();
  ASSERT_EQ(ran.size(), 1001u);
  EXPECT_EQ(ran[0], -1);
  EXPECT_EQ(ran[1], 2);
  EXPECT_EQ(ran.back(), 1001);
  // The blocker, the dropped tasks 0 and 1, the 1,001 that ran and the one from finish(): 1 + 2 +
  // 1,001 + 1 = 1,005.
  EXPECT_EQ(worker.takeStats().taken, 1005u);
  EXPECT_EQ(worker.readStats().taken, 0u);
}

TEST_F(AsyncTaskWorkerTest, StopWithoutWaitingLeavesTheTaskAndDropsTheRest) {
  std::atomic<int> ran = 0;
  block();
  worker.post([&] { ++ran; });
  worker.stop(false);
  // The stopped worker still queues this task, but the next start clears it.
  worker.post([&] { ++ran; });
  // A new thread waits for the task that the old one still runs.
  EXPECT_TRUE(worker.start());
  EXPECT_TRUE(worker.start());
  worker.post([&] { ran += 10; });
  std::this_thread::sleep_for(10ms);
  EXPECT_EQ(ran, 0);
  release();
  finish();
  EXPECT_EQ(ran, 10);
}

TEST_F(AsyncTaskWorkerTest, WaitingStopLetsTheRunningTaskEnd) {
  std::atomic<bool> ended = false;
  std::promise<void> started;
  worker.post([&] {
    started.set_value();
    std::this_thread::sleep_for(20ms);
    ended = true;
  });
  // Without this the stop could come before the task is taken, and would drop it.
  started.get_future().wait();
  worker.stop(true);
  EXPECT_TRUE(ended);
}

TEST_F(AsyncTaskWorkerTest, StoppedByItsOwnTaskItGivesUpAfterTwoSeconds) {
  // A busy machine may make it later, but not each time.
  Clock::duration duration = 4s;
  for (int tries = 5; tries > 0 && duration >= 4s; --tries) {
    std::promise<Clock::duration> took;
    // Does nothing on the first try; later ones need a new thread, since the stop detached the
    // last.
    worker.start();
    worker.post([&] {
      const auto start = Clock::now();
      worker.stop(true);
      took.set_value(Clock::now() - start);
    });
    duration = took.get_future().get();
    EXPECT_GE(duration, 1990ms);
  }
  EXPECT_LT(duration, 4s);
}

// Its owner frees what the task uses next.
TEST(AsyncTaskWorkerLifeTest, TheWorkersEndWaitsForALongTask) {
  std::atomic<bool> ended = false;
  std::promise<void> started;
  {
    AsyncTaskWorker worker("patient");
    worker.post([&] {
      started.set_value();
      std::this_thread::sleep_for(2500ms);  // longer than `stop` waits
      ended = true;
    });
    // The stop gives up after 2,000 of the 2,500 ms; the destructor then waits out the rest.
    started.get_future().wait();
  }
  EXPECT_TRUE(ended);
}

TEST(AsyncTaskWorkerLifeTest, StartAndStopRaceWithoutHanging) {
  for (int i = 0; i < 500; ++i) {
    // Each worker ends right after its post, so the stop may meet a thread that hasn't begun to
    // wait, or one inside the task.
    AsyncTaskWorker worker("brief");
    worker.post([] {});
  }
}

}  // namespace
}  // namespace vocta::rtc
