/*
 * Keeps one connection to a server, cuts the incoming bytes into length-prefixed messages and
 * hands them to the observer. A connect ends in onConnect, which on success attaches the client
 * for reads and events; an ended or failed connection returns it to idle before the observer hears
 * of it. A maintenance timer asks for keep-alives and replaces a silent connection. An observer
 * may delete the client within a call, so code that goes on afterwards first checks a weak
 * reference to m_alive.
 */
#include "network/tcp_client.h"

#include <event2/buffer.h>
#include <event2/bufferevent.h>

#include "common/clock.h"
#include "common/log.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kMaintenancePeriodMs = 500'000;
constexpr uint32_t kKeepAliveSeconds = 4;
constexpr uint32_t kTimeoutSeconds = 10;

// Callers subtract these values unsigned, so a difference stays right even when the 32 bits wrap.
uint32_t nowSeconds() { return static_cast<uint32_t>(steadyMs() / 1000); }

// Returns the length that the next message claims, or more than any message can have while that can't be
// told.
size_t peekMessageLength(evbuffer* input) {
  // Greater than any buffered amount, so the caller treats the message as incomplete and waits.
  constexpr size_t kUntold = SIZE_MAX;
  uint8_t bytes[3];
  // Copies without removing, so the length is still in the buffer when the whole message is taken
  // out.
  if (evbuffer_copyout(input, bytes, sizeof bytes) < static_cast<ev_ssize_t>(sizeof bytes)) return kUntold;
  return Unpacker(bytes).read<uint16_t>();
}

}  // namespace

tcp_client::tcp_client(NetworkEngine& engine, const SocketAddress& server, TcpClientObserver& observer,
                       bool timeoutEnabled)
    : m_engine(engine),
      m_maintenanceTimer(engine.createTimer([this] { maintain(); }, kMaintenancePeriodMs, true)),
      m_server(server),
      m_observer(observer),
      m_timeoutEnabled(timeoutEnabled) {}

tcp_client::~tcp_client() { close(); }

bool tcp_client::connect() {
  if (m_state != State::kIdle) {
    log(kLogInfo, "ignore tcp_client connect @ status %u", static_cast<uint32_t>(m_state));
    return true;
  }
  // Set before the engine is called, because a refusal at once runs onConnect inside that call and
  // sets the state back to idle.
  m_state = State::kConnecting;
  // Starts the timeout for the attempt too, so a connect that gets no answer is also given up.
  m_lastActivity = nowSeconds();
  m_stopped = false;

  // A refusal at once reaches the observer before the engine returns.
  const std::weak_ptr<void> alive = m_alive;
  // Copied beforehand, because the failure log below must not touch a client that the observer has
  // deleted.
  const std::string server = address_text();
  bufferevent* connection = m_engine.connect(m_server, *this);
  if (!connection) {
    log(kLogError, "Failed to connect %s", server.c_str());
    return false;
  }
  if (alive.expired()) return false;
  m_connection = connection;
  log(kLogInfo, "connecting to %s handle %p, %u", server.c_str(), static_cast<void*>(connection),
      bufferevent_getfd(connection));
  return true;
}

int tcp_client::send_message(const Packet& packet) {
  if (m_state != State::kConnected) {
    log(kLogError, "cannot send message %u %u to %s, not connected", packet.service, packet.uri,
        address_text().c_str());
    return kSendFailed;
  }
  const int sent = m_engine.sendMessage(m_connection, packet);
  if (sent <= 0) return kSendFailed;
  // The size on the wire is estimated: a message of 6 bytes counts as 46 with the headers.
  m_engine.traffic().countSent(static_cast<size_t>(sent) + TrafficCounters::kTcpHeaders);
  return kSendOk;
}

void tcp_client::close() {
  // Keeps the maintenance timer from opening the connection again. For this reason reconnect
  // closes through the engine and not through this method.
  m_stopped = true;
  m_engine.close(m_connection);
  forgetConnection();
}

void tcp_client::forgetConnection() {
  m_connection = nullptr;
  m_state = State::kIdle;
}

