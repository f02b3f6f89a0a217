#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/signal.h"
#include "network/dns_resolver.h"
#include "network/network_info.h"
#include "network/network_info_provider.h"

namespace vocta::rtc {

class NetworkEngine;
class Timer;

// The first 96 bits of the IPv6 addresses through which an IPv6-only network reaches IPv4 servers.
using Nat64Prefix = std::array<uint8_t, 12>;

// Knows the current network and tells of its changes. Descriptions come from the system or the application;
// all are applied by `update` on the engine thread.
class NetworkMonitor {
 public:
  struct Environment {
    // Resolves a host with the name servers of `info()`, for IPv6 addresses on IPv6-only networks, without
    // any cache.
    std::function<std::unique_ptr<DnsLookup>(const void* owner, const std::string& host, DnsCallback)>
        resolveHost;
    // Brings the system's new description to `update`, through the engine's command queue.
    std::function<void(const NetworkInfo&)> onSystemChange;
    // This host has IPv4 addresses alone: its IPv6 answers on an IPv6-only network hold the prefix.
    std::string nat64Host;
  };

  NetworkMonitor(NetworkEngine& engine, Environment environment);
  ~NetworkMonitor();
  NetworkMonitor(const NetworkMonitor&) = delete;
  NetworkMonitor& operator=(const NetworkMonitor&) = delete;

  // Reads the system's description and applies it.
  void refresh();
  // Answers whether the network became, or is no longer, IPv6-only. Where it may be another network, its
  // NAT64 prefix is looked up.
  bool update(const NetworkInfo& info);
  const NetworkInfo& info() const { return m_info; }

  // For any thread. All engines of the process share one prefix.
  static std::optional<Nat64Prefix> getNat64Prefix();
  // Takes the prefix from an IPv6 address that the network made for an IPv4 host. Returns false for other
  // texts.
  bool learnNat64Prefix(const std::string& address);

  // The arguments are whether the IPv6-only state changed, the old type and the new type.
  Signal<bool, int32_t, int32_t> networkChanged;
  // Tells of a prefix that differs from the one before.
  Signal<> nat64PrefixLearned;

 private:
  void lookUpNat64Prefix();
  void onNat64Answer(const std::vector<std::string>& addresses);
  void forgetNat64Prefix();

  Environment m_environment;
  std::unique_ptr<DnsLookup> m_nat64Lookup;
  std::unique_ptr<Timer> m_nat64RetryTimer;
  bool m_hasNat64Failed = false;            // on this network
  std::optional<Nat64Prefix> m_toldPrefix;  // that the listeners know of
  NetworkInfo m_info;
  NetworkInfoProvider m_provider;
};

}  // namespace vocta::rtc
