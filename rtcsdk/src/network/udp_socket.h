#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "network/event_ptr.h"

namespace vocta::rtc {

// A non-blocking datagram socket on the event loop, bound to the wildcard address of its family.
class UdpSocket {
 public:
  using ReadableCallback = std::function<void(int descriptor)>;

  // Tries `port` and, as often as `tries` allows, the ports behind it; 0 lets the system choose. Afterwards
  // `port` is the bound port, and `localAddress` the bound address (empty for the wildcard). errno tells why
  // a socket is not open.
  UdpSocket(ReadableCallback onReadable, event_base* loop, int family, std::string& localAddress,
            uint16_t& port, int tries);
  ~UdpSocket();
  UdpSocket(const UdpSocket&) = delete;
  UdpSocket& operator=(const UdpSocket&) = delete;

  bool isOpen() const { return m_event != nullptr; }
  int descriptor() const { return m_descriptor; }

 private:
  void watch(event_base* loop);

  int m_descriptor = -1;
  // Shared with a running call, which may delete the socket.
  std::shared_ptr<const ReadableCallback> m_onReadable;
  EventPtr m_event;
};

}  // namespace vocta::rtc
