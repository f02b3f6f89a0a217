/*
 * Keeps a merged policy in the cache and sets it as parameters outside calls. At the start the
 * stored policy is applied, and a fetch follows if it has expired. A fetch asks for three policies
 * and the device index together, and the index may lead to a request for the device's own policy.
 * Answers gather in m_receivedPolicies until there are four; then they are merged, stored and
 * applied. One timer repeats incomplete rounds and later waits for the policy to expire.
 */
#include "tactics/policy/policy_service.h"

#include <algorithm>

#include "common/clock.h"
#include "common/log.h"
#include "common/version.h"
#include "context/cache_manager.h"
#include "network/nat64.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"
#include "tactics/policy/policy_file.h"

namespace vocta::rtc {
namespace {

constexpr int64_t kLifeSeconds = 86'400;
constexpr int64_t kRetrySeconds = 300;
// One less than the names below, because the device index is no policy.
constexpr size_t kPolicies = 4;
constexpr int kNotFound = 404;
// Takes the place of a policy that the server doesn't have, so that a 404 still helps to complete
// a round.
constexpr const char* kEmptyPolicy = "{}";

// The names are in the order of PolicyService::Request.
constexpr const char* kRequestNames[] = {"deviceIndexRequest", "globalPolicyRequest",
                                         "deviceTyepPolicyRequest", "vendorPolicyRequest",
                                         "versionPolicyRequest"};

int64_t nowSeconds() { return static_cast<int64_t>(wallClockMs() / 1000); }

}  // namespace

PolicyServerAddress PolicyServerAddress::builtIn() {
  return {.host = RTC_POLICY_HOST, .address = RTC_POLICY_ADDRESS};
}

std::string PolicyServerAddress::authority(bool isIpv6Only) const {
  const auto reached = reachableInFamily(SocketAddress::fromText(address, port), isIpv6Only);
  return reached ? urlAuthority(reached->addressText(), std::to_string(port)) : "";
}

// m_hostLookup is declared last because it reads m_server while it is built, and its callback uses
// the other members.
PolicyService::PolicyService(CallContext& context, PolicyServerAddress server)
    : m_context(context),
      m_engine(context.engineContext()),
      m_server(std::move(server)),
      m_hostLookup(m_engine, m_server.host, m_server.address.empty(),
                   [this](const auto& addresses) { onServerResolved(addresses); }) {
  start();
}

// Needs at least one address. An answer during construction only sets the address, which start()
// then uses; a later one also starts a fetch that was waiting for it.
void PolicyService::onServerResolved(const std::vector<std::string>& addresses) {
  m_server.address = addresses.front();
  if (m_awaitsAddress) startFetch();
}

// An old policy is better than none.
void PolicyService::start() {
  if (m_engine.cacheManager().document().policy.__isset.params) apply();
  if (hasExpired()) startFetch();
}

// A policy that has more time left than policies get was stored while the clock was ahead.
bool PolicyService::hasExpired() const {
  const int64_t expired = m_engine.cacheManager().document().policy.expired;
  const int64_t now = nowSeconds();
  return expired < now || expired > now + kLifeSeconds;
}

// Replaces the running timer. onTimer can lead here, so this may happen within the old timer's
// callback.
void PolicyService::startTimer(uint32_t periodMs) {
  m_timer = m_engine.networkEngine().createTimer([this] { onTimer(); }, periodMs, true);
}

void PolicyService::onTimer() {
  const int network = m_context.getNetworkType();
  // On other networks the timer simply goes on and checks again after its next period.
  if (network != kNetworkLan && network != kNetworkWifi) return;
  hasExpired() ? startFetch() : apply();
}

// --- Fetching

// Policies that an earlier round has brought stay.
void PolicyService::startFetch() {
  if (m_server.host.empty() && m_server.address.empty()) return;
  log(kLogInfo, "[ps] starting");
  // Runs before the address is checked, so a round that fails or still lacks an address is
  // repeated after 300 seconds.
  startTimer(kRetrySeconds * 1000);
  m_awaitsAddress = m_server.address.empty();
  if (m_awaitsAddress) return;
  send(kDeviceIndex, "/profile/policy/deviceType/index.apf");
  send(kGlobal, "/profile/policy/global/default.apf");
  send(kVendor, "/profile/policy/vendor/" + policyVendorKey(m_engine.appId()) + ".apf");
  send(kVersion, "/profile/policy/version/" + std::string(kSdkVersion) + ".apf");
}

// The request may be over before `start` returns.
void PolicyService::send(Request request, const std::string& path) {
  const std::string url =
      "http://" + m_server.authority(m_engine.networkMonitor().info().isIpv6Only()) + path;
  std::unique_ptr<HttpClient>& client = m_requests[request];
  // Ends a request of an earlier round that still holds the slot.
  client = std::make_unique<HttpClient>(m_engine.networkEngine(), url,
                                        request == kDeviceType ? "" : m_server.host);
  client->setResponseCallback([this, request](int result) { onResponse(request, result); },
                              kMaxPolicyFileSize);
  // `client` refers to the slot, which onResponse may have emptied by now, so nothing may use it
  // after a successful start.
  if (client->start() == 0) return;
  log(kLogError, "[ps] http failed to init");
  client.reset();
}

void PolicyService::onResponse(Request request, int result) {
  std::string body;
  if (result == 0) {
    log(kLogInfo, "[ps] received ok, %s", kRequestNames[request]);
    // The body has to be taken out before the slot is emptied, which destroys the client.
    body = m_requests[request]->readBody();
  } else {
    log(kLogWarning, "[ps] error received, %s, err %d", kRequestNames[request], result);
  }
  m_requests[request].reset();

  // Without an index there is no policy for the device either, so its place is filled at once.
  // After other errors the body is empty and yields no policy, which leaves that place open for
  // the next round.
  if (result == kNotFound) {
    addPolicy(request == kDeviceIndex ? kDeviceType : request, kEmptyPolicy);
  } else if (request == kDeviceIndex) {
    onDeviceIndex(body);
  } else {
    addPolicy(request, readPolicyFile(body));
  }
}

void PolicyService::onDeviceIndex(const std::string& file) {
  const std::optional<std::string> index = readPolicyFile(file);
  const auto name = index ? findDevicePolicy(*index, m_engine.deviceDescription()) : std::nullopt;
  if (!name) return;
  if (name->empty()) return addPolicy(kDeviceType, kEmptyPolicy);
  // The name is encoded as a single path segment: "../a b.apf" becomes "..%2Fa%20b.apf".
  send(kDeviceType, "/profile/policy/deviceType/" + urlEncode(*name));
}

void PolicyService::addPolicy(Request priority, const std::optional<std::string>& json) {
  log(kLogInfo, "[ps] udpate priority: %d", priority);
  // emplace keeps the first answer for a priority, even if a later round brings another.
  if (json) m_receivedPolicies.emplace(priority, *json);
  if (m_receivedPolicies.size() < kPolicies) return;

  Policy policy;
  policy.__set_expired(nowSeconds() + kLifeSeconds);
  // The exchange empties the map, so the next round gathers all four anew.
  policy.__set_params(packPolicy(mergePolicies(std::exchange(m_receivedPolicies, {}))));
  m_engine.cacheManager().document().__set_policy(policy);
  m_engine.cacheManager().save();
  apply();
}

// --- Applying

void PolicyService::apply() {
  log(kLogInfo, "[ps] start to apply");
  // A policy fetched during a call is already stored, and the 300-second timer of its fetch comes
  // back here after the call.
  if (m_context.state() == CallState::kCall) return;
  const Policy& stored = m_engine.cacheManager().document().policy;
  const std::optional<std::string> json = unpackPolicy(stored.params);
  if (!json) return;

  const JsonValue policy(json->c_str());
  const std::string version = policy.isValid() ? policy.getString("policyVersion", "0.0.0.0") : "";
  // The timer calls this again and again, and a version that is in force isn't set twice. A
  // changed policy therefore needs a new "configVersion" to reach a running engine.
  if (version != m_appliedPolicyVersion && !m_hasLocalConfiguration) {
    m_engine.parameterRegistry().setServerParameters(json->c_str(), true);
    m_appliedPolicyVersion = version;
    log(kLogInfo, "[ps] applied");
  }
  if (const int64_t now = nowSeconds(); stored.expired > now && !hasExpired()) {
    // Waits until the policy expires, but for 300 seconds at least. A whole day is 86,400,000 ms,
    // which fits in uint32_t.
    startTimer(static_cast<uint32_t>(std::max(stored.expired - now, kRetrySeconds) * 1000));
  }
}

}  // namespace vocta::rtc
