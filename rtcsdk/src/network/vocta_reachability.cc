#include "network/vocta_reachability.h"

#include <netdb.h>
#include <unistd.h>

#include <cstring>
#include <memory>

#include "platform/host.h"

namespace vocta::rtc {

std::unique_ptr<VoctaReachability> VoctaReachability::reachabilityWithHostName(const std::string& host) {
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, nullptr, &found) != 0) return nullptr;
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> answers(found, freeaddrinfo);
  SocketAddress address;
  std::memcpy(address.data(), found->ai_addr, found->ai_addrlen);
  return std::unique_ptr<VoctaReachability>(new VoctaReachability(address));
}

VoctaReachability VoctaReachability::reachabilityWithAddress(const SocketAddress& address) {
  return VoctaReachability(address);
}

VoctaReachability VoctaReachability::reachabilityForInternetConnection() {
  sockaddr_in any{};
  any.sin_family = AF_INET;
  return reachabilityWithAddress(SocketAddress(any));
}

VoctaReachability VoctaReachability::reachabilityForLocalWiFi() {
  return VoctaReachability(SocketAddress::fromText("169.254.0.0", 0), true);
}

bool VoctaReachability::startNotifier(event_base* loop, NetworkChangeNotification onChange) {
  stopNotifier();
  const int descriptor = host::watchNetwork();
  if (descriptor < 0) return false;
  const auto onReadable = [](evutil_socket_t descriptor, short, void* self) {
    const auto* reachability = static_cast<const VoctaReachability*>(self);
    if (host::takeNetworkChanges(descriptor))
      reachability->m_onChange(reachability->currentReachabilityStatus());
  };
  m_onChange = std::move(onChange);
  m_changeEvent.reset(event_new(loop, descriptor, EV_READ | EV_PERSIST, onReadable, this));
  return event_add(m_changeEvent.get(), nullptr) == 0;
}

void VoctaReachability::stopNotifier() {
  if (!m_changeEvent) return;
  const int descriptor = event_get_fd(m_changeEvent.get());
  m_changeEvent.reset();
  close(descriptor);
}

ReachabilityStatus VoctaReachability::currentReachabilityStatus() const {
  const uint32_t flags = host::reachability(*m_target.data());
  return m_alwaysReturnLocalWiFiStatus ? localWiFiStatusForFlags(flags) : networkStatusForFlags(flags);
}

bool VoctaReachability::connectionRequired() const {
  return host::reachability(*m_target.data()) & host::kFlagConnectionRequired;
}

ReachabilityStatus VoctaReachability::networkStatusForFlags(uint32_t flags) {
  if (!(flags & host::kFlagReachable)) return kNotReachable;
  if (!(flags & host::kFlagConnectionRequired)) return kReachable;
  const bool connectsByItself = (flags & (host::kFlagConnectionOnTraffic | host::kFlagConnectionOnDemand)) &&
                                !(flags & host::kFlagInterventionRequired);
  return connectsByItself ? kReachable : kNotReachable;
}

ReachabilityStatus VoctaReachability::localWiFiStatusForFlags(uint32_t flags) {
  constexpr uint32_t kOnThisLink = host::kFlagReachable | host::kFlagIsDirect;
  return (flags & kOnThisLink) == kOnThisLink ? kReachable : kNotReachable;
}

}  // namespace vocta::rtc
