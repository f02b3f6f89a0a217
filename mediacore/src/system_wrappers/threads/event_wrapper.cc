#include "system_wrappers/threads/event_wrapper.h"

#include <chrono>
#include <condition_variable>
#include <mutex>

#include "system_wrappers/threads/thread_wrapper.h"

namespace VoctaRTC {
namespace {

using Time = std::chrono::steady_clock;
using std::chrono::milliseconds;

// Sets an event once, or at `start` + k periods.
class EventTimer {
 public:
  EventTimer(EventWrapper& event, bool periodic, uint32_t ms)
      : event_(event), periodic_(periodic), period_(ms) {}

  bool periodic() const { return periodic_; }
  bool Start() { return thread_->Start(); }
  void Restart(uint32_t ms);
  bool Stop();

 private:
  // Waits for one period.
  bool Run();

  EventWrapper& event_;
  const bool periodic_;

  std::mutex mutex_;
  std::condition_variable changed_;
  milliseconds period_;
  Time::time_point start_ = Time::now();
  int64_t periods_ = 0;  // since start_
  uint64_t restarts_ = 0;
  bool stopped_ = false;

  const std::unique_ptr<ThreadWrapper> thread_ =
      ThreadWrapper::CreateThread([this] { return Run(); }, kRealtimePriority, "Vrtc_event_timer_thread");
};

void EventTimer::Restart(uint32_t ms) {
  std::scoped_lock hold(mutex_);
  period_ = milliseconds(ms);
  start_ = Time::now();
  periods_ = 0;
  ++restarts_;
  changed_.notify_all();
}

bool EventTimer::Stop() {
  {
    std::scoped_lock hold(mutex_);
    stopped_ = true;
    changed_.notify_all();
  }
  return thread_->Stop();
}

bool EventTimer::Run() {
  std::unique_lock hold(mutex_);
  const auto changed = [this, seen = restarts_] { return stopped_ || restarts_ != seen; };
  const bool has_fired = !periodic_ && periods_ > 0;
  if (has_fired) {
    changed_.wait(hold, changed);
  } else if (!changed_.wait_until(hold, start_ + ++periods_ * period_, changed)) {
    hold.unlock();
    event_.Set();
    return true;
  }
  return !stopped_;
}

class EventPosix final : public EventWrapper {
 public:
  ~EventPosix() override { StopTimer(); }

  bool Set() override;
  bool Reset() override;
  EventResult Wait(uint32_t max_ms) override;
  bool StartTimer(bool periodic, uint32_t ms) override;
  bool StopTimer() override;

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  bool signalled_ = false;
  uint64_t sets_ = 0;  // shows each waiting thread a Set that another has cleared already

  std::mutex timer_mutex_;
  std::unique_ptr<EventTimer> timer_;
};

bool EventPosix::Set() {
  std::scoped_lock hold(mutex_);
  signalled_ = true;
  ++sets_;
  changed_.notify_all();
  return true;
}

bool EventPosix::Reset() {
  std::scoped_lock hold(mutex_);
  signalled_ = false;
  return true;
}

EventResult EventPosix::Wait(uint32_t max_ms) {
  std::unique_lock hold(mutex_);
  const auto set = [this, seen = sets_] { return signalled_ || sets_ != seen; };
  bool woken = true;
  if (max_ms == kNoTimeLimit) {
    changed_.wait(hold, set);
  } else {
    woken = changed_.wait_until(hold, Time::now() + milliseconds(max_ms), set);
  }
  signalled_ = false;
  return woken ? kEventSignalled : kEventTimeout;
}

bool EventPosix::StartTimer(bool periodic, uint32_t ms) {
  std::scoped_lock hold(timer_mutex_);
  if (timer_) {
    if (timer_->periodic()) return false;
    timer_->Restart(ms);
    return true;
  }
  timer_ = std::make_unique<EventTimer>(*this, periodic, ms);
  if (timer_->Start()) return true;
  timer_.reset();
  return false;
}

bool EventPosix::StopTimer() {
  std::scoped_lock hold(timer_mutex_);
  if (timer_ && !timer_->Stop()) return false;
  timer_.reset();
  return true;
}

}  // namespace

std::unique_ptr<EventWrapper> EventWrapper::Create() { return std::make_unique<EventPosix>(); }

}  // namespace VoctaRTC
