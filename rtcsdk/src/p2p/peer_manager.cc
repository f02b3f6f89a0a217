#include "p2p/peer_manager.h"

#include <algorithm>

#include "common/clock.h"
#include "common/log.h"
#include "context/call_context.h"
#include "network/network_engine.h"
#include "protocol/peer_messages.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kHousekeepingMs = 1000;
constexpr uint32_t kResendMs = 50;
constexpr uint64_t kSweepMs = 60000;

}  // namespace

PeerManager::PeerManager(CallContext& context) : m_context(context), m_lastSweepMs(steadyMs()) {
  CallSignals& signals = context.signals();
  signals.linkJoined.connect(this, [this](int) { startTimers(); });
  signals.switchVideoStream.connect(this, &PeerManager::onSwitchVideoStream);
  signals.clientRoleChanged.connect(this, &PeerManager::onClientRoleChanged);
  // Users who are muted before a call must still be so after an echo test.
  if (context.state() == CallState::kEchoTest) return;
  RtcParameters& parameters = context.parameters();
  parameters.audio.mutePeer.setListener(
      [this](const PeerMute& request) { onMutePeer(request, kLocalAudioMuted); });
  parameters.video.mutePeer.setListener(
      [this](const PeerMute& request) { onMutePeer(request, kLocalVideoMuted); });
}

PeerManager::~PeerManager() {
  m_context.parameters().audio.mutePeer.setListener(nullptr);
  m_context.parameters().video.mutePeer.setListener(nullptr);
}

RemotePeer* PeerManager::findPeer(uint32_t uid) {
  const auto peer = m_peers.find(uid);
  return peer == m_peers.end() ? nullptr : &peer->second;
}

// --- Coming and going

RemotePeer* PeerManager::findOrAddPeer(const LinkPacket& packet) {
  if (!packet.uid) return nullptr;
  RemotePeer* peer = findPeer(packet.uid);
  return peer ? peer : welcome(packet);
}

// The end of a stream brings nobody: a user who leaves ends all of theirs, also after only listening.
RemotePeer* PeerManager::findWriter(const StreamLinkPacket& packet) {
  return packet.payload.empty() ? findPeer(packet.uid) : findOrAddPeer(packet);
}

// Packets that were on their way when their sender left must not bring it back.
RemotePeer* PeerManager::welcome(const LinkPacket& packet) {
  const uint32_t uid = packet.uid;
  const uint64_t now = steadyMs();
  const auto saved = m_savedStates.find(uid);
  if (saved != m_savedStates.end() && saved->second.leaving.hasOvertaken(packet.senderClock)) {
    log(kLogWarning, "[pm] recv packet from peer %u too quickly, drop it", uid);
    return nullptr;
  }
  RemotePeer& peer = m_peers.try_emplace(uid, m_context, uid).first->second;
  peer.firstPacket = {now, packet.senderClock};
  if (saved != m_savedStates.end()) {
    peer.state = peer.forgottenState = saved->second.state;
    peer.requestedStreamType = saved->second.requestedStreamType;
    m_savedStates.erase(saved);
  }
  log(kLogInfo, "[pm] peer %u is online", uid);
  m_context.signals().peerOnline(uid, static_cast<int>(now - m_context.session().joinTimeMs));
  return &peer;
}

PeerManager::Peers::iterator PeerManager::takeOffline(Peers::iterator peer, OfflineReason reason,
                                                      std::optional<uint16_t> quitClock) {
  constexpr const char* kReasons[] = {"quit", "dropped", "become audience"};
  const uint32_t uid = peer->first;
  m_savedStates[uid] = {peer->second.requestedStreamType, {steadyMs(), quitClock}, peer->second.state};
  log(kLogInfo, "[pm] peer %u is offline: %s", uid, kReasons[reason]);
  m_context.signals().peerOffline(uid, reason);
  return m_peers.erase(peer);
}

void PeerManager::removePeer(uint32_t uid, OfflineReason reason, std::optional<uint16_t> quitClock) {
  const auto peer = m_peers.find(uid);
  if (peer == m_peers.end()) return;
  // A user who has come back since is here.
  if (quitClock && peer->second.firstPacket.hasOvertaken(*quitClock)) return;
  takeOffline(peer, reason, quitClock);
}

void PeerManager::touchPeer(uint32_t uid) {
  if (RemotePeer* peer = findPeer(uid)) peer->lastActivityMs = steadyMs();
}

// --- Packets

int PeerManager::onAudioPacket(AudioLinkPacket& packet) {
  RemotePeer* peer = findOrAddPeer(packet);
  return peer ? peer->onAudioPacket(packet) : 1;
}

int PeerManager::onVideoPacket(VideoLinkPacket& packet) {
  RemotePeer* peer = findOrAddPeer(packet);
  if (!peer) return 1;
  // The last pictures may come after the message that the video is off.
  const bool isLate = peer->videoEnd.hasOvertaken(packet.senderClock);
  if (!isLate && peer->setRemoteState(kRemoteVideoEnabled, true)) notifyVideoEnabled(packet.uid, true);
  const int result = peer->onVideoPacket(packet);
  m_lastVideoMs = peer->lastActivityMs;
  return result;
}

