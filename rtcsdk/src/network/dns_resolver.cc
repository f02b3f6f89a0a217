#include "network/dns_resolver.h"

#include <arpa/inet.h>
#include <event2/dns.h>
#include <event2/util.h>

#include <utility>

#include "common/log.h"
#include "network/event_ptr.h"
#include "network/network_info.h"

namespace vocta::rtc {
namespace {

struct DnsBaseDeleter {
  void operator()(evdns_base* base) const {
    // Else the library closes its sockets while the loop still has them, and another thread may get their
    // numbers.
    evdns_base_clear_nameservers_and_suspend(base);
    evdns_base_free(base, /*fail_requests=*/0);
  }
};

int toAddressError(int result) {
  switch (result) {
    case DNS_ERR_NONE:
      return 0;
    case DNS_ERR_NOTEXIST:
      return EVUTIL_EAI_NONAME;
    case DNS_ERR_NODATA:
      return EVUTIL_EAI_NODATA;
    default:
      return EVUTIL_EAI_FAIL;
  }
}

bool isAddressOf(int family, const std::string& host) {
  in6_addr address;
  return inet_pton(family, host.c_str(), &address) == 1;
}

}  // namespace

// One lookup, with a DNS client of its own: it asks the name servers of its time and can be torn down alone.
class DnsResolver::DnsRequest {
 public:
  using Completion = std::function<void()>;

  DnsRequest(uint64_t id, DnsCallback callback, event_base* loop, Completion onDone)
      : id(id), callback(std::move(callback)), m_loop(loop), m_onDone(std::move(onDone)) {
    // Answers are passed on from the loop, where the client may be freed and no caller is surprised.
    const auto done = [](evutil_socket_t, short, void* self) { static_cast<DnsRequest*>(self)->m_onDone(); };
    m_done.reset(event_new(loop, -1, 0, done, this));
  }

  void start(const DnsQuery& query) {
    m_family = query.family;
    if (isAddressOf(query.family, query.host)) {
      addresses = {query.host};
      event_active(m_done.get(), 0, 0);
    } else if (addNameServers(query.nameServers)) {
      const auto resolve = query.family == AF_INET6 ? evdns_base_resolve_ipv6 : evdns_base_resolve_ipv4;
      if (!resolve(m_dns.get(), query.host.c_str(), DNS_QUERY_NO_SEARCH, onAnswer, this))
        finish(DNS_ERR_UNKNOWN);
    } else {
      log(kLogWarning, "[dns] cannot find dns server");
    }
  }

  // An answer that the library has read already still comes, later in this turn of the loop: the request
  // ends behind it.
  void stop() {
    m_dns.reset();
    event_active(m_done.get(), 0, 0);
  }

  const uint64_t id;
  DnsCallback callback;
  int error = 0;
  std::vector<std::string> addresses;

 private:
  bool addNameServers(const std::vector<std::string>& servers) {
    m_dns.reset(evdns_base_new(m_loop, 0));
    for (const std::string& server : servers) {
      if (!server.empty()) evdns_base_nameserver_ip_add(m_dns.get(), server.c_str());
    }
    return evdns_base_count_nameservers(m_dns.get()) > 0;
  }

  static void onAnswer(int result, char, int count, int, void* records, void* self) {
    auto* request = static_cast<DnsRequest*>(self);
    if (result == DNS_ERR_NONE) request->addAddresses(static_cast<const uint8_t*>(records), count);
    request->finish(result);
  }

  // `records` holds the addresses' bytes, one after the other.
  void addAddresses(const uint8_t* records, int count) {
    const size_t size = m_family == AF_INET6 ? sizeof(in6_addr) : sizeof(in_addr);
    for (int i = 0; i < count; ++i) {
      char text[INET6_ADDRSTRLEN] = "";
      inet_ntop(m_family, records + i * size, text, sizeof text);
      if (m_family == AF_INET) log(kLogInfo, "[dns] parsed ip %s", text);
      if (isIpv4Text(text) || isIpv6Text(text)) addresses.emplace_back(text);
    }
  }

  void finish(int result) {
    error = toAddressError(result);
    event_active(m_done.get(), 0, 0);
  }

  event_base* const m_loop;
  const Completion m_onDone;
  EventPtr m_done;
  int m_family = AF_INET;
  std::unique_ptr<evdns_base, DnsBaseDeleter> m_dns;
};

DnsLookup::~DnsLookup() { m_resolver.cancel(m_owner, m_id); }

DnsResolver::DnsResolver() {
  evdns_set_log_fn([](int, const char* text) { log(kLogInfo, "[dns] %s", text); });
}

DnsResolver::~DnsResolver() = default;

std::unique_ptr<DnsLookup> DnsResolver::resolve(const void* owner, DnsCallback callback, event_base* loop,
                                                const DnsQuery& query) {
  if (m_pending.contains(owner)) return nullptr;
  const uint64_t id = ++m_lastId;
  auto request =
      std::make_unique<DnsRequest>(id, std::move(callback), loop, [this, owner, id] { complete(owner, id); });
  request->start(query);
  m_pending.emplace(owner, std::move(request));
  return std::make_unique<DnsLookup>(*this, owner, id);
}

void DnsResolver::complete(const void* owner, uint64_t id) {
  if (m_cancelled.erase(id)) return;
  const std::unique_ptr<DnsRequest> request = std::move(m_pending.extract(owner).mapped());
  request->callback(request->error, request->addresses);
}

void DnsResolver::cancel(const void* owner, uint64_t id) {
  const auto pending = m_pending.find(owner);
  if (pending == m_pending.end() || pending->second->id != id) return;
  pending->second->stop();
  m_cancelled.emplace(id, std::move(pending->second));
  m_pending.erase(pending);
}

}  // namespace vocta::rtc
