#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "protocol/ice_messages.h"
#include "rtc/json_value.h"

namespace vocta::rtc {

// An ICE server, or a peer, from which nothing was heard for this long is gone.
constexpr uint64_t kDirectPathPatienceMs = 30'000;

struct IceServer {
  SocketAddress address = {};  // without a family when its text was no address
  uint16_t pingSequence = 0;
  bool isJoined = false;
  uint64_t lastReceiveMs = 0;  // of its last pong, or when it was listed or let us in
  IcePeerList peers = {};
  AddressEntry publicAddress = {};  // ours, as it sees it

  bool hasPeer(const IcePeerInfo& peer) const;
  bool isSilent(uint64_t nowMs) const { return nowMs - lastReceiveMs >= kDirectPathPatienceMs; }
};

// The ICE servers of one channel.
class IceServerList {
 public:
  // Loads the servers that "rtc.ice_list2" names for the channel, or else those of the build.
  void load(const JsonValue& setting, uint32_t cid);

  auto begin() { return m_servers.begin(); }
  auto end() { return m_servers.end(); }
  // Returns null when no server has this address.
  IceServer* find(const SocketAddress& address);

  bool noneIsJoined() const;
  // Returns the users whom any of the servers lists, each once.
  IcePeerList collectIcePeers() const;
  // Returns our address as each server sees it.
  std::map<AddressEntry, AddressEntry> collectExternalAddresses() const;

 private:
  std::vector<IceServer> m_servers;
};

// For the log: an application id may be the channel's key, so it is hidden from its fifth character on.
std::string maskResource(std::string resource);
std::string joinIcePeerList(const IcePeerList& peers, std::string_view separator);

}  // namespace vocta::rtc
