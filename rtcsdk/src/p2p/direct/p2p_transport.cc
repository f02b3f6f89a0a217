#include "p2p/direct/p2p_transport.h"

#include <algorithm>
#include <cerrno>

#include "common/errors.h"
#include "common/log.h"
#include "network/network_monitor.h"
#include "protocol/call_events.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kTickMs = 1000;
constexpr uint16_t kFirstDelayThresholdMs = 20;

// Returns whether our address may have changed with the network.
bool isNewNetwork(int oldType, int newType) {
  if (newType == oldType || newType == kNetworkDisconnected || newType == kNetworkUnknown) return false;
  return !isCellular(oldType) || !isCellular(newType);
}

}  // namespace

template <class M>
void P2pTransport::handle(void (P2pTransport::*method)(const M&, const SocketAddress&)) {
  m_dispatcher.registerHandler<M>([this, method](const M& message, const SocketAddress& sender, uint8_t) {
    (this->*method)(message, sender);
  });
}

template <class M>
void P2pTransport::obey(void (P2pTransport::*method)(const M&)) {
  m_dispatcher.registerHandler<M>([this, method](const M& order, const SocketAddress& sender, uint8_t) {
    if (!m_iceServers.find(sender)) {
      log(kLogWarning, "[ch%d] uri %u from %s, which is no ice server", m_linkId, order.uri,
          sender.text().c_str());
    } else if (checkIdentity(order.client)) {
      (this->*method)(order);
    }
  });
}

P2pTransport::P2pTransport(CallContext& context, int linkId)
    : m_context(context), m_linkId(linkId), m_socket(context.engineContext().networkEngine()) {
  m_attempt.delayThresholdMs = kFirstDelayThresholdMs;
  handle(&P2pTransport::onIceJoinResponse);
  handle(&P2pTransport::onIcePong);
  handle(&P2pTransport::onPeerPing);
  handle(&P2pTransport::onPeerPong);
  obey(&P2pTransport::onIceStartStun);
  obey(&P2pTransport::onIceQuitResponse);
  obey(&P2pTransport::onPeerChangeAddr);
  registerMediaHandlers();
  CallSignals& signals = context.signals();
  signals.leaveChannel.connect(this, &P2pTransport::reset);
  signals.vocsResult.connect(this, &P2pTransport::onVosListReceived);
  signals.networkChanged.connect(this, &P2pTransport::onNetworkChanged);
}

// --- Life

void P2pTransport::onVosListReceived(const VocsResult& result) {
  if (result.error || result.servers.empty() || m_attempt.cid) return;
  m_attempt.cid = result.cid;
  m_iceServers.load(m_context.parameters().network.iceList2(), result.cid);
  open();
}

void P2pTransport::onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType) {
  if (!ipv6OnlyChanged && !isNewNetwork(oldType, newType)) return;
  reset();
  open();
}

int P2pTransport::open() {
  if (m_attempt.isOpened) return 0;
  const CallSession& session = m_context.session();
  [[clang::no_destroy]] static const std::string kProcessPeerId =
      "peer-" + std::to_string(session.joinTimeMs);
  m_attempt.peerId = kProcessPeerId;
  m_attempt.resource = m_context.engineContext().appId() + "-" + session.channelName;
  log(kLogPeer, "[p2p] open p2p channel...");
  if (!m_attempt.openMs) {
    m_context.signals().p2pOpen();
    m_attempt.openMs = wallClockMs();
  }
  if (const int error = m_socket.isOpen() ? 0 : openSocket()) return error;
  m_timer = m_context.engineContext().networkEngine().createTimer([this] { onTimer(); }, kTickMs, true);
  m_attempt.isOpened = true;
  joinIceServers();
  return 0;
}

// There is no direct path over IPv6.
int P2pTransport::openSocket() {
  const NetworkInfo& network = m_context.engineContext().networkMonitor().info();
  if (network.isIpv6Only()) return -kErrorNotSupported;
  const auto onDatagram = [this](udp_server&, const SocketAddress& sender, Unpacker& unpacker,
                                 uint16_t service,
                                 uint16_t uri) { m_dispatcher.dispatch(sender, unpacker, service, uri); };
  if (!m_socket.open(onDatagram)) {
    log(kLogError, "[ch%d] cannot bind to socket, err=%d", m_linkId, errno);
    return -kErrorBindSocket;
  }
  if (const std::string& local = network.localIpv4; !local.empty()) {
    const std::string ip = isIpv6Text(local) ? local.substr(0, local.find('%')) : local;
    m_attempt.localAddresses = {
        AddressEntry::fromSocketAddress(SocketAddress::fromText(ip, m_socket.localPort()))};
  }
  return 0;
}

