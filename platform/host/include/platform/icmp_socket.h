#pragma once

#include <netinet/in.h>
#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <span>

namespace host {

// A non-blocking socket for echo requests. Each datagram received starts with its IPv4 header, and a reply
// carries the identifier of the request.
class IcmpSocket {
 public:
  // Opens a datagram socket, else a raw one, which needs rights. Returns null, with errno set, when both are
  // refused.
  static std::unique_ptr<IcmpSocket> open();

  virtual ~IcmpSocket() = default;

  virtual int descriptor() const = 0;
  // These work as `sendto` and `recvfrom` do.
  virtual ssize_t send(std::span<const uint8_t> echo, const sockaddr_in& to) = 0;
  virtual ssize_t receive(std::span<uint8_t> datagram, sockaddr_in& from) = 0;
};

}  // namespace host
