#include "system_wrappers/threads/thread_wrapper.h"

#include <pthread.h>
#include <sched.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "platform/host.h"
#include "system_wrappers/logging/trace.h"

namespace VoctaRTC {
namespace {

constexpr size_t kMaxName = 63;
constexpr size_t kStackSize = 0x100000;
constexpr std::chrono::seconds kStartLimit{10};
constexpr std::chrono::seconds kStopLimit{10};
constexpr std::string_view kTraceThread = "Trace";

void SetPriority(ThreadPriority priority) {
  const int min = sched_get_priority_min(SCHED_RR);
  const int max = sched_get_priority_max(SCHED_RR);
  if (min == -1 || max == -1) {
    Trace::Add(kTraceError, kTraceUtility, -1, "unable to retreive min or max priority for threads");
    return;
  }
  if (max - min < 3) return;
  const sched_param scheduling{ConvertToSystemPriority(priority, min, max)};
  // Without the privilege the thread keeps its inherited priority.
  if (pthread_setschedparam(pthread_self(), SCHED_RR, &scheduling) == EINVAL) {
    Trace::Add(kTraceError, kTraceUtility, -1, "unable to set thread priority");
  }
}

// What a wrapper and its thread share: a thread that ends its own wrapper outlives it.
struct ThreadState {
  void Run();
  void TraceStart() const;
  void TraceStop() const;

  const ThreadWrapper::RunFunction run;
  const ThreadWrapper::ExitFunction exit;
  const ThreadPriority priority;
  const std::string name;

  std::mutex flag_lock{};
  std::condition_variable changed{};
  bool running = false;  // goes on after the current run
  bool started = false;  // the thread has begun
  bool finished = true;  // there is no thread
  std::thread::id thread{};
};

void ThreadState::Run() {
  host::beginThread(name);
  SetPriority(priority);
  TraceStart();
  std::unique_lock hold(flag_lock);
  thread = std::this_thread::get_id();
  started = true;
  changed.notify_all();
  hold.unlock();

  for (bool again = true; again;) {
    again = run();
    std::scoped_lock hold_flags(flag_lock);
    again = again && running;
  }
  if (exit) exit();
  TraceStop();

  hold.lock();
  finished = true;
  changed.notify_all();
}

void ThreadState::TraceStart() const {
  if (name.empty()) {
    Trace::Add(kTraceInfo, kTraceUtility, -1, "Thread without name started");
  } else {
    Trace::Add(kTraceInfo, kTraceUtility, -1, "Thread with name:%s started ", name.c_str());
  }
}

void ThreadState::TraceStop() const {
  if (name.empty()) {
    Trace::Add(kTraceInfo, kTraceUtility, -1, "Thread without name stopped");
  } else if (name != kTraceThread) {
    Trace::Add(kTraceInfo, kTraceUtility, -1, "Thread with name:%s stopped", name.c_str());
  }
}

class ThreadPosix final : public ThreadWrapper {
 public:
  explicit ThreadPosix(std::shared_ptr<ThreadState> state) : state_(std::move(state)) {}
  ~ThreadPosix() override;

  void SetNotAlive() override;
  bool Start() override;
  bool SetAffinity(const int* processors, uint32_t count) override { return false; }
  bool Stop() override;

 private:
  bool CreateDetached();

  const std::shared_ptr<ThreadState> state_;
};

ThreadPosix::~ThreadPosix() {
  std::unique_lock hold(state_->flag_lock);
  state_->running = false;
  state_->changed.wait(hold,
                       [this] { return state_->finished || state_->thread == std::this_thread::get_id(); });
}

void ThreadPosix::SetNotAlive() {
  std::scoped_lock hold(state_->flag_lock);
  state_->running = false;
}

bool ThreadPosix::Start() {
  std::unique_lock hold(state_->flag_lock);
  if (!state_->finished) return false;
  if (!CreateDetached()) return false;
  state_->running = true;
  state_->started = false;
  state_->finished = false;
  state_->thread = {};  // another may have the earlier one's id by now
  if (!state_->changed.wait_for(hold, kStartLimit, [this] { return state_->started; })) {
    Trace::Add(kTraceError, kTraceUtility, -1, "posix thread event never triggered");
  }
  return true;
}

bool ThreadPosix::CreateDetached() {
  const auto body = [](void* argument) -> void* {
    const std::unique_ptr<std::shared_ptr<ThreadState>> state(
        static_cast<std::shared_ptr<ThreadState>*>(argument));
    (*state)->Run();
    return nullptr;
  };
  pthread_attr_t attributes;
  if (pthread_attr_init(&attributes) != 0) return false;
  auto argument = std::make_unique<std::shared_ptr<ThreadState>>(state_);
  pthread_t thread;
  const bool created = pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED) == 0 &&
                       pthread_attr_setstacksize(&attributes, kStackSize) == 0 &&
                       pthread_create(&thread, &attributes, body, argument.get()) == 0;
  if (created) argument.release();  // the thread's own now
  pthread_attr_destroy(&attributes);
  return created;
}

bool ThreadPosix::Stop() {
  std::unique_lock hold(state_->flag_lock);
  state_->running = false;
  return state_->changed.wait_for(hold, kStopLimit, [this] { return state_->finished; });
}

}  // namespace

std::unique_ptr<ThreadWrapper> ThreadWrapper::CreateThread(RunFunction run, ThreadPriority priority,
                                                           const char* name) {
  return CreateThreadEx(std::move(run), nullptr, priority, name);
}

std::unique_ptr<ThreadWrapper> ThreadWrapper::CreateThreadEx(RunFunction run, ExitFunction exit,
                                                             ThreadPriority priority, const char* name) {
  return std::make_unique<ThreadPosix>(std::shared_ptr<ThreadState>(new ThreadState{
      std::move(run), std::move(exit), priority, std::string(name ? name : "").substr(0, kMaxName)}));
}

uint32_t ThreadWrapper::GetThreadId() {
  static thread_local const uint32_t id = gettid();
  return id;
}

int ConvertToSystemPriority(ThreadPriority priority, int min, int max) {
  switch (priority) {
    case kLowPriority:
      return min + 1;
    case kNormalPriority:
      return (min + max - 1) / 2;
    case kHighPriority:
      return std::max(max - 3, min + 1);
    case kHighestPriority:
      return std::max(max - 2, min + 1);
    case kRealtimePriority:
      return max - 1;
  }
  return min + 1;
}

void SleepMs(int32_t ms) {
  const timespec time{ms / 1000, ms % 1000 * 1'000'000};
  nanosleep(&time, nullptr);
}

}  // namespace VoctaRTC
