/*
 * Describes the network from what Linux offers: getifaddrs, the route tables in /proc,
 * resolv.conf, the hosts file and the wireless queries of wifi.cc. network() combines them into
 * one snapshot, with interfaces renamed by homeNames, while reachability() judges a single target.
 * watchNetwork() opens a socket whose notices takeNetworkChanges() drains; they tell only that
 * something changed, so the details need a new snapshot. Nothing is kept between calls, and a
 * simulation is answered before the real sources are read.
 */
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <net/route.h>
#include <netinet/in.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <fstream>
#include <map>
#include <memory>
#include <sstream>
#include <string_view>

#include "platform/host.h"
#include "platform/simulated_host.h"
#include "wifi.h"

namespace host {
namespace {

// A default route, from either the IPv4 or the IPv6 table.
struct Route {
  int family;
  std::string interface;
  std::string gateway;  // empty where there is only one to talk to, as in a tunnel
  uint32_t metric;
};

struct InterfaceListDeleter {
  void operator()(ifaddrs* list) const { freeifaddrs(list); }
};
using InterfaceList = std::unique_ptr<ifaddrs, InterfaceListDeleter>;

InterfaceList readInterfaces() {
  ifaddrs* list = nullptr;
  // On failure the list is null, which the loops over it treat as having no interfaces.
  return InterfaceList(getifaddrs(&list) == 0 ? list : nullptr);
}

std::string addressText(int family, const void* address) {
  // The buffer has room for the longest IPv6 text, and stays empty if the conversion fails.
  char text[INET6_ADDRSTRLEN] = "";
  inet_ntop(family, address, text, sizeof text);
  return text;
}

// The raw bytes of an IPv4 or IPv6 address; empty for other families.
std::string_view addressBytes(const sockaddr* address) {
  // getifaddrs leaves the address null for some interfaces. The views returned below point into
  // the caller's address and must not outlive it.
  if (!address) return {};
  switch (address->sa_family) {
    case AF_INET:
      return {reinterpret_cast<const char*>(&reinterpret_cast<const sockaddr_in*>(address)->sin_addr), 4};
    case AF_INET6:
      return {reinterpret_cast<const char*>(&reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr), 16};
    default:
      return {};
  }
}

// `flags` as the tables have them.
bool isUsable(uint32_t flags) { return (flags & RTF_UP) && !(flags & RTF_REJECT); }

// Also true for no bytes at all, so an address of another family passes as zero; network() and
// reachability() rely on this.
bool isZero(std::string_view bytes) {
  return std::all_of(bytes.begin(), bytes.end(), [](char byte) { return byte == 0; });
}

// Columns: interface, destination, gateway, flags, reference count, use, metric, mask; addresses as the bytes
// of a number of this machine.
std::vector<Route> ipv4DefaultRoutes() {
  std::vector<Route> routes;
  std::ifstream table("/proc/net/route");
  std::string line;
  // The first line holds the column titles.
  std::getline(table, line);
  while (std::getline(table, line)) {
    std::istringstream columns(line);
    std::string interface;
    uint32_t destination, gateway, flags, references, uses, metric, mask;
    columns >> interface >> std::hex >> destination >> gateway >> flags >> std::dec >> references >> uses >>
        metric >> std::hex >> mask;
    // A default route has both destination and mask 0. A line that is cut short fails the stream
    // and is skipped as well.
    if (!columns || destination || mask || !isUsable(flags)) continue;
    const bool hasGateway = flags & RTF_GATEWAY;
    // The number already lies in memory in network order: on a little-endian machine 0100A8C0 is
    // stored as the bytes 192, 168, 0, 1.
    routes.push_back({AF_INET, interface, hasGateway ? addressText(AF_INET, &gateway) : "", metric});
  }
  return routes;
}

// Columns, all hexadecimal but the last: destination, its prefix length, source, its prefix length, gateway,
// metric, reference count, use, flags, interface.
std::vector<Route> ipv6DefaultRoutes() {
  std::vector<Route> routes;
  std::ifstream table("/proc/net/ipv6_route");
  for (std::string line; std::getline(table, line);) {
    std::istringstream columns(line);
    std::string destination, source, gateway, interface;
    uint32_t prefix, sourcePrefix, metric, references, uses, flags;
    columns >> std::hex >> destination >> prefix >> source >> sourcePrefix >> gateway >> metric >>
        references >> uses >> flags >> interface;
    // A prefix length of 0 marks the default route. The gateway must have 32 digits, since the
    // loop below cuts 16 pairs out of it.
    if (!columns || prefix || !isUsable(flags) || gateway.size() != 32) continue;
    std::array<uint8_t, 16> address;
    for (size_t i = 0; i < address.size(); ++i) {
      // The digits are in network order, so each pair gives the next byte: "fe80..." begins with
      // 0xfe, 0x80.
      address[i] = static_cast<uint8_t>(std::stoul(gateway.substr(2 * i, 2), nullptr, 16));
    }
    const bool hasGateway = flags & RTF_GATEWAY;
    routes.push_back({AF_INET6, interface, hasGateway ? addressText(AF_INET6, address.data()) : "", metric});
  }
  return routes;
}

std::vector<Route> readDefaultRoutes() {
  std::vector<Route> routes = ipv4DefaultRoutes();
  std::ranges::move(ipv6DefaultRoutes(), std::back_inserter(routes));
  // IPv4 and IPv6 number their metrics differently, so each keeps its place behind the other.
  std::ranges::stable_sort(
      routes, {}, [](const Route& route) { return std::pair(route.family == AF_INET6, route.metric); });
  // An IPv4 route with metric 600 thus precedes an IPv6 route with metric 100. The first route
  // decides which interface homeNames calls en0.
  return routes;
}

bool startsWithAny(std::string_view name, std::initializer_list<std::string_view> prefixes) {
  return std::ranges::any_of(prefixes, [&](std::string_view prefix) { return name.starts_with(prefix); });
}

// This system's interface names with those that they have at home.
std::map<std::string, std::string> homeNames(const ifaddrs* interfaces, const std::vector<Route>& routes) {
  std::map<std::string, std::string> names;
  // The interface of the best route is en0. If that is wlan0, then eth0 becomes en1, wwan0 becomes
  // pdp_ip0, and lo keeps its name.
  if (!routes.empty()) names[routes.front().interface] = "en0";
  // Both are raised before use: wired numbers start at 1, because en0 is kept for the best route
  // even when there is none, and cellular ones at 0.
  int wired = 0, cellular = -1;
  for (const ifaddrs* entry = interfaces; entry; entry = entry->ifa_next) {
    const std::string name = entry->ifa_name;
    // The list has an entry for each address, so an interface can come up repeatedly; it must keep
    // its first name and not use up another number.
    if (names.contains(name)) continue;
    if (startsWithAny(name, {"en", "eth", "wl"})) {
      names[name] = "en" + std::to_string(++wired);
    } else if (startsWithAny(name, {"ww", "ppp", "rmnet"})) {
      names[name] = "pdp_ip" + std::to_string(++cellular);
    } else {
      names[name] = name;
    }
  }
  // An interface may have come since the interfaces were read.
  for (const Route& route : routes) names.try_emplace(route.interface, route.interface);
  return names;
}

std::vector<std::string> readNameServers() {
  std::vector<std::string> servers;
  std::ifstream configuration("/etc/resolv.conf");
  for (std::string line; std::getline(configuration, line);) {
    std::istringstream words(line);
    std::string keyword, address;
    // Comments and other keywords fail the comparison. The servers keep the order of the file.
    if (words >> keyword >> address && keyword == "nameserver") servers.push_back(address);
  }
  return servers;
}

WifiNetwork findWifiNetwork(const ifaddrs* interfaces) {
  for (const ifaddrs* entry = interfaces; entry; entry = entry->ifa_next) {
    WifiNetwork wifi = wifiNetwork(entry->ifa_name);
    // The access point's address decides: a network name without one doesn't count as being
    // connected.
    if (!wifi.bssid.empty()) return wifi;
  }
  return {};
}

bool isOnSubnetOf(const ifaddrs& interface, const sockaddr& target) {
  const std::string_view address = addressBytes(interface.ifa_addr);
  const std::string_view mask = addressBytes(interface.ifa_netmask);
  const std::string_view wanted = addressBytes(&target);
  // Equal sizes mean the same family, and keep the indices below within all three views.
  if (!(interface.ifa_flags & IFF_UP) || address.size() != wanted.size() || mask.size() != wanted.size()) {
    return false;
  }
  for (size_t i = 0; i < wanted.size(); ++i) {
    // Only bits under the mask count: last bytes 5 and 77 under a mask byte of 0 still match, but
    // 1 and 2 under 255 don't.
    if ((address[i] ^ wanted[i]) & mask[i]) return false;
  }
  return true;
}

// To connect such a socket sends nothing: it only chooses the way.
bool hasRoute(const sockaddr& target) {
  const int descriptor = socket(target.sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (descriptor < 0) return false;
  // The length has to fit the family, or connect refuses the address.
  const socklen_t length = target.sa_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
  const bool found = connect(descriptor, &target, length) == 0;
  close(descriptor);
  return found;
}

}  // namespace

Network network() {
  if (isSimulated()) {
    // A simulated network has one interface, en0, on the loopback address unless another is set,
    // and neither default routes nor Wi-Fi.
    Network simulated;
    simulated.reachability = kFlagReachable;
    const char* address = std::getenv(kSimulatedAddressVariable);
    simulated.addresses = {{"en0", address ? address : "127.0.0.1"}};
    if (const char* server = std::getenv(kSimulatedNameServerVariable)) simulated.nameServers = {server};
    return simulated;
  }
  const InterfaceList interfaces = readInterfaces();
  const std::vector<Route> routes = readDefaultRoutes();
  // Built from the same two lists that are walked below, so each lookup with at() finds its name.
  const std::map<std::string, std::string> names = homeNames(interfaces.get(), routes);

  Network result;
  result.reachability = routes.empty() ? 0 : kFlagReachable;
  for (const ifaddrs* entry = interfaces.get(); entry; entry = entry->ifa_next) {
    const std::string_view address = addressBytes(entry->ifa_addr);
    // This drops unspecified addresses, and entries with no address or one of another family; past
    // it, ifa_addr isn't null.
    if (isZero(address)) continue;
    result.addresses.push_back(
        {names.at(entry->ifa_name), addressText(entry->ifa_addr->sa_family, address.data())});
  }
  for (const Route& route : routes) {
    // A route without a gateway isn't listed, though it has already made the network reachable
    // above.
    if (!route.gateway.empty()) result.defaultRoutes.push_back({names.at(route.interface), route.gateway});
  }
  result.nameServers = readNameServers();
  result.wifi = findWifiNetwork(interfaces.get());
  return result;
}

std::string knownAddress(const std::string& name) {
  in6_addr bytes;
  // A name that is itself an address is returned as it was written. The buffer for IPv6 is large
  // enough for IPv4 too.
  if (inet_pton(AF_INET, name.c_str(), &bytes) == 1 || inet_pton(AF_INET6, name.c_str(), &bytes) == 1)
    return name;
  if (isSimulated()) return name == "localhost" ? "127.0.0.1" : "";
  std::ifstream table("/etc/hosts");
  for (std::string line; std::getline(table, line);) {
    // Without a '#', find gives npos and the whole line is kept.
    std::istringstream words(line.substr(0, line.find('#')));
    std::string address;
    words >> address;
    for (std::string known; words >> known;) {
      // Host names ignore case. Any name on the line may match, and the first matching line wins,
      // whichever family its address has.
      if (strcasecmp(known.c_str(), name.c_str()) == 0) return address;
    }
  }
  return {};
}

uint32_t reachability(const sockaddr& target) {
  if (isSimulated()) return kFlagReachable;
  // The zero address stands for the network as a whole: it's reachable if there is a default
  // route.
  if (isZero(addressBytes(&target))) return readDefaultRoutes().empty() ? 0 : kFlagReachable;
  const InterfaceList interfaces = readInterfaces();
  for (const ifaddrs* entry = interfaces.get(); entry; entry = entry->ifa_next) {
    // Subnets come before hasRoute, which would also succeed for a neighbour but can't tell that
    // it's direct.
    if (isOnSubnetOf(*entry, target)) return kFlagReachable | kFlagIsDirect;
  }
  return hasRoute(target) ? kFlagReachable : 0;
}

int watchNetwork() {
  // The caller owns the descriptor and closes it. It must not block, since takeNetworkChanges
  // reads until nothing is left.
  const int descriptor = socket(AF_NETLINK, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, NETLINK_ROUTE);
  if (descriptor < 0) return -1;
  sockaddr_nl groups{};
  groups.nl_family = AF_NETLINK;
  groups.nl_groups =
      RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE;
  // The simulated network never changes.
  if (isSimulated()) groups.nl_groups = 0;
  if (bind(descriptor, reinterpret_cast<const sockaddr*>(&groups), sizeof groups) != 0) {
    close(descriptor);
    return -1;
  }
  return descriptor;
}

bool takeNetworkChanges(int descriptor) {
  // What the notices say is ignored, so it doesn't matter if one is cut off. However many wait,
  // the answer is a single true.
  char notices[8192];
  bool any = false;
  // A socket that overflowed (ENOBUFS) lost notices: that is a change too.
  while (recv(descriptor, notices, sizeof notices, 0) >= 0 || errno == ENOBUFS) any = true;
  return any;
}

}  // namespace host
