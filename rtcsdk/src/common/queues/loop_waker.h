#pragma once

#include <functional>
#include <memory>

struct event;
struct event_base;

namespace vocta::rtc {

// The kinds of work on the engine thread's event loop, the most urgent first. Sockets and timers have the
// middle one of all priorities, which is that of video.
enum class EventPriority { kApiCommand, kAudioTask, kVideoTask, kCount = 4 };

// Wakes an event loop from any thread, through a socket pair that the loop watches. The loop must have its
// priorities; when it runs already, it must have been made with libevent's thread support.
class LoopWaker {
 public:
  LoopWaker(event_base* loop, EventPriority priority, std::function<void()> onWake);
  ~LoopWaker();
  LoopWaker(const LoopWaker&) = delete;
  LoopWaker& operator=(const LoopWaker&) = delete;

  // Makes `onWake` run on the loop's thread, once or more after this call. Returns false when the loop can't
  // be reached.
  bool wake();
  // Returns false when the process had no descriptors left.
  bool canWake() const { return m_writeDescriptor >= 0; }

 private:
  void onReadable();

  struct EventDeleter {
    void operator()(event* event) const;
  };

  int m_writeDescriptor = -1;
  int m_readDescriptor = -1;
  std::function<void()> m_onWake;
  std::unique_ptr<event, EventDeleter> m_readEvent;
};

}  // namespace vocta::rtc
