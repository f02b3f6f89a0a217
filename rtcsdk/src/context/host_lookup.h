#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "common/signal.h"
#include "context/rtc_context.h"
#include "network/timer.h"

namespace vocta::rtc {

// Looks up the host of a service, and again whenever the network changes: the new one may reach the host in
// another way. A service that has no other address asks until there is one.
class HostLookup : public SlotOwner {
 public:
  using Found = std::function<void(const std::vector<std::string>& addresses)>;

  // `found` may be called before this returns, and again in another network. With an empty host nobody
  // is asked.
  HostLookup(RtcContext& context, std::string host, bool untilFound, Found found);
  HostLookup(const HostLookup&) = delete;
  HostLookup& operator=(const HostLookup&) = delete;

 private:
  void ask();
  void onAnswer(int error, const std::vector<std::string>& addresses);

  RtcContext& m_context;
  const std::string m_host;
  const Found m_found;
  std::unique_ptr<Timer> m_retryTimer;  // null when one question has to do
  std::unique_ptr<DnsLookup> m_lookup;
};

}  // namespace vocta::rtc
