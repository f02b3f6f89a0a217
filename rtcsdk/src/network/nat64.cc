/*
 * Converts server addresses between IPv4 and the IPv6 form that carries the IPv4 address in its
 * last 32 bits. reachable() picks the direction by the kind of network, and reachableInFamily()
 * also drops what is still of the wrong family. The network's own prefix is asked for on each
 * conversion, so results can differ after a change of network.
 */
#include "network/nat64.h"

#include <algorithm>
#include <cstring>

#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr Nat64Prefix kMappedPrefix = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};
// This is 64:ff9b::/96; the bytes not listed are zero.
constexpr Nat64Prefix kWellKnownPrefix = {0, 0x64, 0xff, 0x9b};

bool hasPrefix(const in6_addr& address, const Nat64Prefix& prefix) {
  return std::equal(prefix.begin(), prefix.end(), address.s6_addr);
}

}  // namespace

std::optional<SocketAddress> ipv4Inside(const SocketAddress& address) {
  if (address.family() != AF_INET6) return std::nullopt;
  const in6_addr& ipv6 = address.v6().sin6_addr;
  const std::optional<Nat64Prefix> learned = NetworkMonitor::getNat64Prefix();
  if (!hasPrefix(ipv6, kMappedPrefix) && !hasPrefix(ipv6, kWellKnownPrefix) &&
      !(learned && hasPrefix(ipv6, *learned))) {
    return std::nullopt;
  }
  sockaddr_in ipv4{};
  ipv4.sin_family = AF_INET;
  ipv4.sin_port = address.v6().sin6_port;
  // The IPv4 address follows the 12 bytes of prefix, so 64:ff9b::c000:201 gives 192.0.2.1. Address
  // and port are copied in network byte order.
  std::memcpy(&ipv4.sin_addr, ipv6.s6_addr + kMappedPrefix.size(), sizeof ipv4.sin_addr);
  return SocketAddress(ipv4);
}

SocketAddress throughNat64(const SocketAddress& ipv4) {
  const std::optional<Nat64Prefix> learned = NetworkMonitor::getNat64Prefix();
  const Nat64Prefix prefix = learned.value_or(kWellKnownPrefix);
  sockaddr_in6 ipv6{};
  ipv6.sin6_family = AF_INET6;
  ipv6.sin6_port = ipv4.v4().sin_port;
  std::copy(prefix.begin(), prefix.end(), ipv6.sin6_addr.s6_addr);
  std::memcpy(ipv6.sin6_addr.s6_addr + prefix.size(), &ipv4.v4().sin_addr, sizeof ipv4.v4().sin_addr);
  return SocketAddress(ipv6);
}

SocketAddress reachable(const SocketAddress& server, bool isIpv6Only) {
  // An IPv6 server with none of the known prefixes stays as it is.
  if (!isIpv6Only) return ipv4Inside(server).value_or(server);
  return server.family() == AF_INET ? throughNat64(server) : server;
}

std::optional<SocketAddress> reachableInFamily(const SocketAddress& server, bool isIpv6Only) {
  const SocketAddress address = reachable(server, isIpv6Only);
  if (address.family() != (isIpv6Only ? AF_INET6 : AF_INET)) return std::nullopt;
  return address;
}

}  // namespace vocta::rtc
