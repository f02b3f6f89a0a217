#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "common/socket_address.h"
#include "network/event_ptr.h"

namespace vocta::rtc {

// What the system says of the way to a target: the SCNetworkReachabilityFlags in use.
enum ReachabilityFlag : uint32_t {
  kReachable = 0x2,
  kConnectionRequired = 0x4,
  kConnectionOnTraffic = 0x8,
  kInterventionRequired = 0x10,
  kConnectionOnDemand = 0x20,
  kIsDirect = 0x20000,
};

enum ReachabilityStatus { kStatusNotReachable = 0, kStatusReachable = 1 };

// Whether a target can be reached, now and after each change of the host's network.
class VoctaReachability {
 public:
  using NetworkChangeNotification = std::function<void(ReachabilityStatus)>;

  static std::optional<VoctaReachability> reachabilityWithHostName(const std::string& host);
  static VoctaReachability reachabilityWithAddress(const SocketAddress& address);
  static VoctaReachability reachabilityForInternetConnection();
  static VoctaReachability reachabilityForLocalWiFi();
};

}  // namespace vocta::rtc
