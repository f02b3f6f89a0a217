/*
 * Names network types for display and decides from the local addresses whether a network offers
 * only IPv6.
 */
#include "network/network_info.h"

#include <arpa/inet.h>

namespace vocta::rtc {

const char* networkTypeName(int32_t type) {
  switch (type) {
    case kNetworkDisconnected:
      return "DISCONNECTED";
    case kNetworkLan:
      return "LAN";
    case kNetworkWifi:
      return "WIFI";
    case kNetwork2G:
      return "2G";
    case kNetwork3G:
      return "3G";
    case kNetwork4G:
      return "4G";
    default:
      return "NETWORK_UNKOWN";
  }
}

bool NetworkInfo::isIpv6Only() const {
  const bool isLocalNetwork = type == kNetworkLan || type == kNetworkWifi;
  // An address without a gateway doesn't count as IPv4 access.
  const bool hasIpv4 = !localIpv4.empty() && !gatewayIpv4.empty();
  return isLocalNetwork && !hasIpv4 && isGlobalIpv6Text(localIpv6);
}

bool isGlobalIpv6Text(const std::string& text) {
  in6_addr address;
  // Global unicast is 2000::/3: 0x20 >> 5 is 1, while the 0xfe of a link-local address gives 7.
  return inet_pton(AF_INET6, text.c_str(), &address) == 1 && address.s6_addr[0] >> 5 == 0b001;
}

}  // namespace vocta::rtc
