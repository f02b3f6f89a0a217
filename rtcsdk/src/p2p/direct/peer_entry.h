#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "p2p/direct/ice_servers.h"

namespace vocta::rtc {

// The delay of a way in one direction, in ms: the least of its last four samples, and 0 before the first.
class DelayWindow {
 public:
  void addSample(uint16_t ms);
  uint16_t least() const { return m_least; }

 private:
  std::vector<uint16_t> m_samples;
  uint16_t m_least = 0;
};

// Another client on the way to a direct path.
struct PeerEntry {
  IcePeerInfo identity;
  AddressList addresses;  // where it may be reached
  std::string stunId;
  SocketAddress reachedAddress;  // where it was reached; without a family until it is connected
  std::string reachedAddressText;
  SocketAddress ownAddress;   // from which we reached it
  uint64_t lastTickMs = 0;    // when it became known, and later of its last probe
  uint64_t lastAnswerMs = 0;  // to a probe of ours
  DelayWindow delay;

  void setReachedAddress(const SocketAddress& address);
  // Whether the peer may send from there.
  bool isAt(const SocketAddress& address) const;
  // Whether our datagrams to it now leave from another address, which it doesn't know.
  bool hasOtherWay() const;
  // Fills in the text of the address at which the peer was reached. For a peer that was never reached, the
  // last of its addresses stands in.
  void fillReachedAddressText();
  bool hasTimedOut(uint64_t nowMs) const { return nowMs - lastTickMs > kDirectPathPatienceMs; }
  // Returns false when two probes in a row stay without an answer.
  bool answers(uint64_t nowMs) const { return nowMs - lastAnswerMs < 2500; }
};

using PeerMap = std::unordered_map<uint32_t, PeerEntry>;  // by uid

// Describes the peers for the log.
std::string formatPeerMap(const PeerMap& peers);

}  // namespace vocta::rtc
