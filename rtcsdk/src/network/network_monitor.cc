#include "network/network_monitor.h"

#include <arpa/inet.h>

#include <algorithm>
#include <mutex>
#include <tuple>
#include <utility>

#include "common/log.h"
#include "network/network_engine.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kNat64RetryMs = 1000;

// The host has one network for all engines, and each of them has a thread.
std::mutex g_prefixLock;
std::optional<Nat64Prefix> g_prefix;

void setNat64Prefix(const std::optional<Nat64Prefix>& prefix) {
  std::lock_guard lock(g_prefixLock);
  g_prefix = prefix;
}

// The first half of the host's IPv6 address, which all its addresses in one network share.
std::array<uint8_t, 8> ipv6Subnet(const NetworkInfo& info) {
  in6_addr address{};
  inet_pton(AF_INET6, info.localIpv6.c_str(), &address);
  std::array<uint8_t, 8> subnet;
  std::copy_n(address.s6_addr, subnet.size(), subnet.begin());
  return subnet;
}

// Of one network there are many descriptions: its strength changes, and so do the host's addresses. And many
// networks have no name, and "fe80::1" as gateway and name server.
bool haveSameNat64(const NetworkInfo& one, const NetworkInfo& other) {
  const auto network = [](const NetworkInfo& info) {
    return std::tuple(info.isIpv6Only(), info.type, info.ssid, ipv6Subnet(info), info.gatewayIpv6,
                      info.nameServers);
  };
  return network(one) == network(other);
}

}  // namespace

NetworkMonitor::NetworkMonitor(NetworkEngine& engine, Environment environment)
    : m_environment(std::move(environment)),
      m_nat64RetryTimer(engine.createTimer([this] { lookUpNat64Prefix(); }, 0, false)),
      m_provider(engine.eventBase()) {
  m_provider.startNotifications(m_environment.onSystemChange);
}

NetworkMonitor::~NetworkMonitor() = default;

void NetworkMonitor::refresh() { update(NetworkInfoProvider::read()); }

bool NetworkMonitor::update(const NetworkInfo& info) {
  const bool mayHaveOtherNat64 = !haveSameNat64(m_info, info);
  const int32_t oldType = m_info.type;
  const bool wasIpv6Only = m_info.isIpv6Only();
  m_info = info;
  const bool isIpv6Only = m_info.isIpv6Only();
  const bool ipv6OnlyChanged = isIpv6Only != wasIpv6Only;
  const bool hasChanged = m_info.type != oldType || ipv6OnlyChanged;
  if (hasChanged) forgetNat64Prefix();
  if (mayHaveOtherNat64) {
    m_nat64Lookup.reset();
    m_nat64RetryTimer->cancel();
    m_hasNat64Failed = false;
    if (isIpv6Only) lookUpNat64Prefix();
  }
  if (!hasChanged) return false;

  log(kLogInfo,
      "network: '%s' -> '%s' ipv4/v6 '%s'/'%s' gw '%s'/'%s' subtype %d level %d ssid '%s' bssid '%s' rssi %d "
      "asu %d",
      networkTypeName(oldType), networkTypeName(m_info.type), m_info.localIpv4.c_str(),
      m_info.localIpv6.c_str(), m_info.gatewayIpv4.c_str(), m_info.gatewayIpv6.c_str(), m_info.subtype,
      m_info.level, m_info.ssid.c_str(), m_info.bssid.c_str(), m_info.rssi, m_info.asu);
  networkChanged.emit(ipv6OnlyChanged, oldType, m_info.type);
  return ipv6OnlyChanged;
}

std::optional<Nat64Prefix> NetworkMonitor::getNat64Prefix() {
  std::lock_guard lock(g_prefixLock);
  return g_prefix;
}

bool NetworkMonitor::learnNat64Prefix(const std::string& address) {
  if (!isIpv6Text(address)) return false;
  log(kLogInfo, "ipv6 from dns %s", address.c_str());
  in6_addr parsed{};
  inet_pton(AF_INET6, address.c_str(), &parsed);
  Nat64Prefix prefix;
  std::copy_n(parsed.s6_addr, prefix.size(), prefix.begin());
  setNat64Prefix(prefix);
  return true;
}

void NetworkMonitor::lookUpNat64Prefix() {
  // The resolver takes no second lookup of one owner.
  m_nat64Lookup.reset();
  m_nat64Lookup = m_environment.resolveHost(
      this, m_environment.nat64Host,
      [this](int, const std::vector<std::string>& addresses) { onNat64Answer(addresses); });
}

void NetworkMonitor::onNat64Answer(const std::vector<std::string>& addresses) {
  const bool learned =
      std::ranges::any_of(addresses, [this](const std::string& text) { return learnNat64Prefix(text); });
  if (learned) {
    // Listeners give up their links, which needn't be when the prefix is still the same.
    const std::optional<Nat64Prefix> prefix = getNat64Prefix();
    if (std::exchange(m_toldPrefix, prefix) != prefix) nat64PrefixLearned.emit();
    return;
  }
  if (m_toldPrefix) forgetNat64Prefix();  // it was another network's
  // The first lookup that fails is repeated at once; but a network that has no such prefix isn't flooded with
  // questions.
  if (!getNat64Prefix())
    m_nat64RetryTimer->restart(std::exchange(m_hasNat64Failed, true) ? kNat64RetryMs : 0);
}

void NetworkMonitor::forgetNat64Prefix() {
  setNat64Prefix(std::nullopt);
  m_toldPrefix.reset();
}

}  // namespace vocta::rtc