// A server that had us joined is only pinged afterwards, until its silence makes us join again.
void P2pTransport::reset() {
  quitIceServers();
  m_socket.close();
  m_timer.reset();
  m_attempt = {};
  announceSwitch(false);
  m_linkId = 0;
  reportLinkState(kErrorCanceled);
}

void P2pTransport::onTimer() {
  const uint64_t now = steadyMs();
  followMove(now);
  if (now / 1000 % 5 == 0) checkIceServers(now);
  if (!isCrowded()) checkPeers(now);
  if (m_attempt.isSwitched) checkReady();  // whoever sends nothing would not notice the path's end
}

// With another network beside the old one the peer's packets still arrive, while it ignores ours. We send
// through the servers at once, and open the path anew when the peer has given it up too for want of answers.
void P2pTransport::followMove(uint64_t nowMs) {
  constexpr uint64_t kPeerPatienceMs = 4000;
  if (!m_attempt.moveMs) {
    const auto hasOtherWay = [](const auto& peer) { return peer.second.hasOtherWay(); };
    if (std::ranges::any_of(m_attempt.connected, hasOtherWay)) m_attempt.moveMs = nowMs;
  } else if (nowMs - *m_attempt.moveMs >= kPeerPatienceMs) {
    reset();
    open();
  }
}

void P2pTransport::reportLinkState(int code) const {
  if (ICallManager* call = m_context.callManager()) call->onLinkStateChanged(m_linkId, code);
}

int P2pTransport::msSinceJoin() const {
  return static_cast<int>(steadyMs() - m_context.session().joinTimeMs);
}

// --- Who we are

IceIdentity P2pTransport::identity() const {
  return {.resource = m_attempt.resource, .peerId = m_attempt.peerId, .uid = m_context.session().uid};
}

bool P2pTransport::checkIdentity(const IceIdentity& named) const {
  if (named.resource != m_attempt.resource) {
    log(kLogWarning, "[ch%d] resource '%s' mismatch '%s'", m_linkId, maskResource(m_attempt.resource).c_str(),
        maskResource(named.resource).c_str());
    return false;
  }
  if (named.peerId != m_attempt.peerId) {
    log(kLogWarning, "[ch%d] peer id '%s' mismatch '%s'", m_linkId, m_attempt.peerId.c_str(),
        named.peerId.c_str());
    return false;
  }
  if (named.uid != m_context.session().uid) {
    log(kLogWarning, "[ch%d] peer uid %u mismatch %u", m_linkId, m_context.session().uid, named.uid);
    return false;
  }
  return true;
}

// --- To the ICE servers

void P2pTransport::joinIceServers() {
  if (!m_context.session().uid) return;
  IceJoinRequest request;
  request.vendorKey = m_context.engineContext().appId();
  request.client = identity();
  request.localAddresses = m_attempt.localAddresses;
  for (const IceServer& server : m_iceServers) {
    if (server.isJoined) continue;
    m_socket.send_message(server.address, request);
    const std::string address = server.address.text();
    log(kLogPeer, "[ch%d] join ice %s '%s' '%s' with local addresses %s to %s", m_linkId, address.c_str(),
        maskResource(m_attempt.resource).c_str(), m_attempt.peerId.c_str(),
        joinAddressList(m_attempt.localAddresses, ";").c_str(), address.c_str());
  }
}

void P2pTransport::pingIceServers() {
  if (!m_context.session().uid) return;
  IcePing ping;
  ping.client = identity();
  for (IceServer& server : m_iceServers) {
    if (!server.isJoined) continue;
    ping.sequence = ++server.pingSequence;
    m_socket.send_message(server.address, ping);
    if (!(logFilter() & kLogDebug)) continue;
    log(kLogDebug, "[ch%d] ping ice %s '%s' '%s' seq %u", m_linkId, server.address.text().c_str(),
        maskResource(m_attempt.resource).c_str(), m_attempt.peerId.c_str(), ping.sequence);
  }
}

void P2pTransport::quitIceServers() {
  IceQuitRequest request;
  request.client = identity();
  for (const IceServer& server : m_iceServers) {
    if (!server.isJoined) continue;
    m_socket.send_message(server.address, request);
    log(kLogInfo, "[ch%d] quit ice %s '%s' '%s'", m_linkId, server.address.text().c_str(),
        maskResource(m_attempt.resource).c_str(), m_attempt.peerId.c_str());
  }
}

