/*
 * Keeps at most one DNS question for the host open and passes on the answers that hold addresses.
 * A change of network or a newly learned NAT64 prefix drops the open question and puts a new one;
 * with `untilFound` one timer does the same after a failure or a long silence.
 */
#include "context/host_lookup.h"

#include <utility>

#include "network/network_engine.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kRetryMs = 5000;
// The resolver gives up after 15 s. Without a name server it says nothing at all.
constexpr uint32_t kPatienceMs = 20'000;

}  // namespace

HostLookup::HostLookup(RtcContext& context, std::string host, bool untilFound, Found found)
    : m_context(context), m_host(std::move(host)), m_found(std::move(found)) {
  if (m_host.empty()) return;
  if (untilFound) m_retryTimer = context.networkEngine().createTimer([this] { ask(); }, kRetryMs, false);
  context.networkMonitor().networkChanged.connect(this, [this](bool, int32_t, int32_t) { ask(); });
  context.networkMonitor().nat64PrefixLearned.connect(this, &HostLookup::ask);
  ask();
}

void HostLookup::ask() {
  // Set before the question is put, because the answer may come from within `resolveHost`, and
  // `onAnswer` must have the last word on the timer: 5 s after a failure, none after a success.
  if (m_retryTimer) m_retryTimer->restart(kPatienceMs);
  m_lookup.reset();
  m_lookup = m_context.resolveHost(
      this, m_host, [this](int error, const auto& addresses) { onAnswer(error, addresses); }, true);
}

void HostLookup::onAnswer(int error, const std::vector<std::string>& addresses) {
  if (error || addresses.empty()) {
    if (m_retryTimer) m_retryTimer->restart(kRetryMs);
  } else {
    if (m_retryTimer) m_retryTimer->cancel();
    m_found(addresses);
  }
}

}  // namespace vocta::rtc
