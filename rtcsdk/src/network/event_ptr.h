#pragma once

#include <event2/event.h>

#include <memory>

namespace vocta::rtc {

struct EventDeleter {
  void operator()(event* event) const { event_free(event); }
};

// An event that ends with its owner, also while it is pending.
using EventPtr = std::unique_ptr<event, EventDeleter>;

}  // namespace vocta::rtc
