/*
 * Keeps the ICE servers of one call and merges what they report. load() builds the list from the
 * settings and the call's cid, and the collecting methods read the peers and public addresses
 * stored in each entry since. The two functions at the end prepare text.
 */
#include "p2p/direct/ice_servers.h"

#include <algorithm>

#include "common/clock.h"
#include "common/formats/split_string.h"
#include "common/log.h"

namespace vocta::rtc {

bool IceServer::hasPeer(const IcePeerInfo& peer) const {
  return std::ranges::find(peers, peer) != peers.end();
}

// The cid picks both name and port: 205 gives "ice6" (205 % 100 + 1) and 3001 (205 & 3 is 1).
// Without an entry of that name the built-in list serves.
void IceServerList::load(const JsonValue& setting, uint32_t cid) {
  constexpr uint16_t kFirstPort = 3000;
  const std::string name = "ice" + std::to_string(cid % 100 + 1);
  log(kLogInfo, "ice :%s", name.c_str());
  std::vector<std::string> entries = splitString(setting.getString(name.c_str(), ""), ',');
  if (entries.empty()) entries = splitString(RTC_ICE_ADDRESSES, ',');

  const auto port = static_cast<uint16_t>(kFirstPort + (cid & 3));
  m_servers.clear();
  for (const std::string& entry : entries)
    m_servers.push_back({.address = SocketAddress::fromText(entry, port), .lastReceiveMs = steadyMs()});
}

// The pointer is valid until load() rebuilds the list.
IceServer* IceServerList::find(const SocketAddress& address) {
  const auto server = std::ranges::find(m_servers, address, &IceServer::address);
  return server == m_servers.end() ? nullptr : &*server;
}

bool IceServerList::noneIsJoined() const { return std::ranges::none_of(m_servers, &IceServer::isJoined); }

IcePeerList IceServerList::collectIcePeers() const {
  IcePeerList all;
  for (const IceServer& server : m_servers) {
    for (const IcePeerInfo& peer : server.peers) {
      // Servers may report the same user; the first one's entry wins.
      if (std::ranges::find(all, peer.uid, &IcePeerInfo::uid) == all.end()) all.push_back(peer);
    }
  }
  return all;
}

std::map<AddressEntry, AddressEntry> IceServerList::collectExternalAddresses() const {
  std::map<AddressEntry, AddressEntry> seenAs;
  for (const IceServer& server : m_servers) {
    // Leaves out servers whose public address is missing or unreadable.
    if (SocketAddress::fromText(server.publicAddress.ip, 0).family() != AF_UNSPEC)
      seenAs[AddressEntry::fromSocketAddress(server.address)] = server.publicAddress;
  }
  return seenAs;
}

// "abcdef-x" becomes "abcd**-x"; without a hyphen everything after four characters is masked.
std::string maskResource(std::string resource) {
  constexpr size_t kShown = 4;
  const size_t end = std::min(resource.find('-'), resource.size());
  for (size_t i = kShown; i < end; ++i) resource[i] = '*';
  return resource;
}

std::string joinIcePeerList(const IcePeerList& peers, std::string_view separator) {
  return joinStrings(peers, separator,
                     [](const IcePeerInfo& peer) { return peer.peerId + " " + std::to_string(peer.uid); });
}

}  // namespace vocta::rtc
