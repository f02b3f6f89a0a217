#include "network/dns_resolver.h"

#include <event2/dns.h>
#include <event2/event.h>
#include <event2/util.h>

#include <utility>

#include "common/log.h"
#include "common/socket_address.h"
#include "network/event_ptr.h"
#include "network/network_info.h"

namespace vocta::rtc {

namespace {

std::string addressText(const addrinfo& answer) {
  switch (answer.ai_family) {
    case AF_INET: {
      const std::string text = SocketAddress(*reinterpret_cast<const sockaddr_in*>(answer.ai_addr)).addressText();
      log(kLogInfo, "[dns] parsed ip %s", text.c_str());
      return isIpv4Text(text) ? text : "";
    }
    case AF_INET6:
      return SocketAddress(*reinterpret_cast<const sockaddr_in6*>(answer.ai_addr)).addressText();
    default:
      return {};
  }
}

}  // namespace

// One lookup with a DNS client of its own, so that it asks the name servers of its time and can be torn down
// alone.
class DnsResolver::DnsRequest {
 public:
  DnsRequest(uint64_t id, DnsCallback callback) : m_id(id), m_callback(std::move(callback)) {}
  ~DnsRequest();
};

}  // namespace vocta::rtc
