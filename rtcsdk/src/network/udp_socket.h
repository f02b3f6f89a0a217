#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "common/socket_address.h"
#include "network/event_ptr.h"

namespace vocta::rtc {

// A non-blocking datagram socket on the event loop, bound to the wildcard address of its family.
class UdpSocket {
 public:
  using ReadableCallback = std::function<void(int descriptor)>;

  // Tries `port` and, as often as `tries` allows, the ports behind it; 0 lets the system choose. When none
  // could be bound, the socket is not open and errno tells why.
  UdpSocket(ReadableCallback onReadable, event_base* loop, int family, uint16_t port, int tries);
  ~UdpSocket();
  UdpSocket(const UdpSocket&) = delete;
  UdpSocket& operator=(const UdpSocket&) = delete;

  bool isOpen() const { return m_event != nullptr; }
  int descriptor() const { return m_descriptor; }
  const SocketAddress& localAddress() const { return m_localAddress; }

 private:
  bool bindFirstFree(int family, uint16_t port, int tries);
  void watch(event_base* loop);

  int m_descriptor = -1;
  SocketAddress m_localAddress;
  // The callback is shared with a running call, which may delete the socket.
  std::shared_ptr<const ReadableCallback> m_onReadable;
  EventPtr m_event;
};

// Returns the host's address from which datagrams to `server` now leave; it has no family when there is no
// way to the server. Sends nothing. Of two ways that are worth the same the port may decide: whoever wants to
// know whether the way has changed asks with the port of the first answer.
SocketAddress sourceAddressTo(const SocketAddress& server, uint16_t port = 0);

}  // namespace vocta::rtc
