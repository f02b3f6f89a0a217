/*
 * Runs posted tasks on one thread at a time, through a state that the worker and its threads
 * share. Posting adds a task under the lock and signals the condition; run() takes it, marks the
 * state busy and calls it unlocked. Stopping changes the session number, which tells a thread to
 * leave, then joins the thread if it is idle in time and detaches it otherwise.
 */
#include "common/queues/async_task_worker.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <utility>

#include "common/log.h"
#include "common/system_info.h"

namespace vocta::rtc {
namespace {

constexpr size_t kMaxWaiting = 1000;
constexpr std::chrono::milliseconds kStopTimeout(2000);
// No thread ever carries this number: the first start uses 1, and lastSession only grows, so a
// thread left behind can't match a later session.
constexpr uint64_t kStopped = 0;

}  // namespace

struct AsyncTaskWorker::State {
  const std::string name;
  std::mutex lock;
  std::condition_variable changed;
  TimedQueue<Task> tasks;
  // The run that may take tasks. Each start begins another, so that a thread left behind takes none.
  uint64_t session = kStopped;
  uint64_t lastSession = kStopped;
  bool busy = false;  // a task runs

  explicit State(std::string name) : name(std::move(name)) {}

  void end() {
    session = kStopped;
    tasks.clear();
    changed.notify_all();
  }
  void add(Task task, void (TimedQueue<Task>::*where)(Task)) {
    {
      std::lock_guard guard(lock);
      // Unlike dropOldest(), take() counts the dropped task and its wait in the statistics.
      if (tasks.size() > kMaxWaiting) tasks.take();
      (tasks.*where)(std::move(task));
    }
    // Worker threads, stop() and the destructor wait on the same condition for different things,
    // so waking just one could wake the wrong one.
    changed.notify_all();
  }
};

AsyncTaskWorker::AsyncTaskWorker(std::string name, bool startNow)
    : m_state(std::make_shared<State>(std::move(name))) {
  if (startNow) start();
}

AsyncTaskWorker::~AsyncTaskWorker() {
  // Must be read before stop(), which joins or detaches the thread. A task that destroys its own
  // worker can't wait for itself to end.
  const bool waits = m_thread.joinable() && m_thread.get_id() != std::this_thread::get_id();
  stop(true);  // after two seconds it tells the log why this takes so long
  if (!waits) return;
  std::unique_lock lock(m_state->lock);
  m_state->changed.wait(lock, [this] { return !m_state->busy; });
}

bool AsyncTaskWorker::start() {
  if (m_thread.joinable()) return true;
  std::lock_guard lock(m_state->lock);
  m_state->tasks.clear();
  m_state->tasks.resetStats();
  try {
    // The new thread blocks on the lock held here until its session is set below; otherwise it
    // would find another number and return at once. If there is no thread, the session stays
    // stopped.
    m_thread = std::thread([state = m_state, session = m_state->lastSession + 1] { run(*state, session); });
  } catch (const std::system_error& error) {
    throw std::system_error(error.code(), "thread constructor failed");
  }
  m_state->session = ++m_state->lastSession;
  return true;
}

void AsyncTaskWorker::run(State& state, uint64_t session) {
  setThreadName(state.name.c_str());
  std::unique_lock lock(state.lock);
  while (true) {
    // `busy` belongs to all sessions: after a restart the new thread takes nothing until the old
    // one's last task has ended.
    state.changed.wait(lock,
                       [&] { return state.session != session || (!state.busy && !state.tasks.empty()); });
    if (state.session != session) return;
    state.busy = true;
    {
      // The inner scope destroys the task, with all it captured, while the lock is free and `busy`
      // still holds.
      const Task task = state.tasks.take();
      lock.unlock();
      task();
    }
    lock.lock();
    state.busy = false;
    state.changed.notify_all();
  }
}

void AsyncTaskWorker::stop(bool wait) {
  if (!m_thread.joinable()) return;
  std::unique_lock lock(m_state->lock);
  m_state->end();
  const bool idle = wait && m_state->changed.wait_for(lock, kStopTimeout, [this] { return !m_state->busy; });
  // The thread needs this lock to see that its session is over, so joining with it held would
  // hang.
  lock.unlock();

  if (idle) {
    m_thread.join();
    log(kLogInfo, "async task worker thread exited gracefully");
    return;
  }
  m_thread.detach();
  if (wait) {
    log(kLogWarning,
        "!!DEAD LOCKED detected in async task! Don't release RTC engine within its callbacks. "
        "Call release(false) instead, or call release(true) in a separate thread.");
  } else {
    log(kLogInfo, "async task notify worker thread to exit and return");
  }
}

void AsyncTaskWorker::post(Task task) { m_state->add(std::move(task), &TimedQueue<Task>::push); }
void AsyncTaskWorker::postFront(Task task) { m_state->add(std::move(task), &TimedQueue<Task>::pushFront); }

void AsyncTaskWorker::discard() {
  std::lock_guard lock(m_state->lock);
  m_state->tasks.clear();
}

QueueStats AsyncTaskWorker::readStats() const {
  std::lock_guard lock(m_state->lock);
  return m_state->tasks.stats();
}

QueueStats AsyncTaskWorker::takeStats() {
  std::lock_guard lock(m_state->lock);
  const QueueStats stats = m_state->tasks.stats();
  m_state->tasks.resetStats();
  return stats;
}

}  // namespace vocta::rtc
