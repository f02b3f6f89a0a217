#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "common/formats/packet.h"
#include "common/socket_address.h"
#include "network/timer.h"
#include "network/udp_socket.h"

struct bufferevent;

namespace vocta::rtc {

// Results of sending. Failures of one server's address and of the local buffers have codes of their own,
// because callers treat them differently.
enum SendResult : int {
  kSendOk = 0,
  kSendFailed = -14,
  kSendUnreachable = -49,
  kSendNoBuffers = -55,
};

// The bits of `events` below are libevent's BEV_EVENT_*.
class TcpConnectHandler {
 public:
  virtual ~TcpConnectHandler() = default;
  virtual void onConnect(bufferevent* connection, short events) = 0;
};

class TcpConnectionHandler {
 public:
  virtual ~TcpConnectionHandler() = default;
  virtual void onRead(bufferevent* connection) = 0;
  virtual void onWrite(bufferevent* connection) = 0;
  virtual void onEvent(bufferevent* connection, short events) = 0;
};

// Bytes and packets as they appear on the wire, with a fixed allowance for the headers below ours.
struct TrafficCounters {
  static constexpr size_t kUdpHeaders = 28;
  static constexpr size_t kTcpHeaders = 40;

  uint64_t txBytes = 0;
  uint64_t rxBytes = 0;
  uint64_t txPackets = 0;
  uint64_t rxPackets = 0;
  uint16_t lastRxSize = 0;

  void countSent(size_t wireSize) {
    txBytes += wireSize;
    ++txPackets;
  }
  void countReceived(size_t wireSize) {
    rxBytes += wireSize;
    ++rxPackets;
    lastRxSize = static_cast<uint16_t>(wireSize);
  }
};

// The one event loop of the SDK. Sockets, connections and timers are its events; all their callbacks run on
// the thread that calls `run`, and only that thread may use the engine, but for `stop`. Whatever is made here
// must be deleted before the engine.
class NetworkEngine {
 public:
  explicit NetworkEngine(bool threadSafe = false);
  ~NetworkEngine();
  NetworkEngine(const NetworkEngine&) = delete;
  NetworkEngine& operator=(const NetworkEngine&) = delete;

  // Returns null when the system refused a loop: the engine can't be used then.
  event_base* eventBase() const { return m_eventBase; }

  // Level 0 is the most urgent. Must be called before the first event is made.
  void initPriorities(int count);
  // Returns after `stop`, or when no event is left.
  void run();
  void stop();

  std::unique_ptr<Timer> createTimer(std::function<void()> callback, uint32_t periodMs, bool repeat);
  // See UdpSocket.
  std::unique_ptr<UdpSocket> createUdpSocket(UdpSocket::ReadableCallback onReadable, int family,
                                             uint16_t port, int tries);

  // Starts an outgoing connection, or answers null. The engine itself frees a connection once it has reported
  // end-of-file or an error; until then it is the handler's, to be freed by `close`.
  bufferevent* connect(const SocketAddress& address, TcpConnectHandler& handler);
  bufferevent* connect(std::string_view address, uint16_t port, TcpConnectHandler& handler);
  // Hands an established connection to its handler and starts reading.
  void attach(bufferevent* connection, TcpConnectionHandler& handler);
  void close(bufferevent* connection);

  // Both return the number of bytes written, or kSendFailed.
  int sendMessage(bufferevent* connection, const Packet& packet);
  int sendBuffer(bufferevent* connection, std::span<const uint8_t> data);
  // Returns the number of bytes sent, or kSendFailed with errno as the system left it.
  int sendDatagram(int descriptor, const SocketAddress& to, std::span<const uint8_t> data);

  // Deletes the object when the callback that is running has returned.
  void deleteLater(std::shared_ptr<void> object);

  TrafficCounters& traffic() { return m_traffic; }
  const TrafficCounters& traffic() const { return m_traffic; }

 private:
  event_base* m_eventBase = nullptr;
  const int m_connectionOptions;
  EventPtr m_deletion;
  std::vector<std::shared_ptr<void>> m_toDelete;
  TrafficCounters m_traffic;
};

}  // namespace vocta::rtc
