#include "p2p/direct/peer_entry.h"

#include <algorithm>
#include <sstream>

#include "common/formats/split_string.h"
#include "network/udp_socket.h"

namespace vocta::rtc {
namespace {

std::string formatPeerEntry(const PeerEntry& peer) {
  constexpr int kProbed = 1, kConnected = 2;
  const bool isConnected = peer.reachedAddress.family() != AF_UNSPEC;
  std::ostringstream text;
  text << "id: " << peer.identity.peerId << ", uid: " << peer.identity.uid << ", addresses: [";
  for (const AddressEntry& address : peer.addresses) text << formatAddressEntry(address) << ",";
  text << "], *: " << (isConnected ? peer.reachedAddress.text() : "")
       << ", status: " << (isConnected ? kConnected : kProbed) << ", lastTick: " << peer.lastTickMs;
  return text.str();
}

}  // namespace

void DelayWindow::addSample(uint16_t ms) {
  constexpr size_t kSamples = 4;
  if (m_samples.size() == kSamples) m_samples.erase(m_samples.begin());
  m_samples.push_back(ms);
  m_least = std::ranges::min(m_samples);
}

void PeerEntry::setReachedAddress(const SocketAddress& address) {
  reachedAddress = address;
  reachedAddressText = address.addressText();
  ownAddress = sourceAddressTo(address);
}

// Behind one router the peer has two ways to us, and may have settled on another than we.
bool PeerEntry::isAt(const SocketAddress& address) const {
  const auto isSame = [&](const AddressEntry& named) { return named.toSocketAddress() == address; };
  return reachedAddress == address || std::ranges::any_of(addresses, isSame);
}

bool PeerEntry::hasOtherWay() const {
  const SocketAddress source = sourceAddressTo(reachedAddress, ownAddress.port());
  return source.family() != AF_UNSPEC && source != ownAddress;
}

void PeerEntry::fillReachedAddressText() {
  if (reachedAddressText.empty() && !addresses.empty()) reachedAddressText = addresses.back().ip;
}

std::string formatPeerMap(const PeerMap& peers) {
  return joinStrings(peers, " ", [](const PeerMap::value_type& peer) {
    return std::to_string(peer.first) + ":" + formatPeerEntry(peer.second);
  });
}

}  // namespace vocta::rtc
