/*
 * Moves the media servers of a call between three lists: available, in use and failed. `add` fills
 * the first, `select` takes a server into use, and `reportFailure` sends it back or puts it among
 * the failed, where it stays until `add` names it again. A server can go by two addresses, its own
 * and the one by which it was joined, and reports may use either.
 */
#include "call_engine/directory/vos_server_list.h"

#include <algorithm>

#include "common/clock.h"
#include "common/log.h"
#include "network/nat64.h"

namespace vocta::rtc {

void VosServerList::add(const std::vector<VosEntry>& servers) {
  // Goes backwards because each new server is put in front: for A, B, C the last one put there is
  // A, which `select` then sees first.
  for (auto entry = servers.rbegin(); entry != servers.rend(); ++entry) {
    const SocketAddress address = SocketAddress::fromText(entry->address, entry->port);
    if (const auto failed = find(m_failed, address); failed != m_failed.end()) {
      // Without a time the server can be chosen at once.
      failed->selectedMs = 0;
      failed->ticket = entry->ticket;
      m_available.splice(m_available.begin(), m_failed, failed);
      log(kLogInfo, "[vos] recycle server: %s", address.text().c_str());
    } else if (const auto known = find(m_available, address); known != m_available.end()) {
      // Only the ticket is renewed; the server keeps its place in the order.
      known->ticket = entry->ticket;
    } else if (find(m_inUse, address) == m_inUse.end()) {
      // A server in use gets here neither as new nor with its new ticket, and its link is left
      // alone.
      m_available.push_front({.address = address, .joinedAs = address, .ticket = entry->ticket});
      log(kLogInfo, "[vos] added server: %s", address.text().c_str());
    }
  }
}

void VosServerList::clear() {
  m_available.clear();
  m_failed.clear();
  m_inUse.clear();
}

bool VosServerList::select(bool preferIpv4, SocketAddress& address, std::string& ticket) {
  const uint64_t now = steadyMs();
  for (auto server = m_available.begin(); server != m_available.end(); ++server) {
    const int family = server->address.family();
    // Despite its name, `preferIpv4` is strict: with it, an IPv6 server isn't taken even if there
    // is no other.
    if (family == AF_UNSPEC || (preferIpv4 && family != AF_INET)) continue;
    // Passes over a server that was chosen within this same millisecond, so that one that comes
    // back at once isn't picked again in a tight loop.
    if (server->selectedMs && server->selectedMs >= now) {
      log(kLogInfo, "[vos] %s not selected, ts=%u", server->address.text().c_str(),
          static_cast<unsigned>(server->selectedMs));
      continue;
    }
    const bool isMapped = !preferIpv4 && family == AF_INET;
    // Kept in the entry because the caller learns only this address and will report by it.
    server->joinedAs = isMapped ? throughNat64(server->address) : server->address;
    server->selectedMs = now;
    address = server->joinedAs;
    ticket = server->ticket;
    // The loop must end after this: the iterator now belongs to `m_inUse`, and a further step
    // would go on in that list.
    m_inUse.splice(m_inUse.end(), m_available, server);
    log(kLogInfo, "[vos] selected: %s", address.text().c_str());
    return true;
  }
  log(kLogError, "[vos] No available vos can be selected. %d in list", static_cast<int>(m_available.size()));
  return false;
}

// The order counts, since `select` takes the first that fits: a released server comes back behind the others,
// a broken one before them.
void VosServerList::reportFailure(const SocketAddress& address, Reason reason) {
  const auto server = find(m_inUse, address);
  const std::string name = address.text();
  if (server == m_inUse.end()) {
    log(kLogWarning, "[vos] reportFailure: cannot find in inuse list: %s", name.c_str());
    return;
  }
  switch (reason) {
    case kReleased:
      m_available.splice(m_available.end(), m_inUse, server);
      return;
    case kJoinFailed:
      log(kLogInfo, "[vos] VOS %s is disabled due to failing to join", name.c_str());
      m_failed.splice(m_failed.end(), m_inUse, server);
      return;
    case kShutDown:
      log(kLogInfo, "[vos] VOS %s shuts down", name.c_str());
      break;
    case kBroken:
      log(kLogInfo, "[vos] VOS %s broken", name.c_str());
      break;
    case kNetworkDown:
      log(kLogInfo, "[vos] VOS %s broken, network is down", name.c_str());
      break;
  }
  // The time of the last choice stays, so even in front the server has to wait for the next
  // millisecond.
  m_available.splice(m_available.begin(), m_inUse, server);
}

bool VosServerList::isInUse(const SocketAddress& address) const {
  // Stricter than `find`: an IPv4 server joined through a mapped address counts as in use only
  // under the mapped one.
  return std::any_of(m_inUse.begin(), m_inUse.end(),
                     [&](const Server& server) { return server.joinedAs == address; });
}

bool VosServerList::checkJoinTimeout(const SocketAddress& address, uint32_t limitMs) {
  const uint64_t now = steadyMs();
  const auto server = find(m_inUse, address);
  // With a limit of 1000 and a choice at 5000, this is false at 5999 and true at 6000; then the
  // next time is 7000. A server not in use is never late.
  if (server == m_inUse.end() || now - server->selectedMs < limitMs) return false;
  server->selectedMs = now;
  return true;
}

VosServerList::Servers::iterator VosServerList::find(Servers& servers, const SocketAddress& address) {
  return std::find_if(servers.begin(), servers.end(), [&](const Server& server) {
    return server.address == address || server.joinedAs == address;
  });
}

}  // namespace vocta::rtc
