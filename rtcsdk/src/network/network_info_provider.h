#pragma once

#include <functional>
#include <string>
#include <vector>

#include "network/network_info.h"
#include "network/vocta_reachability.h"
#include "platform/host.h"

namespace vocta::rtc {

// Describes the host's network from what the system tells. What it doesn't tell stays empty.
class NetworkInfoProvider {
 public:
  using ChangeCallback = std::function<void(const NetworkInfo&)>;

  explicit NetworkInfoProvider(event_base* loop) : m_loop(loop) {}

  static NetworkInfo read() { return describe(host::network()); }
  static NetworkInfo describe(const host::Network& network);

  // Returns addresses in the order of the system's interfaces, without loopback: for kNetworkWifi those of
  // "en" interfaces, for kNetworkUnknown all, for every other type those of the rest.
  static std::vector<std::string> localAddresses(int32_t type) {
    return localAddresses(host::network().addresses, type);
  }
  static std::vector<std::string> localAddresses(const std::vector<host::InterfaceAddress>& addresses,
                                                 int32_t type);

  // Calls back on the loop's thread with each new description.
  bool startNotifications(ChangeCallback onChange);

 private:
  void onSystemChange();

  event_base* m_loop;
  VoctaReachability m_reachability = VoctaReachability::reachabilityForInternetConnection();
  ChangeCallback m_onChange;
  NetworkInfo m_lastInfo;
};

}  // namespace vocta::rtc
