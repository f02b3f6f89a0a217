#include "network/timer.h"

namespace vocta::rtc {
namespace {

timeval toTimeval(uint32_t ms) { return {ms / 1000, static_cast<suseconds_t>(ms % 1000) * 1000}; }

}  // namespace

Timer::Timer(std::function<void()> callback, event_base* loop, uint32_t periodMs, bool repeat)
    : m_callback(std::make_shared<const std::function<void()>>(std::move(callback))) {
  const auto expire = [](evutil_socket_t, short, void* self) {
    const auto callback = static_cast<Timer*>(self)->m_callback;
    (*callback)();
  };
  m_event.reset(event_new(loop, -1, repeat ? EV_PERSIST : 0, expire, this));
  if (repeat) restart(periodMs);
}

void Timer::restart(uint32_t ms) {
  const timeval delay = toTimeval(ms);
  event_add(m_event.get(), &delay);
}

void Timer::cancel() { event_del(m_event.get()); }

}  // namespace vocta::rtc
