// What the direct path carries, out and in.

#include "common/errors.h"
#include "common/log.h"
#include "mediacore/i_video_engine.h"
#include "p2p/direct/p2p_transport.h"

namespace vocta::rtc {

// --- Whether the path can be used

bool P2pTransport::isUsable() const {
  const Attempt& attempt = m_attempt;
  if (attempt.disable == 1 || attempt.isMultiUser || attempt.moveMs) return false;
  if (m_iceServers.noneIsJoined() || isCrowded()) return false;
  IPeerManager* peers = m_context.peerManager();
  if (!peerDelay() || !peers || peers->peerCount() > 1) return false;
  const auto& [uid, peer] = *attempt.connected.begin();
  if (!peers->hasPeer(uid) || !peer.answers(steadyMs())) return false;
  return attempt.mode != IceStartStun::kModeShortWaysOnly || isDelayWithinThreshold();
}

bool P2pTransport::checkReady() {
  Attempt& attempt = m_attempt;
  const IPeerManager* peers = m_context.peerManager();
  if (peers && peers->peerCount() > 1) attempt.isMultiUser = true;
  const bool isReady = isUsable();
  if (isReady && !std::exchange(attempt.hasSentData, true)) {
    m_context.signals().p2pSendDataBeginning(attempt.connected.begin()->first, attempt.openMs, attempt.joinMs,
                                             attempt.stunStartMs, attempt.stunSuccessMs);
  }
  if (isReady != attempt.isSwitched) {
    announceSwitch(isReady);
    if (!isReady) reportLinkState(kErrorOpenChannelTimedOut);
  }
  return isReady;
}

void P2pTransport::announceSwitch(bool isDirect) {
  m_attempt.isSwitched = isDirect;
  log(kLogInfo, isDirect ? "[p2p] switch to the direct path" : "[p2p] switch to the servers");
  m_context.signals().p2pSwitch(isDirect);
}

// --- Outgoing packets

bool P2pTransport::sendVideoPacket(const VideoLinkPacket& packet) {
  // While video is off a screen may run. The links refuse it too.
  if (!checkReady() || !isPeerListening() || !m_context.parameters().video.enabled()) return false;
  if (packet.streamType != media::kLargeStream) return true;
  if (m_peerUsesStream0) {
    sendToConnectedPeers(olderVideoMessage(packet, m_context.session()));
  } else {
    sendToConnectedPeers(videoMessage<VosVideoPacket>(packet, m_context.session()));
  }
  return true;
}

// A peer that is quiet on the path may not know us yet, and then doesn't listen to us here.
bool P2pTransport::isPeerListening() const {
  constexpr uint64_t kQuietMs = 10'000;
  return m_attempt.lastMediaMs && steadyMs() - *m_attempt.lastMediaMs < kQuietMs;
}

// These messages make us known, so the servers get them as well until the peer speaks.
bool P2pTransport::sendPeerMessage(const PeerLinkPacket& packet) {
  if (!checkReady()) return false;
  sendToConnectedPeers(peerMessage(packet, m_context.session()));
  return isPeerListening();
}

bool P2pTransport::sendStreamMessage(const StreamLinkPacket& packet) {
  if (!checkReady() || !isPeerListening()) return false;
  sendToConnectedPeers(streamMessage<VosStreamMessage>(packet, m_context.session()));
  return true;
}

bool P2pTransport::sendStreamSync(uint16_t streamId, uint32_t counter, uint32_t lastSeq) {
  if (!checkReady() || !isPeerListening()) return false;
  sendToConnectedPeers(streamSync(streamId, counter, lastSeq, m_context.session()));
  return true;
}

bool P2pTransport::sendStreamResendRequest(std::string_view packed) {
  if (!checkReady() || !isPeerListening()) return false;
  sendBuffer({reinterpret_cast<const uint8_t*>(packed.data()), packed.size()});
  return true;
}

void P2pTransport::sendToConnectedPeers(const Packet& message) {
  Packer packer;
  if (const std::span<const uint8_t> datagram = message.pack(packer); !datagram.empty()) sendBuffer(datagram);
}

void P2pTransport::sendBuffer(std::span<const uint8_t> datagram) {
  for (const auto& [uid, peer] : m_attempt.connected) {
    if (m_socket.send_buffer(peer.reachedAddress, datagram) == kSendOk)
      m_attempt.bytesSent += static_cast<uint32_t>(datagram.size() + TrafficCounters::kUdpHeaders);
  }
}

// --- Incoming packets

template <class M>
void P2pTransport::carry(void (P2pTransport::*method)(const M&, const Arrival&)) {
  m_dispatcher.registerHandler<M>([this, method](const M& message, const SocketAddress& sender, uint8_t) {
    if (!isConnectedPeer(message.uid, sender) || !m_context.callManager()) return;
    m_attempt.lastMediaMs = steadyMs();
    (this->*method)(message, {.linkId = m_linkId, .timeMs = *m_attempt.lastMediaMs});
  });
}

void P2pTransport::registerMediaHandlers() {
  carry(&P2pTransport::onAudioPacket);
  carry(&P2pTransport::onVideoPacket<VosVideoPacket>);
  carry(&P2pTransport::onVideoPacket<VosVideoPacketStream0>);
  carry(&P2pTransport::onPeerMessage);
  carry(&P2pTransport::onStreamMessage);
  carry(&P2pTransport::onStreamResendRequest);
  carry(&P2pTransport::onStreamMessageResend);
  carry(&P2pTransport::onStreamSync);
}

// Any packet brings its sender into the call, so a stranger's must not get that far.
bool P2pTransport::isConnectedPeer(uint32_t uid, const SocketAddress& address) const {
  const auto peer = m_attempt.connected.find(uid);
  IPeerManager* peers = m_context.peerManager();
  return peer != m_attempt.connected.end() && peer->second.isAt(address) && peers && peers->hasPeer(uid);
}

void P2pTransport::onAudioPacket(const P2pAudioPacket& message, const Arrival& arrival) {
  AudioLinkPacket packet = toAudioPacket(message, message.flags & P2pAudioPacket::kSpeech, arrival);
  m_context.callManager()->onAudioPacket(packet);
}

template <class M>
void P2pTransport::onVideoPacket(const M& message, const Arrival& arrival) {
  m_peerUsesStream0 = std::is_same_v<M, VosVideoPacketStream0>;
  if (!m_context.parameters().video.enabled()) return;
  VideoLinkPacket packet = toVideoPacket(message, arrival);
  m_context.callManager()->onVideoPacket(packet);
}

void P2pTransport::onPeerMessage(const VosPeerMessage& message, const Arrival& arrival) {
  PeerLinkPacket packet = toPeerPacket(message, arrival);
  m_context.callManager()->onPeerMessage(packet);
}

void P2pTransport::onStreamMessage(const VosStreamMessage& message, const Arrival& arrival) {
  StreamLinkPacket packet = toStreamPacket(message, arrival);
  m_context.callManager()->onStreamMessage(packet);
}

void P2pTransport::onStreamResendRequest(const VosStreamResendRequest& request, const Arrival&) {
  answerResendRequest(request, m_context.callManager()->streamCache(), m_context.session(),
                      [this](const Packet& answer) { sendToConnectedPeers(answer); });
}

void P2pTransport::onStreamMessageResend(const VosStreamMessageResend& message, const Arrival& arrival) {
  StreamLinkPacket packet = toStreamPacket(message, arrival);
  m_context.callManager()->onStreamMessageResend(packet);
}

void P2pTransport::onStreamSync(const VosStreamSync& sync, const Arrival&) {
  m_context.peerManager()->onStreamSync(sync);
}

}  // namespace vocta::rtc
