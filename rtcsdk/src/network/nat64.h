#pragma once

#include <optional>

#include "common/socket_address.h"

// IPv4 servers as IPv6-only networks reach them: an address of 96 bits of prefix and the 32 bits of the
// server.
namespace vocta::rtc {

// Returns the IPv4 address inside an IPv6 address with the mapped, the well-known or the network's own
// prefix.
std::optional<SocketAddress> ipv4Inside(const SocketAddress& address);

// Returns the way to an IPv4 server through the network's own prefix, or through the well-known one while the
// network's is not known.
SocketAddress throughNat64(const SocketAddress& ipv4);

// Returns the address under which the current network reaches a server.
SocketAddress reachable(const SocketAddress& server, bool isIpv6Only);

// Returns the same address, if it is of the network's family.
std::optional<SocketAddress> reachableInFamily(const SocketAddress& server, bool isIpv6Only);

}  // namespace vocta::rtc
