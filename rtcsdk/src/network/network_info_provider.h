#pragma once

#include <functional>
#include <string>
#include <vector>

#include "network/network_info.h"
#include "network/vocta_reachability.h"

namespace vocta::rtc {

class NetworkEngine;

// Describes the host's network from what the system tells.
class NetworkInfoProvider {
 public:
  using ChangeCallback = std::function<void(const NetworkInfo&)>;

  explicit NetworkInfoProvider(NetworkEngine& engine);

  // Calls back on the engine thread with each new description.
  bool startNotifications(ChangeCallback onChange);
  void stopNotifications();

  // What the system doesn't tell stays empty.
  static void read(NetworkInfo& info);

  // In the order of the system's interfaces, without loopback. kNetworkWifi has the addresses of "en"
  // interfaces, kNetworkUnknown those of all, every other type those of the rest.
  static std::vector<std::string> localAddresses(int32_t type);
  static std::vector<std::string> defaultGateways();
  static std::vector<std::string> nameServers(bool ipv4);

 private:
  VoctaReachability m_reachability;
  ChangeCallback m_onChange;
};

}  // namespace vocta::rtc