void tcp_client::onConnect(bufferevent* connection, short events) {
  m_lastActivity = nowSeconds();
  if (events & BEV_EVENT_CONNECTED) {
    m_engine.attach(connection, *this);
    // Set before the observer is called, so that it can send from within onConnection.
    m_state = State::kConnected;
    m_observer.onConnection(*this, true);
  } else if (events & BEV_EVENT_ERROR) {
    log(kLogError, "connection error %x on socket %u @ %p @ %s", events, bufferevent_getfd(connection),
        static_cast<void*>(connection), address_text().c_str());
    forgetConnection();
    m_observer.onConnection(*this, false);
  }
}

void tcp_client::onRead(bufferevent* connection) {
  evbuffer* input = bufferevent_get_input(connection);
  const std::weak_ptr<void> alive = m_alive;
  while (const size_t buffered = evbuffer_get_length(input)) {
    m_engine.traffic().countReceived(buffered);
    const size_t length = peekMessageLength(input);
    // The incomplete message stays in the buffer, and the next read starts again at its length.
    if (length > buffered) {
      m_engine.traffic().countReceived(TrafficCounters::kTcpHeaders);
      return;
    }
    // The length includes the header, so a smaller one can't be right. A length of 0 would remove
    // nothing, and the loop would not end.
    if (length < kFrameHeaderSize) {
      log(kLogError, "damaged stream from %s, packet length %zu", address_text().c_str(), length);
      m_engine.close(connection);
      forgetConnection();
      m_observer.onSocketError(*this);
      return;
    }
    // Complete messages count as activity; a partial one doesn't put off the timeout.
    m_lastActivity = nowSeconds();
    readMessage(input, length);
    // The observer may have closed the connection, or deleted the client.
    if (alive.expired() || m_connection != connection) return;
  }
}

// Expects `length` bytes to be buffered. The 16-bit length is at most 65535 and fits m_buffer. The
// message is removed before its header is checked, so one that fails the check is skipped and the
// stream stays in step.
void tcp_client::readMessage(evbuffer* input, size_t length) {
  evbuffer_remove(input, m_buffer.data(), length);
  Unpacker message(std::span(m_buffer.data(), length));
  uint16_t service, uri;
  if (message.checkHeader(service, uri)) m_observer.onPacket(*this, message, service, uri);
}

void tcp_client::onEvent(bufferevent* connection, short events) {
  const auto descriptor = static_cast<unsigned>(bufferevent_getfd(connection));
  if (events & BEV_EVENT_CONNECTED) {
    log(kLogInfo, "socket %u %s connected", descriptor, address_text().c_str());
  } else if (events & (BEV_EVENT_EOF | BEV_EVENT_ERROR)) {
    log(kLogInfo, "socket %u %s error %x", descriptor, address_text().c_str(), events);
    forgetConnection();
    m_observer.onSocketError(*this);
  }
}

void tcp_client::maintain() {
  const uint32_t now = nowSeconds();
  if (m_state == State::kConnected && now - m_lastKeepAlive >= kKeepAliveSeconds) {
    m_observer.onKeepAlive(*this);
    m_lastKeepAlive = now;
  }
  // Also true before the first connect, so a tick opens nothing that wasn't asked for.
  if (m_stopped) {
    log(kLogInfo, "TCP connection to %s stopped", address_text().c_str());
  } else if (m_timeoutEnabled && now - m_lastActivity > kTimeoutSeconds) {
    log(kLogWarning, "TCP connection to %s timeout since %u now %u", address_text().c_str(), m_lastActivity,
        now);
    reconnect();
  }
}

// After a failed attempt there is no connection to close, and the next one starts without a call
// to the observer.
void tcp_client::reconnect() {
  const std::weak_ptr<void> alive = m_alive;
  if (m_connection) {
    log(kLogInfo, "close timeout connection %p %s", static_cast<void*>(m_connection), address_text().c_str());
    m_engine.close(m_connection);
    forgetConnection();
    m_observer.onConnection(*this, false);
  }
  // The weak reference is checked before m_stopped is read. If the observer has already connected
  // again, this connect finds the client busy and does nothing.
  if (!alive.expired() && !m_stopped) connect();
}

}  // namespace vocta::rtc
