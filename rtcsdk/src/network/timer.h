#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "network/event_ptr.h"

namespace vocta::rtc {

// Calls back on the engine thread. A repeating timer runs from its creation, first after one period; a
// one-shot timer waits for `restart`. The callback may restart, cancel and delete its own timer.
class Timer {
 public:
  Timer(std::function<void()> callback, event_base* loop, uint32_t periodMs, bool repeat);

  // Fires `ms` from now in place of whatever was pending; a repeating timer keeps `ms` as its period.
  void restart(uint32_t ms);
  void cancel();

 private:
  // The callback is shared with a running call, which may delete the timer.
  std::shared_ptr<const std::function<void()>> m_callback;
  EventPtr m_event;
};

}  // namespace vocta::rtc
