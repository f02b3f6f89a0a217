#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "context/rtc_context.h"
#include "network/timer.h"

namespace vocta::rtc {

// Looks up the host of a service. Who has no other address asks again until there is one.
class HostLookup {
 public:
  using Found = std::function<void(const std::vector<std::string>& addresses)>;

  // `found` may be called before this returns. With an empty host nobody is asked.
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
