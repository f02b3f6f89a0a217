#pragma once

#include <functional>
#include <memory>
#include <string>

#include "common/socket_address.h"
#include "network/event_ptr.h"

namespace vocta::rtc {

enum ReachabilityStatus { kNotReachable = 0, kReachable = 1 };

// Tells whether a target can be reached, and when that may have changed.
class VoctaReachability {
 public:
  using NetworkChangeNotification = std::function<void(ReachabilityStatus)>;

  // Waits for the name's address. Returns null when it has none.
  static std::unique_ptr<VoctaReachability> reachabilityWithHostName(const std::string& host);
  static VoctaReachability reachabilityWithAddress(const SocketAddress& address);
  static VoctaReachability reachabilityForInternetConnection();
  // Watches the link-local network alone.
  static VoctaReachability reachabilityForLocalWiFi();

  ~VoctaReachability() { stopNotifier(); }
  VoctaReachability(const VoctaReachability&) = delete;
  VoctaReachability& operator=(const VoctaReachability&) = delete;

  // Calls back on the loop's thread after each change of the host's addresses and routes.
  bool startNotifier(event_base* loop, NetworkChangeNotification onChange);
  void stopNotifier();

  ReachabilityStatus currentReachabilityStatus() const;
  bool connectionRequired() const;

  // `flags` are those of host::ReachabilityFlag.
  static ReachabilityStatus networkStatusForFlags(uint32_t flags);
  static ReachabilityStatus localWiFiStatusForFlags(uint32_t flags);

 private:
  explicit VoctaReachability(const SocketAddress& target, bool alwaysReturnLocalWiFiStatus = false)
      : m_target(target), m_alwaysReturnLocalWiFiStatus(alwaysReturnLocalWiFiStatus) {}

  const SocketAddress m_target;
  const bool m_alwaysReturnLocalWiFiStatus;
  NetworkChangeNotification m_onChange;
  EventPtr m_changeEvent;
};

}  // namespace vocta::rtc
