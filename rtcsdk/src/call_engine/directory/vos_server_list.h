#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <vector>

#include "common/socket_address.h"
#include "protocol/call_events.h"

namespace vocta::rtc {

// The media servers of a call, and which of them a link joins next.
class VosServerList {
 public:
  enum Reason { kReleased = 0, kJoinFailed = 1, kShutDown = 2, kBroken = 3, kNetworkDown = 4 };

  // The first of `servers` becomes the first choice. Servers that failed are worth another try when they are
  // named again.
  void add(const std::vector<VosEntry>& servers);
  void clear();

  // Chooses the server to join next. `address` becomes the way there: on an IPv6-only network the address of
  // an IPv4 server is mapped.
  bool select(bool preferIpv4, SocketAddress& address, std::string& ticket);
  void reportJoined(const SocketAddress&) {}  // a server is in use from its selection on
  void reportFailure(const SocketAddress& address, Reason reason);
  bool isInUse(const SocketAddress& address) const;
  // Returns whether a join has run for `limitMs` since the server was chosen or last found to be late. If so,
  // the time counts anew.
  bool checkJoinTimeout(const SocketAddress& address, uint32_t limitMs);

 private:
  struct Server {
    SocketAddress address = {};
    SocketAddress joinedAs = {};
    std::string ticket = {};
    uint64_t selectedMs = 0;
  };
  using Servers = std::list<Server>;

  static Servers::iterator find(Servers& servers, const SocketAddress& address);

  Servers m_available;
  Servers m_failed;
  Servers m_inUse;
};

}  // namespace vocta::rtc
