// How the direct path finds its peer: candidate, connecting, connected, and dead when a stage takes too long.

#include <sstream>

#include "common/log.h"
#include "p2p/direct/p2p_transport.h"

namespace vocta::rtc {
namespace {

constexpr uint16_t kStunReached = 20;
constexpr uint16_t kStunGivenUp = 21;

void readOption(const IceOptions& options, IceStartStun::Option key, uint32_t& value) {
  const auto option = options.find(key);
  if (option == options.end()) return;
  value = 0;
  std::istringstream(option->second) >> value;
}

// A uid alone is easily guessed; the peer id is known through the ICE server only.
PeerMap::iterator findPeer(PeerMap& peers, const IcePeerInfo& identity) {
  const auto peer = peers.find(identity.uid);
  return peer != peers.end() && peer->second.identity == identity ? peer : peers.end();
}

template <class Probe>
Probe probe(const IceIdentity& self, const IcePeerInfo& target, uint64_t timestampMs) {
  Probe message;
  message.sender = {.peerId = self.peerId, .uid = self.uid};
  message.target = {.resource = self.resource, .peerId = target.peerId, .uid = target.uid};
  message.timestampMs = timestampMs;
  return message;
}

unsigned long long forLog(uint64_t ms) { return ms; }

}  // namespace

// --- Through the ICE servers

void P2pTransport::restartCandidates(const IcePeerList& peers) {
  m_attempt.candidates.clear();
  for (const IcePeerInfo& peer : peers) addCandidate(peer);
}

void P2pTransport::addCandidate(const IcePeerInfo& peer) {
  IceStunRequest request;
  request.client = identity();
  request.remote = peer;
  for (const IceServer& server : m_iceServers) {
    if (server.isJoined && server.hasPeer(peer)) m_socket.send_message(server.address, request);
  }
  PeerEntry& candidate = m_attempt.candidates[peer.uid];
  candidate.identity = peer;
  if (!candidate.lastTickMs) candidate.lastTickMs = steadyMs();
}

// A candidate that is probed also stays a candidate, and its time runs on.
void P2pTransport::onIceStartStun(const IceStartStun& order) {
  log(kLogPeer, "[ch%d] start stun '%s' '%s' to peer '%s' %s id length %u rtt %u, elapsed %d", m_linkId,
      maskResource(order.client.resource).c_str(), order.client.peerId.c_str(), order.remote.peerId.c_str(),
      joinAddressList(order.remoteAddresses, " ").c_str(), static_cast<unsigned>(order.stunId.size()),
      order.rtt, msSinceJoin());
  m_attempt.delayThresholdMs = static_cast<uint16_t>(order.rtt);
  readOption(order.options, IceStartStun::kMode, m_attempt.mode);
  readOption(order.options, IceStartStun::kDisable, m_attempt.disable);

  PeerEntry& peer = m_attempt.connecting[order.remote.uid];
  if (const auto candidate = m_attempt.candidates.find(order.remote.uid);
      candidate != m_attempt.candidates.end())
    peer = candidate->second;
  peer.identity = order.remote;
  peer.addresses = order.remoteAddresses;
  peer.stunId = order.stunId;
  if (!peer.lastTickMs) peer.lastTickMs = steadyMs();

  if (!m_attempt.stunStartMs) {
    m_context.signals().p2pStartStun(order.client.uid, m_attempt.openMs, m_attempt.joinMs);
    m_attempt.stunStartMs = wallClockMs();
  }
  pingPeer(peer);
}

// --- Probes

void P2pTransport::pingPeer(const PeerEntry& peer) {
  const auto ping = probe<PeerPing>(identity(), peer.identity, steadyMs());
  for (const AddressEntry& address : peer.addresses) {
    if (logFilter() & kLogPeer) {
      log(kLogPeer, "[ch%d] pingpeer %llu peer: '%s' '%s' %u => '%s' %u %s", m_linkId,
          forLog(ping.timestampMs), maskResource(m_attempt.resource).c_str(), ping.sender.peerId.c_str(),
          ping.sender.uid, ping.target.peerId.c_str(), ping.target.uid, formatAddressEntry(address).c_str());
    }
    if (const SocketAddress to = address.toSocketAddress(); to.family() != AF_UNSPEC)
      m_socket.send_message(to, ping);
  }
  if (peer.reachedAddress.family() != AF_UNSPEC) m_socket.send_message(peer.reachedAddress, ping);
}

void P2pTransport::onPeerPing(const PeerPing& ping, const SocketAddress& sender) {
  if (m_attempt.moveMs || !checkIdentity(ping.target)) return;
  if (!connectPeer(ping.sender, sender)) {
    log(kLogWarning, "[ch%d] ping2 %llu from '%s' %u to '%s' %u, peer not found", m_linkId,
        forLog(ping.timestampMs), ping.sender.peerId.c_str(), ping.sender.uid, ping.target.peerId.c_str(),
        ping.target.uid);
    return;
  }
  log(kLogDebug, "onpingpeer from %s", sender.text().c_str());
  m_socket.send_message(sender, probe<PeerPong>(ping.target, ping.sender, ping.timestampMs));
  reportStunSuccess(ping.target.uid, sender);
}

void P2pTransport::onPeerPong(const PeerPong& pong, const SocketAddress& sender) {
  if (!checkIdentity(pong.target)) return;
  PeerEntry* peer = connectPeer(pong.sender, sender);
  if (!peer) {
    log(kLogWarning, "[ch%d] pong %llu from '%s' %u to '%s' %u, peer not found", m_linkId,
        forLog(pong.timestampMs), pong.sender.peerId.c_str(), pong.sender.uid, pong.target.peerId.c_str(),
        pong.target.uid);
    return;
  }
  const uint64_t now = steadyMs();
  if (pong.timestampMs > now) {
    log(kLogWarning, "[ch%d] pong %llu from '%s' %u to '%s' %u, ts error, now %llu", m_linkId,
        forLog(pong.timestampMs), pong.sender.peerId.c_str(), pong.sender.uid, pong.target.peerId.c_str(),
        pong.target.uid, forLog(now));
    return;
  }
  peer->lastAnswerMs = now;
  peer->delay.addSample(static_cast<uint16_t>(static_cast<uint32_t>(now - pong.timestampMs) / 2 + 1));
  log(kLogPeer, "updated delay %u threshold %u on pong %llu now %llu", peer->delay.least(),
      m_attempt.delayThresholdMs, forLog(pong.timestampMs), forLog(now));
  reportStunSuccess(pong.sender.uid, sender);
}

PeerEntry* P2pTransport::connectPeer(const IcePeerInfo& peer, const SocketAddress& address) {
  PeerMap& connected = m_attempt.connected;
  log(kLogPeer, "peers size %d, connected peers size %d", static_cast<int>(m_attempt.icePeers.size()),
      static_cast<int>(connected.size()));
  if (const auto probed = findPeer(m_attempt.connecting, peer); probed != m_attempt.connecting.end()) {
    reportStunResult(kStunReached, probed->second);
    probed->second.setReachedAddress(address);
    connected[peer.uid] = std::move(probed->second);
    m_attempt.lastMediaMs.reset();  // it came from whoever was there before
    m_attempt.connecting.erase(probed);
    log(kLogPeer, "[ch%d] '%s' '%s' %u connected to peer '%s' %u address %s", m_linkId,
        maskResource(m_attempt.resource).c_str(), m_attempt.peerId.c_str(), m_context.session().uid,
        peer.peerId.c_str(), peer.uid, address.text().c_str());
    reportLinkState(0);
    if (ICallManager* call = m_context.callManager()) call->onLinkJoined(m_linkId);
  }
  if (const auto listed = findPeer(m_attempt.candidates, peer); listed != m_attempt.candidates.end())
    m_attempt.candidates.erase(listed);

  const auto found = findPeer(connected, peer);
  if (found == connected.end()) return nullptr;
  found->second.lastTickMs = steadyMs();
  return &found->second;
}

void P2pTransport::reportStunSuccess(uint32_t uid, const SocketAddress& address) {
  if (m_attempt.stunSuccessMs) return;
  m_context.signals().p2pStunSucceeded(uid, m_attempt.openMs, m_attempt.joinMs, m_attempt.stunStartMs,
                                       address.text());
  m_attempt.stunSuccessMs = wallClockMs();
}

// Reports on a connecting peer, which has no address to tell yet.
void P2pTransport::reportStunResult(uint16_t code, const PeerEntry& peer) const {
  m_context.signals().p2pStunStat({.code = code,
                                   .stunId = peer.stunId,
                                   .resource = m_attempt.resource,
                                   .ownPeerId = m_attempt.peerId,
                                   .peerId = peer.identity.peerId,
                                   .publicAddress = m_attempt.publicAddressText,
                                   .peerAddress = peer.reachedAddressText});
}

// --- Every second

void P2pTransport::checkPeers(uint64_t nowMs) {
  buryTimedOut(m_attempt.candidates, nowMs);
  for (const auto& [uid, peer] : m_attempt.candidates) addCandidate(peer.identity);

  for (const auto& [uid, peer] : m_attempt.connecting)
    peer.hasTimedOut(nowMs) ? reportStunResult(kStunGivenUp, peer) : pingPeer(peer);
  buryTimedOut(m_attempt.connecting, nowMs);

  buryTimedOut(m_attempt.connected, nowMs);
  for (const auto& [uid, peer] : m_attempt.connected) pingPeer(peer);

  const Attempt& maps = m_attempt;
  const bool knowsNobody =
      maps.candidates.empty() && maps.connecting.empty() && maps.connected.empty() && maps.dead.empty();
  if (knowsNobody || !(logFilter() & kLogDebug)) return;
  log(kLogDebug, "[ch%d] candidates '%s' connecting '%s' connected '%s' dead '%s'", m_linkId,
      formatPeerMap(maps.candidates).c_str(), formatPeerMap(maps.connecting).c_str(),
      formatPeerMap(maps.connected).c_str(), formatPeerMap(maps.dead).c_str());
}

void P2pTransport::buryTimedOut(PeerMap& peers, uint64_t nowMs) {
  for (auto next = peers.begin(); next != peers.end();) {
    const auto peer = next++;
    if (peer->second.hasTimedOut(nowMs)) m_attempt.dead.insert(peers.extract(peer));
  }
}

// --- The delay

uint16_t P2pTransport::peerDelay() const {
  return m_attempt.connected.size() == 1 ? m_attempt.connected.begin()->second.delay.least() : 0;
}

std::optional<uint16_t> P2pTransport::getPeerDelay(uint32_t uid) const {
  const auto peer = m_attempt.connected.find(uid);
  return peer == m_attempt.connected.end() ? std::nullopt : std::optional(peer->second.delay.least());
}

bool P2pTransport::isDelayWithinThreshold() const {
  return !m_attempt.connected.empty() &&
         m_attempt.connected.begin()->second.delay.least() <= m_attempt.delayThresholdMs;
}

}  // namespace vocta::rtc
