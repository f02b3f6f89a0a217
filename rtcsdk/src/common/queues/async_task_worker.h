#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "common/queues/timed_queue.h"

namespace vocta::rtc {

// A named thread that runs the tasks posted to it, one at a time and in order. At most 1,001 tasks wait: a
// further one takes the place of the oldest. Post from any thread; start and stop from the owner's.
class AsyncTaskWorker {
 public:
  using Task = std::function<void()>;

  explicit AsyncTaskWorker(std::string name, bool startNow = true);
  // Waits for the task that runs, however long that takes: its owner frees next what it uses.
  ~AsyncTaskWorker();
  AsyncTaskWorker(const AsyncTaskWorker&) = delete;
  AsyncTaskWorker& operator=(const AsyncTaskWorker&) = delete;

  // Drops the tasks that were posted before. Throws std::system_error when there is no thread to be had.
  bool start();
  // Tasks that wait are dropped. With `wait` no task runs any more when this returns, unless one takes longer
  // than two seconds more: that one (perhaps the very task that calls `stop`) is left to end by itself.
  void stop(bool wait);

  void post(Task task);
  // Puts the task before all that wait.
  void postFront(Task task);
  void discard();

  QueueStats readStats() const;
  // Reads the statistics and starts new ones.
  QueueStats takeStats();

 private:
  // The state is shared with the thread, which may outlive the worker.
  struct State;
  static void run(State& state, uint64_t session);

  std::shared_ptr<State> m_state;
  std::thread m_thread;
};

}  // namespace vocta::rtc