int PeerManager::onPeerMessage(PeerLinkPacket& packet) {
  RemotePeer* peer = findOrAddPeer(packet);
  return peer ? peer->onPeerMessage(packet) : 1;
}

int PeerManager::onStreamMessage(StreamLinkPacket& packet) {
  RemotePeer* peer = findWriter(packet);
  return peer ? peer->onStreamMessage(packet) : 1;
}

int PeerManager::onStreamMessageResend(StreamLinkPacket& packet) {
  RemotePeer* peer = findWriter(packet);
  return peer ? peer->onStreamMessageResend(packet) : 1;
}

void PeerManager::onStreamSync(const VosStreamSync& sync) {
  if (RemotePeer* peer = findPeer(sync.uid)) peer->onStreamSync(sync.streamId, sync.lastSeq);
}

bool PeerManager::collectLostAudioSeqs(const AudioLinkPacket& packet, uint16_t lastSequence,
                                       std::set<uint16_t>& lost) {
  RemotePeer* peer = m_context.parameters().session.resend() ? findPeer(packet.uid) : nullptr;
  if (!peer) return false;
  const std::vector<uint16_t> missing = peer->detectAudioLoss(packet, lastSequence);
  lost.insert(missing.begin(), missing.end());
  return !lost.empty();
}

// --- Timers

void PeerManager::startTimers() {
  NetworkEngine& engine = m_context.engineContext().networkEngine();
  if (!m_housekeepingTimer) {
    m_housekeepingTimer = engine.createTimer([this] { onHousekeepingTimer(); }, kHousekeepingMs, true);
  }
  if (!m_resendTimer) m_resendTimer = engine.createTimer([this] { onResendTimer(); }, kResendMs, true);
}

void PeerManager::onHousekeepingTimer() {
  const uint64_t now = steadyMs();
  if (now - m_lastHousekeepingMs > 2 * kHousekeepingMs) m_awakeSinceMs = now;
  m_lastHousekeepingMs = now;
  const bool isThorough = now - m_lastSweepMs >= kSweepMs;
  if (isThorough) m_lastSweepMs = now;
  for (auto& [uid, peer] : m_peers) peer.houseKeep(now, isThorough);
  checkPeers(now);
}

void PeerManager::checkPeers(uint64_t nowMs) {
  if (!m_context.isJoined()) return;
  const int periodMs = m_context.parameters().network.peerOfflinePeriod();
  // Nobody could be heard before this user was here himself, nor while this machine slept.
  const uint64_t hearingSinceMs = std::max(m_context.joinedMs(), m_awakeSinceMs);
  for (auto peer = m_peers.begin(); peer != m_peers.end();) {
    const uint64_t lastMs = std::max(peer->second.lastActivityMs, hearingSinceMs);
    const bool isSilent =
        periodMs > 0 && peer->second.lastActivityMs && nowMs > lastMs + static_cast<uint32_t>(periodMs);
    if (isSilent) {
      peer = takeOffline(peer, kDropped);
    } else {
      peer->second.reportStats(nowMs);
      ++peer;
    }
  }
}

void PeerManager::onResendTimer() {
  const uint64_t now = steadyMs();
  for (auto& [uid, peer] : m_peers) peer.sendStreamResendRequests(now);
}

// --- What this user wants of the others

void PeerManager::onSwitchVideoStream(uint32_t uid, int type) {
  if (RemotePeer* peer = findPeer(uid)) {
    peer->requestedStreamType = type;
    return;
  }
  m_savedStates[uid].requestedStreamType = type;
  log(kLogWarning, "[pm] cannot find peer %u", uid);
}

void PeerManager::onClientRoleChanged(int, int newRole) {
  log(kLogInfo, "[pm] onClientRoleChanged. new: %u. resetVideoStream for %u peers", newRole,
      static_cast<unsigned>(m_peers.size()));
  for (auto& [uid, peer] : m_peers) peer.resetVideoStream();
}

// A user that isn't here yet will come muted.
void PeerManager::onMutePeer(const PeerMute& request, PeerStateBit bit) {
  log(kLogInfo, "[pm] mute %s peer %u muted %s", bit == kLocalAudioMuted ? "audio" : "video", request.uid,
      request.isMuted ? "true" : "false");
  RemotePeer* peer = findPeer(request.uid);
  (peer ? peer->state : m_savedStates[request.uid].state)[bit] = request.isMuted;
}

// --- What the others tell of themselves

bool PeerManager::setPeerAudioMuted(uint32_t uid, bool muted) {
  RemotePeer* peer = findPeer(uid);
  if (peer && peer->setRemoteState(kRemoteAudioMuted, muted)) notifyAudioMuted(uid, muted);
  return peer != nullptr;
}

bool PeerManager::setPeerVideoMuted(uint32_t uid, bool muted) {
  RemotePeer* peer = findPeer(uid);
  if (peer && peer->setRemoteState(kRemoteVideoMuted, muted)) notifyVideoMuted(uid, muted);
  return peer != nullptr;
}

