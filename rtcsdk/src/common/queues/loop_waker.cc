/*
 * Turns a call on any thread into a callback on an event loop's thread. wake() writes a byte into
 * one end of a socket pair; the loop sees the other end become readable and runs onReadable().
 * Wake-ups may merge or come in excess, so the callback must handle all that waits, or nothing.
 */
#include "common/queues/loop_waker.h"

#include <event2/event.h>
#include <event2/util.h>
#include <sys/socket.h>

#include <cerrno>

#include "common/log.h"
#include "common/system_info.h"

namespace vocta::rtc {

LoopWaker::LoopWaker(event_base* loop, EventPriority priority, std::function<void()> onWake)
    : m_onWake(std::move(onWake)) {
  evutil_socket_t pair[2];
  if (evutil_socketpair(AF_UNIX, SOCK_STREAM, 0, pair) != 0) {
    log(kLogFatal, " Failed to create an event fd: %s", getErrorString(getLastError()).c_str());
    return;
  }
  for (evutil_socket_t descriptor : pair) {
    // Keeps wake() from blocking its caller when the channel is full.
    evutil_make_socket_nonblocking(descriptor);
    evutil_make_socket_closeonexec(descriptor);
  }
  m_writeDescriptor = pair[0];
  m_readDescriptor = pair[1];

  const auto readable = [](evutil_socket_t, short, void* self) {
    static_cast<LoopWaker*>(self)->onReadable();
  };
  m_readEvent.reset(event_new(loop, m_readDescriptor, EV_READ | EV_PERSIST, readable, this));
  event_priority_set(m_readEvent.get(), static_cast<int>(priority));
  event_add(m_readEvent.get(), nullptr);
}

LoopWaker::~LoopWaker() {
  // The loop must stop watching the descriptor before it is closed.
  m_readEvent.reset();
  for (int descriptor : {m_writeDescriptor, m_readDescriptor}) {
    if (descriptor >= 0) evutil_closesocket(descriptor);
  }
}

bool LoopWaker::wake() {
  if (m_writeDescriptor < 0) return false;
  const char increment = 1;
  // A full channel wakes the loop as well as one more byte would.
  if (send(m_writeDescriptor, &increment, 1, 0) == 1 || errno == EAGAIN || errno == EWOULDBLOCK) return true;
  log(kLogError, " Failed to write an increment into the event fd");
  return false;
}

void LoopWaker::onReadable() {
  // Bytes that are left over make the event fire again.
  char increments[64];
  // Reads before calling back: a byte sent during the callback then stays and fires the event
  // again, whereas reading afterwards could swallow it. Of 100 bytes, 64 go now and 36 next time.
  [[maybe_unused]] const ssize_t received = recv(m_readDescriptor, increments, sizeof increments, 0);
  m_onWake();
}

void LoopWaker::EventDeleter::operator()(event* event) const { event_free(event); }

}  // namespace vocta::rtc
