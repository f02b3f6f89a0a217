#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace vocta::rtc {

// An IPv4 or IPv6 address with its port, as the socket calls take it. The default has no family and length 0:
// nothing can be sent to it.
class SocketAddress {
 public:
  SocketAddress() = default;
  explicit SocketAddress(const sockaddr_in& address) { m_address.v4 = address; }
  explicit SocketAddress(const sockaddr_in6& address) { m_address.v6 = address; }

  // Text with a colon is IPv6; digits with exactly three dots are IPv4; anything else, "0.0.0.0" and host
  // names included, gives an address without family.
  static SocketAddress fromText(std::string_view text, uint16_t port);

  // The socket calls fill this in; it has room for either family.
  sockaddr* data() { return &m_address.any; }
  const sockaddr* data() const { return &m_address.any; }
  socklen_t length() const;
  static constexpr socklen_t capacity() { return sizeof(Storage); }

  int family() const { return m_address.any.sa_family; }
  uint16_t port() const;
  void setPort(uint16_t port);

  const sockaddr_in& v4() const { return m_address.v4; }
  const sockaddr_in6& v6() const { return m_address.v6; }

  // Returns the address alone, without port or brackets. It is empty without a family.
  std::string addressText() const;
  // Returns "address:port", as every log line names a peer.
  std::string text() const;

  bool operator==(const SocketAddress& other) const;

 private:
  union Storage {
    sockaddr_in6 v6{};
    sockaddr_in v4;
    sockaddr any;
  };

  Storage m_address;
};

}  // namespace vocta::rtc
