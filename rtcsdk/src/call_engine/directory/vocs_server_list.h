#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <utility>
#include <vector>

#include "common/socket_address.h"

namespace vocta::rtc {

// The directory servers that a client may ask. Each address is tried on several ports, and each IPv4 address
// has a twin for IPv6-only networks.
//
// A server is asked once at a time: `select` takes it out of the choice until its answer or a time-out is
// reported. One that refuses is left alone for a while, longer each time until it answers for the first time.
class VocsServerList {
 public:
  using Endpoint = std::pair<std::string, uint16_t>;  // address text and port

  VocsServerList() { reset(); }

  // Goes back to the built-in servers.
  void reset();
  // Keeps three of the addresses at random, on all directory ports. When fewer than three are given, some of
  // those already here fill the places.
  void setAddresses(const std::vector<std::string>& addresses);
  // Adds exactly these servers.
  void setEndpoints(const std::vector<Endpoint>& endpoints);
  void clear();

  bool select(bool wantIpv4, SocketAddress& address);
  // The server refused with this code, or answered without any media server (-1). Code 0 only gives the
  // server back. Returns false when that is no news: the server failed the last time, too.
  bool reportResult(const SocketAddress& address, int code);
  void reportSuccess(const SocketAddress& address);
  // Gives back the servers that have let us wait for `waitMs`, and returns their addresses.
  std::vector<SocketAddress> collectTimeouts(uint32_t waitMs);

  size_t availableCount() const { return m_available.size(); }
  size_t pendingCount() const { return m_pending.size(); }

 private:
  struct Server {
    SocketAddress address = {};
    bool answered = false;
    uint32_t backOffMs = 0;
    uint64_t timeMs = 0;  // available: when the back-off ends; pending: when it was asked
  };
  using Servers = std::list<Server>;

  void add(const SocketAddress& address) { m_available.push_back({.address = address}); }
  bool contains(const SocketAddress& address) const;
  std::vector<std::string> currentAddresses() const;
  Servers::iterator findPending(const SocketAddress& address);
  void giveBack(Servers::iterator server, Servers::iterator before) {
    m_available.splice(before, m_pending, server);
  }

  Servers m_available;  // the first that fits is asked next
  Servers m_pending;    // in the order in which they were asked
};

}  // namespace vocta::rtc
