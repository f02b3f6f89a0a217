#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "common/socket_address.h"
#include "rtc/network_info.h"

namespace vocta::rtc {

const char* networkTypeName(int32_t type);
inline bool isCellular(int32_t type) { return type >= kNetwork2G && type <= kNetwork4G; }

// These follow the rule of SocketAddress::fromText.
inline bool isIpv4Text(std::string_view text) { return SocketAddress::fromText(text, 0).family() == AF_INET; }
inline bool isIpv6Text(std::string_view text) {
  return SocketAddress::fromText(text, 0).family() == AF_INET6;
}
// Returns whether the address is inside 2000::/3.
bool isGlobalIpv6Text(const std::string& text);

}  // namespace vocta::rtc
