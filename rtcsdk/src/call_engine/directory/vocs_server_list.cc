/*
 * Holds the directory servers in two lists and moves each entry from one to the other as it is
 * asked and as it answers. `setAddresses` turns address texts into endpoints, and `setEndpoints`
 * turns these into entries. `select` moves an entry to the pending list; `reportResult`,
 * `reportSuccess` and `collectTimeouts` move it back, and the place where it is put decides how
 * soon its turn comes again. Entries are spliced, not copied, so their back-off and iterators
 * survive the move.
 */
#include "call_engine/directory/vocs_server_list.h"

#include <algorithm>
#include <random>
#include <sstream>

#include "common/clock.h"
#include "common/log.h"
#include "network/nat64.h"
#include "network/network_info.h"

namespace vocta::rtc {
namespace {

// Three addresses on three ports make up to nine endpoints, before the twins are added.
constexpr size_t kAddresses = 3;
constexpr uint16_t kPorts[] = {8000, 1080, 25000};
constexpr uint32_t kBackOffMs = 4000;
// A server that has never answered waits 4000, 8000, 16000 and then 30000 ms, since 32000 is over
// the limit.
constexpr uint32_t kMaxBackOffMs = 30000;

std::vector<std::string> builtInAddresses() {
  std::istringstream list(RTC_DIRECTORY_ADDRESSES);
  std::vector<std::string> addresses;
  for (std::string address; std::getline(list, address, ',');) addresses.push_back(address);
  return addresses;
}

void addOnce(std::vector<std::string>& texts, const std::string& text) {
  if (std::find(texts.begin(), texts.end(), text) == texts.end()) texts.push_back(text);
}

std::vector<std::string> chooseAtRandom(std::vector<std::string> texts, size_t count) {
  std::mt19937 random(std::random_device{}());
  std::shuffle(texts.begin(), texts.end(), random);
  // Without the minimum, `resize` would fill up a short list with empty texts.
  texts.resize(std::min(texts.size(), count));
  return texts;
}

}  // namespace

void VocsServerList::reset() {
  // Comes first, or `setAddresses` would fill free places with the servers that are to go.
  clear();
  setAddresses(builtInAddresses());
}

void VocsServerList::clear() {
  m_available.clear();
  m_pending.clear();
}

void VocsServerList::setAddresses(const std::vector<std::string>& addresses) {
  std::vector<std::string> chosen;
  for (const std::string& address : addresses) {
    // Only literal addresses pass; host names are dropped, and a duplicate takes no second place.
    if (isIpv4Text(address) || isIpv6Text(address)) addOnce(chosen, address);
  }
  if (chosen.size() > kAddresses) {
    chosen = chooseAtRandom(chosen, kAddresses);
  } else if (chosen.size() < kAddresses) {
    std::vector<std::string> candidates;
    // With one address given, two of the current ones are drawn. This has to happen before
    // `clear`, which empties the lists that they come from.
    for (const std::string& address : currentAddresses()) {
      if (std::find(chosen.begin(), chosen.end(), address) == chosen.end()) addOnce(candidates, address);
    }
    for (const std::string& address : chooseAtRandom(candidates, kAddresses - chosen.size())) {
      chosen.push_back(address);
    }
  }

  // Back-offs are forgotten, and so are questions under way: a later report on such a server finds
  // no pending entry and changes nothing.
  clear();
  std::vector<Endpoint> endpoints;
  // The port is the outer loop, so all addresses are tried on 8000 before the first is tried on
  // 1080.
  for (uint16_t port : kPorts) {
    for (const std::string& address : chosen) endpoints.emplace_back(address, port);
  }
  setEndpoints(endpoints);
}

void VocsServerList::setEndpoints(const std::vector<Endpoint>& endpoints) {
  for (const auto& [text, port] : endpoints) {
    const SocketAddress address = SocketAddress::fromText(text, port);
    // Text that doesn't parse has no family. A server already in either list keeps its entry and
    // its back-off.
    if (address.family() == AF_UNSPEC || contains(address)) continue;
    add(address);
    // Each twin is an entry of its own, with its own back-off, and `select` picks between them by
    // family.
    if (const auto ipv4 = ipv4Inside(address)) add(*ipv4);
    if (address.family() == AF_INET) add(throughNat64(address));
  }
}

bool VocsServerList::select(bool wantIpv4, SocketAddress& address) {
  const uint64_t now = steadyMs();
  const auto fits = [&](const Server& server) {
    // A time of 0 means no back-off. The end itself is still too early: a server put aside until
    // 14000 can be chosen from 14001 on.
    return (server.address.family() == AF_INET) == wantIpv4 && (!server.timeMs || server.timeMs < now);
  };
  const auto server = std::find_if(m_available.begin(), m_available.end(), fits);
  if (server == m_available.end()) {
    log(kLogError, "[vocs] No available VOCS can be selected. %d in list",
        static_cast<int>(m_available.size()));
    return false;
  }
  // From here on the time says when the server was asked. Appending keeps the pending list sorted
  // by it, which `collectTimeouts` relies on.
  server->timeMs = now;
  address = server->address;
  m_pending.splice(m_pending.end(), m_available, server);
  log(kLogInfo, "[vocs] selected: %s", address.text().c_str());
  return true;
}

bool VocsServerList::reportResult(const SocketAddress& address, int code) {
  const auto server = findPending(address);
  if (server == m_pending.end()) return true;
  // Read before the back-off is overwritten below. A server given back by a time-out has none, so
  // its next refusal is news again.
  const bool isNews = !server->backOffMs;
  if (code == 0) {
    server->backOffMs = 0;
    server->timeMs = 0;
  } else {
    // Once a server has answered, the wait no longer grows: it is 4000 ms after each refusal.
    const bool again = !isNews && !server->answered;
    server->backOffMs = again ? std::min(server->backOffMs * 2, kMaxBackOffMs) : kBackOffMs;
    server->timeMs = steadyMs() + server->backOffMs;
    log(kLogInfo, "[vocs] %s is reported failure, and will be disabled for %d ms", address.text().c_str(),
        server->backOffMs);
  }
  giveBack(server, m_available.end());
  return isNews;
}

void VocsServerList::reportSuccess(const SocketAddress& address) {
  const auto server = findPending(address);
  if (server == m_pending.end()) return;
  *server = {.address = server->address, .answered = true};
  // In front, so that the server that works is the first choice next time; refused and silent ones
  // go to the end.
  giveBack(server, m_available.begin());
}

std::vector<SocketAddress> VocsServerList::collectTimeouts(uint32_t waitMs) {
  const uint64_t now = steadyMs();
  std::vector<SocketAddress> silent;
  // The front was asked first, so the loop can stop at the first entry that is still within its
  // time.
  while (!m_pending.empty() && now - m_pending.front().timeMs >= waitMs) {
    Server& server = m_pending.front();
    server.backOffMs = 0;
    server.timeMs = 0;
    silent.push_back(server.address);
    giveBack(m_pending.begin(), m_available.end());
  }
  return silent;
}

bool VocsServerList::contains(const SocketAddress& address) const {
  const auto is = [&](const Server& server) { return server.address == address; };
  return std::any_of(m_available.begin(), m_available.end(), is) ||
         std::any_of(m_pending.begin(), m_pending.end(), is);
}

// Returns both twins of a server as one, under its IPv4 address.
std::vector<std::string> VocsServerList::currentAddresses() const {
  std::vector<std::string> addresses;
  for (const Servers* servers : {&m_available, &m_pending}) {
    for (const Server& server : *servers) {
      const SocketAddress address = ipv4Inside(server.address).value_or(server.address);
      // The text has no port, so the endpoints of one address shrink to a single entry.
      addOnce(addresses, address.addressText());
    }
  }
  return addresses;
}

VocsServerList::Servers::iterator VocsServerList::findPending(const SocketAddress& address) {
  return std::find_if(m_pending.begin(), m_pending.end(),
                      [&](const Server& server) { return server.address == address; });
}

}  // namespace vocta::rtc
