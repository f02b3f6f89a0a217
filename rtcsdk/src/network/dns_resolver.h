#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

struct event_base;

namespace vocta::rtc {

class DnsResolver;

// `error` is 0, or one of libevent's EVUTIL_EAI_*; then there are no addresses.
using DnsCallback = std::function<void(int error, const std::vector<std::string>& addresses)>;

struct DnsQuery {
  std::string host = {};
  // Only these servers are asked: neither the system's resolver configuration nor its hosts file is read.
  std::vector<std::string> nameServers = {};
  int family = AF_INET;  // of the addresses wanted, or AF_INET6
};

// Cancels its lookup when it ends while the lookup is still pending: its callback will not be called. It must
// not outlive the resolver.
class DnsLookup {
 public:
  DnsLookup(DnsResolver& resolver, const void* owner, uint64_t id)
      : m_resolver(resolver), m_owner(owner), m_id(id) {}
  ~DnsLookup();
  DnsLookup(const DnsLookup&) = delete;
  DnsLookup& operator=(const DnsLookup&) = delete;

  const void* owner() const { return m_owner; }

 private:
  DnsResolver& m_resolver;
  const void* m_owner;
  uint64_t m_id;
};

// Resolves host names on the engine's loop, one lookup at a time for each owner.
class DnsResolver {
 public:
  DnsResolver();
  ~DnsResolver();
  DnsResolver(const DnsResolver&) = delete;
  DnsResolver& operator=(const DnsResolver&) = delete;

  // Returns null, and starts nothing, while `owner` has a pending lookup: whoever wants to start over resets
  // the old handle first, or uses another owner. The callback may drop its own handle and start the next
  // lookup.
  std::unique_ptr<DnsLookup> resolve(const void* owner, DnsCallback callback, event_base* loop,
                                     const DnsQuery& query);

 private:
  friend class DnsLookup;
  class DnsRequest;

  void complete(const void* owner, uint64_t id);
  void cancel(const void* owner, uint64_t id);

  std::unordered_map<const void*, std::unique_ptr<DnsRequest>> m_pending;
  std::unordered_map<uint64_t, std::unique_ptr<DnsRequest>> m_cancelled;  // by id, until they have ended
  uint64_t m_lastId = 0;
};

}  // namespace vocta::rtc
