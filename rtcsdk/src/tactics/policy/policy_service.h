#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "context/call_context.h"
#include "context/host_lookup.h"
#include "network/http_client.h"
#include "network/timer.h"

namespace vocta::rtc {

// The address of the server that policies come from. With neither host nor address none is asked for.
struct PolicyServerAddress {
  std::string host = {};
  std::string address = {};  // until the host's own is known
  uint16_t port = 80;

  // Returns the address that the build was configured with.
  static PolicyServerAddress builtIn();

  // Returns what stands between "http://" and the path on such a network; it is empty when the network
  // doesn't reach the address.
  std::string authority(bool isIpv6Only) const;
};

// Fetches the parameters that the service's operator hands out: for all, for this kind of device, for this
// application and for this version. They are merged, kept in the cache file for a day, and applied outside
// calls. Nothing authenticates them, so they may set only what a media server may.
class PolicyService : public IPolicyService {
 public:
  explicit PolicyService(CallContext& context, PolicyServerAddress server = PolicyServerAddress::builtIn());

  void setLocalConfigurationApplied() override { m_hasLocalConfiguration = true; }

 private:
  // A policy's number is its priority too.
  enum Request { kDeviceIndex, kGlobal, kDeviceType, kVendor, kVersion, kRequestCount };

  void onServerResolved(const std::vector<std::string>& addresses);
  void start();
  void startTimer(uint32_t periodMs);
  void onTimer();
  bool hasExpired() const;

  void startFetch();
  void send(Request request, const std::string& path);
  void onResponse(Request request, int result);
  void onDeviceIndex(const std::string& file);
  void addPolicy(Request priority, const std::optional<std::string>& json);
  void apply();

  CallContext& m_context;
  RtcContext& m_engine;
  PolicyServerAddress m_server;
  std::string m_appliedPolicyVersion;
  bool m_hasLocalConfiguration = false;
  bool m_awaitsAddress = false;                                       // fetches as soon as it is known
  std::array<std::unique_ptr<HttpClient>, kRequestCount> m_requests;  // null unless running
  std::unique_ptr<Timer> m_timer;
  std::map<int, std::string> m_receivedPolicies;  // by priority, until all four are there
  HostLookup m_hostLookup;
};

}  // namespace vocta::rtc
