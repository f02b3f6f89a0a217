/*
 * Opens a socket for ICMP echo and makes the two kinds the system offers look alike to the caller.
 * A raw socket already delivers the IPv4 header and leaves the identifier alone, so its calls go
 * straight through. A datagram socket does neither, so its class notes the identifier when
 * sending, and on receipt restores it and writes a header in front.
 */
#include "platform/icmp_socket.h"

#include <linux/icmp.h>
#include <netinet/ip.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

namespace host {
namespace {

// An echo message starts with type, code and a checksum of two bytes; the identifier follows.
constexpr size_t kIdentifierOffset = 4;
constexpr size_t kIdentifierSize = 2;

// Owns the descriptor and closes it when destroyed.
class RawIcmpSocket : public IcmpSocket {
 public:
  explicit RawIcmpSocket(int descriptor) : m_descriptor(descriptor) {}
  ~RawIcmpSocket() override { close(m_descriptor); }

  int descriptor() const override { return m_descriptor; }

  ssize_t send(std::span<const uint8_t> echo, const sockaddr_in& to) override {
    return sendto(m_descriptor, echo.data(), echo.size(), 0, reinterpret_cast<const sockaddr*>(&to),
                  sizeof to);
  }

  ssize_t receive(std::span<uint8_t> datagram, sockaddr_in& from) override {
    socklen_t length = sizeof from;
    return recvfrom(m_descriptor, datagram.data(), datagram.size(), 0, reinterpret_cast<sockaddr*>(&from),
                    &length);
  }

 private:
  const int m_descriptor;
};

// This system's datagram sockets replace the identifier by one of their own, and give no IPv4 header.
class DatagramIcmpSocket : public RawIcmpSocket {
 public:
  using RawIcmpSocket::RawIcmpSocket;

  ssize_t send(std::span<const uint8_t> echo, const sockaddr_in& to) override {
    if (echo.size() >= kIdentifierOffset + kIdentifierSize) {
      // Only the latest identifier is kept, and every reply gets that one. So use a single
      // identifier for each socket.
      std::copy_n(echo.begin() + kIdentifierOffset, kIdentifierSize, m_identifier);
    }
    return RawIcmpSocket::send(echo, to);
  }

  ssize_t receive(std::span<uint8_t> datagram, sockaddr_in& from) override {
    ip header{};
    if (datagram.size() < sizeof header) return RawIcmpSocket::receive(datagram, from);
    // The message is received behind the room for the header, so nothing has to be moved
    // afterwards.
    const std::span<uint8_t> message = datagram.subspan(sizeof header);
    const ssize_t size = RawIcmpSocket::receive(message, from);
    if (size < 0) return size;
    if (static_cast<size_t>(size) >= kIdentifierOffset + kIdentifierSize) {
      std::copy_n(m_identifier, kIdentifierSize, message.begin() + kIdentifierOffset);
    }
    header.ip_v = IPVERSION;
    // The length is in words of four bytes: 20 / 4 = 5. Fields that aren't set here stay zero, the
    // header's checksum among them.
    header.ip_hl = sizeof header / 4;
    header.ip_len = htons(static_cast<uint16_t>(sizeof header + size));
    header.ip_ttl = IPDEFTTL;
    header.ip_p = IPPROTO_ICMP;
    header.ip_src = from.sin_addr;
    std::memcpy(datagram.data(), &header, sizeof header);
    // The header counts as received: a message of 64 bytes gives 84.
    return size + static_cast<ssize_t>(sizeof header);
  }

 private:
  uint8_t m_identifier[kIdentifierSize] = {};
};

int openSocket(int type) { return socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_ICMP); }

}  // namespace

std::unique_ptr<IcmpSocket> IcmpSocket::open() {
  if (const int descriptor = openSocket(SOCK_DGRAM); descriptor >= 0) {
    return std::make_unique<DatagramIcmpSocket>(descriptor);
  }
  const int descriptor = openSocket(SOCK_RAW);
  if (descriptor < 0) return nullptr;
  // At home raw sockets don't see the requests of others, nor their own to this host.
  const icmp_filter requests{1u << ICMP_ECHO};
  // A set bit blocks its type. ICMP_ECHO is 8, so the mask is 256, and echo replies, which are
  // type 0, still get through.
  setsockopt(descriptor, SOL_RAW, ICMP_FILTER, &requests, sizeof requests);
  return std::make_unique<RawIcmpSocket>(descriptor);
}

}  // namespace host
