/*
 * Turns the host's raw report of interfaces, routes, name servers and Wi-Fi association into one
 * NetworkInfo, and reports when that description changes. The type is settled first, because it
 * decides which gateways and local addresses are taken; name servers come last, because their
 * family depends on those results. For notifications a first description is kept as the baseline,
 * and later notices are compared with it.
 */
#include "network/network_info_provider.h"

#include <algorithm>

namespace vocta::rtc {
namespace {

constexpr const char* kPrimaryInterface = "en0";

// Keeps the order of the texts, so an earlier match wins; an empty string stands for no match.
template <class Matches>
std::string firstOf(const std::vector<std::string>& texts, Matches matches) {
  const auto found = std::ranges::find_if(texts, matches);
  return found == texts.end() ? std::string() : *found;
}

std::vector<std::string> defaultGateways(const std::vector<host::DefaultRoute>& routes) {
  std::vector<std::string> gateways;
  for (const host::DefaultRoute& route : routes) {
    if (route.interface == kPrimaryInterface) gateways.push_back(route.gateway);
  }
  return gateways;
}

bool isLoopbackAddress(std::string_view text) { return text == "127.0.0.1" || text == "::1"; }

// The second comparison asks whether both sides agree: "en0" fits kNetworkWifi (true == true), and
// "pdp_ip0" fits any other type (false == false).
bool belongsToType(const std::string& interface, int32_t type) {
  return type == kNetworkUnknown || interface.starts_with("en") == (type == kNetworkWifi);
}

}  // namespace

std::vector<std::string> NetworkInfoProvider::localAddresses(
    const std::vector<host::InterfaceAddress>& addresses, int32_t type) {
  std::vector<std::string> result;
  for (const auto& [interface, address] : addresses) {
    if (interface.starts_with("lo") || !belongsToType(interface, type) || isLoopbackAddress(address))
      continue;
    if (isIpv4Text(address) || isIpv6Text(address)) result.push_back(address);
  }
  return result;
}

NetworkInfo NetworkInfoProvider::describe(const host::Network& network) {
  NetworkInfo info;
  // Name and BSSID are taken together or not at all, so the later test of the BSSID alone is
  // enough.
  if (!network.wifi.ssid.empty() && !network.wifi.bssid.empty()) {
    info.ssid = network.wifi.ssid;
    info.bssid = network.wifi.bssid;
  }
  // A wired network counts as Wi-Fi too; an association counts even when nothing can be reached through it.
  const bool isReachable = VoctaReachability::networkStatusForFlags(network.reachability) == kReachable;
  info.type = isReachable || !info.bssid.empty() ? kNetworkWifi : kNetworkDisconnected;

  if (info.type == kNetworkWifi) {
    const std::vector<std::string> gateways = defaultGateways(network.defaultRoutes);
    info.gatewayIpv4 = firstOf(gateways, isIpv4Text);
    info.gatewayIpv6 = firstOf(gateways, isIpv6Text);
  }

  // With kNetworkDisconnected this picks the interfaces not named "en", so a cellular address can
  // still be described.
  const std::vector<std::string> addresses = localAddresses(network.addresses, info.type);
  info.localIpv4 = firstOf(addresses, isIpv4Text);
  std::ranges::copy_if(addresses, std::back_inserter(info.localIpv6List), isIpv6Text);
  info.localIpv6 = firstOf(info.localIpv6List, isGlobalIpv6Text);
  // Without a global address the first other one serves, such as "fe80::2".
  if (info.localIpv6.empty() && !info.localIpv6List.empty()) info.localIpv6 = info.localIpv6List.front();

  // isIpv6Only reads the fields of `info`, so this has to follow the type, gateways and addresses.
  const auto isUsableServer = info.isIpv6Only() ? isIpv6Text : isIpv4Text;
  std::ranges::copy_if(network.nameServers, std::back_inserter(info.nameServers), isUsableServer);
  return info;
}

bool NetworkInfoProvider::startNotifications(ChangeCallback onChange) {
  m_onChange = std::move(onChange);
  // The baseline is read before the notifier starts, so that the first notice already has
  // something to be compared with.
  m_lastInfo = read();
  return m_reachability.startNotifier(m_loop, [this](ReachabilityStatus) { onSystemChange(); });
}

void NetworkInfoProvider::onSystemChange() {
  // One change of the network comes as many notices, and most notices change nothing here.
  NetworkInfo info = read();
  if (info == m_lastInfo) return;
  m_lastInfo = std::move(info);
  // The listener gets a reference to the member, which the next change overwrites.
  m_onChange(m_lastInfo);
}

}  // namespace vocta::rtc