void P2pTransport::checkIceServers(uint64_t nowMs) {
  joinIceServers();
  pingIceServers();
  for (IceServer& server : m_iceServers) {
    if (!server.isSilent(nowMs)) continue;
    server.isJoined = false;
    reportLinkState(kErrorOpenChannelTimedOut);
    log(kLogInfo, "[ch%d] %s ice connection timeout %llu now %llu", m_linkId, server.address.text().c_str(),
        static_cast<unsigned long long>(server.lastReceiveMs), static_cast<unsigned long long>(nowMs));
  }
}

// --- From the ICE servers

void P2pTransport::onIceJoinResponse(const IceJoinResponse& response, const SocketAddress& sender) {
  const std::string resource = maskResource(response.client.resource);
  const std::string seenAs = formatAddressEntry(response.publicAddress);
  const auto peers = static_cast<unsigned>(response.peers.size());
  IceServer* server = m_iceServers.find(sender);
  if (!server) {
    log(kLogWarning, "[ch%d] join ice3 %s '%s' '%s' reply code %u peers %u public address %s, elapsed %d",
        m_linkId, sender.text().c_str(), resource.c_str(), response.client.peerId.c_str(), response.code,
        peers, seenAs.c_str(), msSinceJoin());
    return;
  }
  log(kLogPeer, "[ch%d] join ice3 '%s' '%s' reply code %u peers %u public address %s, elapsed %d", m_linkId,
      resource.c_str(), response.client.peerId.c_str(), response.code, peers, seenAs.c_str(), msSinceJoin());
  if (response.code) {
    log(kLogWarning, "[ch%d] joining ice server reply error: %d", m_linkId, static_cast<int>(response.code));
  } else if (checkIdentity(response.client)) {
    acceptJoin(*server, response);
  }
}

void P2pTransport::acceptJoin(IceServer& server, const IceJoinResponse& response) {
  if (!std::exchange(server.isJoined, true)) {
    server.peers = response.peers;
    server.lastReceiveMs = steadyMs();  // or its silence before would end it at the next check
    m_attempt.icePeers = m_iceServers.collectIcePeers();
  }
  server.publicAddress = response.publicAddress;
  m_attempt.publicAddressText = AddressEntry::fromSocketAddress(response.publicAddress.toSocketAddress()).ip;
  if (isCrowded()) return;

  if (!m_attempt.joinMs) m_attempt.joinMs = wallClockMs();
  m_context.signals().p2pJoinIce(response.client.uid, m_attempt.openMs,
                                 m_iceServers.collectExternalAddresses(), m_attempt.localAddresses);
  restartCandidates(response.peers);
}

void P2pTransport::onIcePong(const IcePong& pong, const SocketAddress& sender) {
  IceServer* server = m_iceServers.find(sender);
  if (!server) {
    if (!(logFilter() & kLogWarning)) return;
    log(kLogWarning, "[ch%d] pong ice %s '%s' '%s' seq %u '%s'", m_linkId, sender.text().c_str(),
        maskResource(pong.client.resource).c_str(), pong.client.peerId.c_str(), pong.sequence,
        joinIcePeerList(pong.peers, ",").c_str());
    return;
  }
  if (logFilter() & kLogPeer) {
    log(kLogPeer, "[ch%d] pong ice '%s' '%s' seq %u '%s'", m_linkId,
        maskResource(pong.client.resource).c_str(), pong.client.peerId.c_str(), pong.sequence,
        joinIcePeerList(pong.peers, ",").c_str());
  }
  server->peers = pong.peers;
  server->lastReceiveMs = steadyMs();
  m_attempt.icePeers = m_iceServers.collectIcePeers();
}

void P2pTransport::onIceQuitResponse(const IceQuitResponse& response) {
  log(kLogInfo, "[ch%d] quit ice '%s' '%s'", m_linkId, maskResource(response.client.resource).c_str(),
      response.client.peerId.c_str());
  m_timer.reset();
}

// This runs inside the callback of the socket that it closes.
void P2pTransport::onPeerChangeAddr(const IcePeerAddressChanged& notice) {
  log(kLogInfo, "onPeerChangeAddr %s %s %d", maskResource(notice.client.resource).c_str(),
      notice.client.peerId.c_str(), static_cast<int>(notice.client.uid));
  reset();
  open();
}

}  // namespace vocta::rtc
