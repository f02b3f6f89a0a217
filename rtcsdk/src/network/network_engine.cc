/*
 * Wraps a libevent loop with timers, UDP sockets and TCP connections. A connection starts in
 * connect() with only an event callback that reports to a TcpConnectHandler; attach() then
 * replaces the callbacks with those of a TcpConnectionHandler and starts reading. In both stages
 * the engine frees the connection after reporting its end. Objects passed to deleteLater() wait in
 * a list that an event of the loop empties.
 */
#include "network/network_engine.h"

#include <event2/buffer.h>
#include <event2/bufferevent.h>
#include <event2/thread.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <utility>
#include <vector>

#include "common/log.h"
#include "common/system_info.h"

namespace vocta::rtc {
namespace {

constexpr short kConnectionEnded = BEV_EVENT_EOF | BEV_EVENT_ERROR;

void onConnectEvent(bufferevent* connection, short events, void* handler) {
  static_cast<TcpConnectHandler*>(handler)->onConnect(connection, events);
  // Freed only after the handler has returned, so the pointer is valid during the call. The
  // handler must not close the connection itself on these events, or it would be freed twice.
  if (events & kConnectionEnded) bufferevent_free(connection);
}

void onConnectionEvent(bufferevent* connection, short events, void* handler) {
  static_cast<TcpConnectionHandler*>(handler)->onEvent(connection, events);
  if (events & kConnectionEnded) bufferevent_free(connection);
}

// Freeing a connection takes its callbacks away; whoever asks must hold a reference of its own.
bool isFreed(bufferevent* connection) {
  bufferevent_event_cb onEvent = nullptr;
  bufferevent_getcb(connection, nullptr, nullptr, &onEvent, nullptr);
  // Both connect() and attach() set this callback, so null means freed.
  return !onEvent;
}

// Neither a peer that closes a connection nor a terminal that is closed may end the process. An application
// that handles the signal keeps its handler.
bool ignoreUnlessHandled(int signal) {
  struct sigaction current {};
  if (sigaction(signal, nullptr, &current) != 0) return false;
  // Only the default action is replaced; a signal that is already ignored or handled counts as
  // success.
  return current.sa_handler != SIG_DFL || std::signal(signal, SIG_IGN) != SIG_ERR;
}

// Without a descriptor for its poller and two for its signals, the library ends the process.
event_base* makeEventBase() {
  constexpr size_t kNeeded = 3;
  std::vector<int> spare;
  for (int fd; spare.size() < kNeeded && (fd = open("/dev/null", O_RDONLY | O_CLOEXEC)) >= 0;)
    spare.push_back(fd);
  // Only a lack of descriptors counts. If /dev/null can't be opened for another reason, the loop
  // is made all the same. errno is read before the closes, which could change it.
  const bool isShort = spare.size() < kNeeded && (errno == EMFILE || errno == ENFILE);
  for (const int fd : spare) close(fd);
  return isShort ? nullptr : event_base_new();
}

}  // namespace

NetworkEngine::NetworkEngine(bool threadSafe)
    : m_connectionOptions(BEV_OPT_CLOSE_ON_FREE | (threadSafe ? BEV_OPT_THREADSAFE : 0)) {
  if (!ignoreUnlessHandled(SIGHUP)) log(kLogError, "ignore SIGHUP failed.");
  ignoreUnlessHandled(SIGPIPE);
  // `stop` comes from other threads. The library can't be told so by two at once.
  [[maybe_unused]] static const int isThreadSafe = evthread_use_pthreads();
  // Must follow evthread_use_pthreads(), since a base made earlier has no locks and can't be woken
  // from another thread.
  m_eventBase = makeEventBase();
  if (!m_eventBase) {
    const int error = errno;
    log(kLogFatal, "cannot initialize network engine, err=%d '%s'", error, getErrorString(error).c_str());
  }
}

NetworkEngine::~NetworkEngine() {
  // The waiting objects may own events of this loop, so they go first, then the deletion event,
  // and the base last.
  m_toDelete.clear();
  m_deletion.reset();
  if (m_eventBase) event_base_free(m_eventBase);
}

void NetworkEngine::initPriorities(int count) {
  // A new base already has one level, so smaller counts need no call.
  if (count >= 2 && m_eventBase) event_base_priority_init(m_eventBase, count);
}

void NetworkEngine::run() { event_base_loop(m_eventBase, 0); }
// Ends the loop after the callback that is running. A stop before run() is lost, because the loop
// clears the flag when it starts.
void NetworkEngine::stop() { event_base_loopbreak(m_eventBase); }

std::unique_ptr<Timer> NetworkEngine::createTimer(std::function<void()> callback, uint32_t periodMs,
                                                  bool repeat) {
  return std::make_unique<Timer>(std::move(callback), m_eventBase, periodMs, repeat);
}

std::unique_ptr<UdpSocket> NetworkEngine::createUdpSocket(UdpSocket::ReadableCallback onReadable, int family,
                                                          uint16_t port, int tries) {
  return std::make_unique<UdpSocket>(std::move(onReadable), m_eventBase, family, port, tries);
}

bufferevent* NetworkEngine::connect(const SocketAddress& address, TcpConnectHandler& handler) {
  if (!address.length()) return nullptr;
  bufferevent* connection = bufferevent_socket_new(m_eventBase, -1, m_connectionOptions);
  if (!connection) return nullptr;
  bufferevent_setcb(connection, nullptr, nullptr, onConnectEvent, &handler);

  // A refusal at once is reported, and the connection freed, before the call below returns.
  bufferevent_incref(connection);
  const bool started =
      bufferevent_socket_connect(connection, address.data(), static_cast<int>(address.length())) == 0;
  const bool freed = isFreed(connection);
  bufferevent_decref(connection);
  // A connection can count as started and yet be freed already, when the refusal came within the
  // call. The handler has then heard of the error before the caller gets null. A failed start that
  // freed nothing is cleaned up below.
  if (started && !freed) {
    evutil_make_socket_closeonexec(bufferevent_getfd(connection));
    return connection;
  }
  if (!freed) bufferevent_free(connection);
  return nullptr;
}

bufferevent* NetworkEngine::connect(std::string_view address, uint16_t port, TcpConnectHandler& handler) {
  return connect(SocketAddress::fromText(address, port), handler);
}

void NetworkEngine::attach(bufferevent* connection, TcpConnectionHandler& handler) {
  const auto onRead = [](bufferevent* connection, void* handler) {
    static_cast<TcpConnectionHandler*>(handler)->onRead(connection);
  };
  const auto onWrite = [](bufferevent* connection, void* handler) {
    static_cast<TcpConnectionHandler*>(handler)->onWrite(connection);
  };
  // Replaces the connect callback and its handler, so later events reach only the new handler,
  // which must outlive the connection.
  bufferevent_setcb(connection, onRead, onWrite, onConnectionEvent, &handler);
  bufferevent_enable(connection, EV_READ | EV_WRITE);
}

void NetworkEngine::close(bufferevent* connection) {
  if (connection) bufferevent_free(connection);
}

int NetworkEngine::sendMessage(bufferevent* connection, const Packet& packet) {
  // May live on the stack, as bufferevent_write() copies the bytes into the connection's output
  // buffer.
  Packer packer;
  const std::span<const uint8_t> message = packet.pack(packer);
  return message.empty() ? kSendFailed : sendBuffer(connection, message);
}

int NetworkEngine::sendBuffer(bufferevent* connection, std::span<const uint8_t> data) {
  // Success means queued, not sent: the loop writes the bytes when the socket can take them.
  return bufferevent_write(connection, data.data(), data.size()) == 0 ? static_cast<int>(data.size())
                                                                      : kSendFailed;
}

int NetworkEngine::sendDatagram(int descriptor, const SocketAddress& to, std::span<const uint8_t> data) {
  const ssize_t sent = sendto(descriptor, data.data(), data.size(), 0, to.data(), to.length());
  if (sent > 0) return static_cast<int>(sent);
  // Kept because logging may change errno, which callers read after a failure.
  const int error = errno;
  if (logFilter() & kLogDebug) {
    log(kLogDebug, "send datagram failed %d on socket %u to %s", error, descriptor, to.text().c_str());
  }
  errno = error;
  return kSendFailed;
}

void NetworkEngine::deleteLater(std::shared_ptr<void> object) {
  if (!m_deletion) {
    const auto deleteAll = [](evutil_socket_t, short, void* self) {
      // The list is moved out first, so a destructor that calls deleteLater() adds to a new list
      // and not to the one being cleared.
      std::exchange(static_cast<NetworkEngine*>(self)->m_toDelete, {}).clear();
    };
    m_deletion.reset(event_new(m_eventBase, -1, 0, deleteAll, this));
  }
  m_toDelete.push_back(std::move(object));
  // Activating an event that is already active changes nothing, so several objects can share one
  // run.
  event_active(m_deletion.get(), 0, 0);
}

}  // namespace vocta::rtc