void PeerManager::setPeerRemoteState(uint32_t uid, uint32_t state) {
  if (!findPeer(uid)) return;
  setPeerAudioMuted(uid, state & PeerStateMessage::kAudioMuted);
  const bool isEnabled = state & PeerStateMessage::kVideoEnabled;
  RemotePeer& peer = *findPeer(uid);
  if (!isEnabled) peer.videoEnd = peer.lastMessage;
  if (peer.setRemoteState(kRemoteVideoEnabled, isEnabled)) notifyVideoEnabled(uid, isEnabled);
  if (m_context.parameters().video.enabled()) setPeerVideoMuted(uid, state & PeerStateMessage::kVideoMuted);
}

void PeerManager::notifyAudioMuted(uint32_t uid, bool muted) {
  log(kLogInfo, "[pm] peer %u has %s audio", uid, muted ? "muted" : "unmuted");
  m_context.signals().peerAudioMuted(uid, muted);
}

void PeerManager::notifyVideoMuted(uint32_t uid, bool muted) {
  log(kLogInfo, "[pm] peer %u has %s video", uid, muted ? "muted" : "unmuted");
  m_context.signals().peerVideoMuted(uid, muted);
}

void PeerManager::notifyVideoEnabled(uint32_t uid, bool enabled) {
  log(kLogInfo, "[pm] peer %u has %s video", uid, enabled ? "enabled" : "disabled");
  m_context.signals().peerVideoEnabled(uid, enabled);
}

// --- Questions

bool PeerManager::setPeerDelay(uint32_t uid, uint16_t delayMs) {
  RemotePeer* peer = findPeer(uid);
  if (peer) peer->delayMs = delayMs;
  return peer != nullptr;
}

bool PeerManager::getPeerDelay(uint32_t uid, uint16_t& delayMs) {
  const RemotePeer* peer = findPeer(uid);
  if (peer) delayMs = peer->delayMs;
  return peer != nullptr;
}

void PeerManager::setVideoStreamDelay(int baseMs) {
  for (auto& [uid, peer] : m_peers) peer.setVideoStreamDelay(baseMs);
}

bool PeerManager::getRequestedVideoStreamType(uint32_t uid, int& type) {
  const RemotePeer* peer = findPeer(uid);
  if (peer) type = peer->requestedStreamType;
  return peer != nullptr;
}

bool PeerManager::getVideoStreamType(uint32_t uid, int& type) {
  const RemotePeer* peer = findPeer(uid);
  if (peer) type = peer->currentStreamType;
  return peer != nullptr;
}

bool PeerManager::setState(uint32_t uid, PeerStateBit bit, bool value) {
  RemotePeer* peer = findPeer(uid);
  return peer && peer->setState(bit, value);
}

bool PeerManager::getState(uint32_t uid, PeerStateBit bit, bool& value) {
  const RemotePeer* peer = findPeer(uid);
  if (peer) value = peer->state[bit];
  return peer != nullptr;
}

bool PeerManager::getPeerState(uint32_t uid, uint16_t& state) {
  const RemotePeer* peer = findPeer(uid);
  if (peer) state = static_cast<uint16_t>(peer->state.to_ulong());
  return peer != nullptr;
}

bool PeerManager::getAudioLateRate(uint32_t uid, uint16_t& percent) {
  const RemotePeer* peer = findPeer(uid);
  if (peer) percent = peer->audioLateRate;
  return peer != nullptr;
}

uint8_t PeerManager::getMaxAudioLateRate() const {
  uint8_t highest = 0;
  for (const auto& [uid, peer] : m_peers) highest = std::max(highest, peer.audioLateRate);
  return highest;
}

void PeerManager::getUserStates(std::vector<RemoteStreamState>& states) {
  constexpr uint32_t kMark = 0x40, kFirstStream = 4, kSecondStream = 8;
  constexpr uint32_t kLocalMutes = 1 << kLocalAudioMuted | 1 << kLocalVideoMuted;
  for (const auto& [uid, peer] : m_peers) {
    const auto all = static_cast<uint32_t>(peer.state.to_ulong());
    uint32_t state = all & kLocalMutes;
    if (peer.state[kVideoMark]) state |= kMark;
    if (peer.currentStreamType == 1) state |= kFirstStream;
    if (peer.currentStreamType == 2) state |= kSecondStream;
    states.push_back({uid, state, peer.width, peer.height, peer.frameRate});
    log(kLogDebug, "user %u state %u pstate %u width %d height %d fps %d", uid, all, state, peer.width,
        peer.height, peer.frameRate);
  }
}

void PeerManager::updatePeerVideoInfo(const PeerVideoInfo& info) {
  RemotePeer* peer = findPeer(info.uid);
  if (!peer) return;
  // A fixed formula of the protocol: the servers expect this value.
  peer->linkValue = peer->linkValue * 7 + info.receivedBytes;
  peer->width = info.width;
  peer->height = info.height;
  peer->frameRate = info.frameRate;
}

uint32_t PeerManager::getPeerLinkValue(uint32_t uid) {
  const RemotePeer* peer = findPeer(uid);
  return peer ? peer->linkValue : 0;
}

}  // namespace vocta::rtc
