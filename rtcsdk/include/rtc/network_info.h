#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Without a new interface version only constants are added here.
namespace vocta::rtc {

enum NetworkType : int32_t {
  kNetworkUnknown = -1,
  kNetworkDisconnected = 0,
  kNetworkLan = 1,
  kNetworkWifi = 2,
  kNetwork2G = 3,
  kNetwork3G = 4,
  kNetwork4G = 5,
};

// The host's network. Applications may supply their own description, so `type` may hold any value.
struct NetworkInfo {
  std::string localIpv4 = {};
  std::string gatewayIpv4 = {};
  std::string localIpv6 = {};  // the chosen one of localIpv6List
  std::vector<std::string> localIpv6List = {};
  std::vector<std::string> nameServers = {};
  std::string gatewayIpv6 = {};
  int32_t type = kNetworkUnknown;
  int32_t subtype = 0;
  int32_t level = -1;
  int32_t rssi = 0;
  int32_t asu = 0;
  std::string ssid = {};
  std::string bssid = {};

  // True of a LAN or Wi-Fi that reaches the world by a global IPv6 address alone, never of cellular networks.
  bool isIpv6Only() const;

  bool operator==(const NetworkInfo&) const = default;
};

}  // namespace vocta::rtc
