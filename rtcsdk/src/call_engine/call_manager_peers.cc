// What the members of a channel tell each other, past the media: the call manager says it, repeats it, and
// hears it.

#include "call_engine/call_manager.h"
#include "common/clock.h"
#include "common/errors.h"
#include "context/call_context.h"
#include "network/network_engine.h"

namespace vocta::rtc {
namespace {

constexpr uint64_t kVideoStateReportMs = 10000;
// How a codec switch names the first codec of the table.
constexpr uint8_t kFirstVideoCodec = 100;

std::string_view viewOf(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

template <class M>
M read(Unpacker& unpacker) {
  M message;
  message.unmarshal(unpacker);
  return message;
}

}  // namespace

// --- What this client tells the others

// Members of large channels and users who only listen keep quiet about themselves.
bool CallManager::isAnnouncementAllowed() const {
  constexpr int kSilentClient = 3;
  constexpr size_t kMaxPeers = 20;
  const SessionParameters& settings = m_context.parameters().session;
  const IPeerManager* peers = m_context.peerManager();
  if (settings.clientType() == kSilentClient || (peers && peers->peerCount() > kMaxPeers)) return false;
  if (settings.channelProfile() == kChannelCommunication) return true;
  if (settings.channelProfile() != kChannelLiveBroadcasting) return false;
  return m_context.clientRole() == kRoleBroadcaster || steadyMs() < m_audienceGraceEndMs;
}

void CallManager::announceMute(std::unique_ptr<RepeatedPacketSender>& notice, const Packet& command) {
  constexpr int kRepeats = 2;
  constexpr uint32_t kPeriodMs = 2000;
  if (!isAnnouncementAllowed()) return;
  sendPeerState();
  if (!m_context.parameters().session.compatibleMode()) return;
  notice = std::make_unique<RepeatedPacketSender>(
      m_context.engineContext().networkEngine(), notice, kRepeats, kPeriodMs, command,
      [this](const Packet& repeated) { sendByCompatibleRelay(repeated); });
}

void CallManager::sendPeerState() {
  if (!isAnnouncementAllowed()) return;
  const RtcParameters& parameters = m_context.parameters();
  PeerStateMessage state;
  if (parameters.audio.muteMe()) state.flags |= PeerStateMessage::kAudioMuted;
  if (parameters.video.muteMe()) state.flags |= PeerStateMessage::kVideoMuted;
  if (parameters.video.enabled()) state.flags |= PeerStateMessage::kVideoEnabled;
  if (m_context.session().codecSwitchReceived) state.flags |= PeerStateMessage::kCodecSwitchReceived;
  if (m_context.isLiveAudience()) state.flags |= PeerStateMessage::kLiveAudience;
  state.networkType = static_cast<uint8_t>(m_context.getNetworkType());
  sendToPeers(state, m_context.isLiveAudience());
}

void CallManager::onStateTimer() {
  if (!m_context.isJoined()) return;
  sendPeerState();
  if (!m_context.parameters().video.enabled()) return;
  const uint64_t now = steadyMs();
  if (m_lastVideoStateReportMs && now - m_lastVideoStateReportMs <= kVideoStateReportMs) return;
  m_lastVideoStateReportMs = now;
  sendVideoStateReport();
}

void CallManager::sendVideoStateReport() {
  const VideoParameters& video = m_context.parameters().video;
  VosVideoStateReport report;
  report.cid = m_context.session().channelId;
  report.uid = m_context.session().uid;
  report.videoProfile = static_cast<uint32_t>(video.profile().profile);
  if (video.muteMe()) report.muteFlags |= VosVideoStateReport::kLocalVideoMuted;
  if (video.mutePeers()) report.muteFlags |= VosVideoStateReport::kRemoteVideoMuted;
  if (IPeerManager* peers = m_context.peerManager()) peers->getUserStates(report.streams);
  m_vos->sendToAll([&](VosClient& link) { return link.sendEnveloped(report); });
}

int CallManager::sendToPeers(const Packet& command, bool allowedForAudience) {
  Packer packer;
  return sendToPeers(viewOf(command.pack(packer)), allowedForAudience);
}

int CallManager::sendToPeers(std::string_view packed, bool allowedForAudience) {
  PeerLinkPacket packet;
  packet.uid = m_context.session().uid;
  packet.seq = ++m_peerPacketSeq;
  packet.createTimeMs = steadyMs();
  packet.senderClock = static_cast<uint16_t>(packet.createTimeMs);
  packet.length = static_cast<uint32_t>(packed.size());
  packet.payload = packed;
  packet.allowedForAudience = allowedForAudience;
  if (m_directLink && m_directLink->sendPeerMessage(packet)) return 0;
  return m_vos->sendToAll([&](VosClient& link) { return link.sendPeerMessage(packet); });
}

void CallManager::sendByCompatibleRelay(const Packet& command) {
  Packer packer;
  const std::string_view packed = viewOf(command.pack(packer));
  m_vos->sendToAll([&](VosClient& link) { return link.sendCompatPeerMessage(packed); });
}

void CallManager::sendEngineMessage(const std::string& packed, bool toServer) {
  if (m_context.isLiveAudience()) return;
  if (toServer) {
    m_vos->sendToAll([&](VosClient& link) { return link.sendRtcp(packed); });
  } else if (m_usesCompatibleRelay) {
    m_vos->sendToAll([&](VosClient& link) { return link.sendCompatPeerMessage(packed); });
  } else {
    sendToPeers(packed, false);
  }
}

int CallManager::sendTacticsMessage(const std::string& packed) {
  if (m_context.isLiveAudience()) return -kErrorRefused;
  PeerTacticsMessage message;
  message.message = packed;
  sendToPeers(message, false);
  return 0;
}

// --- What it hears from the others

void CallManager::onPeerMessage(PeerLinkPacket& packet) {
  IPeerManager* peers = m_context.peerManager();
  Unpacker unpacker(packet.payload.data(), packet.payload.size());
  uint16_t service = 0, uri = 0;
  if (!peers || !unpacker.checkHeader(service, uri)) return;
  const uint32_t key = peerCommandKey(service, uri);

  // A user who says good-bye must not be brought online by that very message.
  if (key == kPeerCommandKey<PeerQuit>) {
    peers->removePeer(packet.uid, IPeerManager::kQuit, packet.senderClock);
    return;
  }
  if (key == kPeerCommandKey<PeerStateMessage>) {
    Unpacker copy = unpacker;
    if (read<PeerStateMessage>(copy).flags & PeerStateMessage::kLiveAudience) {
      peers->removePeer(packet.uid, IPeerManager::kBecameAudience, packet.senderClock);
      return;
    }
  }
  if (peers->onPeerMessage(packet)) return;
  dispatchPeerCommand(packet, unpacker, key, Relay::kNormal);
}

void CallManager::onCompatPeerMessage(PeerLinkPacket& packet) {
  Unpacker unpacker(packet.payload.data(), packet.payload.size());
  uint16_t service = 0, uri = 0;
  if (!m_context.peerManager() || !unpacker.checkHeader(service, uri)) return;
  dispatchPeerCommand(packet, unpacker, peerCommandKey(service, uri), Relay::kCompatible);
}

void CallManager::onServerEngineMessage(uint32_t uid, std::string_view message) {
  std::string bytes(message);
  if (MediaEngineControl* media = m_context.mediaEngine()) media->onEngineMessage(uid, bytes, true);
}

void CallManager::dispatchPeerCommand(const PeerLinkPacket& carrier, Unpacker& unpacker, uint32_t key,
                                      Relay relay) {
  if (runPeerCommand(carrier, unpacker, key, relay)) m_context.peerManager()->touchPeer(carrier.uid);
}

// Returns false for a command that isn't known, can't be read, or ends the peer.
bool CallManager::runPeerCommand(const PeerLinkPacket& carrier, Unpacker& unpacker, uint32_t key,
                                 Relay relay) {
  IPeerManager& peers = *m_context.peerManager();
  const uint32_t uid = carrier.uid;
  const auto readThen = [&](auto message, auto handle) {
    message.unmarshal(unpacker);
    if (unpacker.ok()) handle(message);
    return unpacker.ok();
  };
  switch (key) {
    case kPeerCommandKey<PeerMuteAudio>:
      peers.setPeerAudioMuted(uid, true);
      return true;
    case kPeerCommandKey<PeerUnmuteAudio>:
      peers.setPeerAudioMuted(uid, false);
      return true;
    case kPeerCommandKey<PeerMuteVideo>:
      peers.setPeerVideoMuted(uid, true);
      return true;
    case kPeerCommandKey<PeerUnmuteVideo>:
      peers.setPeerVideoMuted(uid, false);
      return true;
    case kPeerCommandKey<PeerQuit>:
      peers.removePeer(uid, IPeerManager::kQuit);
      return false;
    case kPeerCommandKey<PeerEngineMessage>:
      return readThen(PeerEngineMessage(),
                      [&](const auto& message) { onEngineMessage(uid, message, relay); });
    case kPeerCommandKey<PeerTacticsMessage>:
      return readThen(PeerTacticsMessage(), [&](const auto& message) {
        if (m_netObserver) m_netObserver->onPeerMessage(uid, message.message);
      });
    case kPeerCommandKey<PeerAudioCodecSwitch>:
      return readThen(PeerAudioCodecSwitch(), [&](const auto& command) {
        onCodecSwitch(uid, command);
        if (!command.codec.empty()) switchAudioCodec(command.codec.front());
      });
    case kPeerCommandKey<PeerVideoCodecSwitch>:
      return readThen(PeerVideoCodecSwitch(), [&](const auto& command) {
        onCodecSwitch(uid, command);
        if (!command.codec.empty()) switchVideoCodec(command.codec.front());
      });
    case kPeerCommandKey<PeerStateMessage>:
      return readThen(PeerStateMessage(), [&](const auto& state) { onPeerState(uid, state); });
    case kPeerCommandKey<VosAudioPacket>:
      return readThen(VosAudioPacket(), [&](const auto& message) { onRelayedAudio(carrier, message); });
    default:
      return false;
  }
}

void CallManager::onEngineMessage(uint32_t uid, const PeerEngineMessage& message, Relay relay) {
  if (relay == Relay::kCompatible) m_usesCompatibleRelay = true;
  if (message.target && message.target != m_context.session().uid) return;
  std::string bytes(message.message);
  if (MediaEngineControl* media = m_context.mediaEngine()) media->onEngineMessage(uid, bytes, false);
}

void CallManager::onPeerState(uint32_t uid, const PeerStateMessage& state) {
  m_context.peerManager()->setPeerRemoteState(uid, state.flags);
  if ((state.flags & PeerStateMessage::kCodecSwitchReceived) && !m_context.session().codecSwitchReceived) {
    PeerVideoCodecSwitch command;
    command.codec = {kFirstVideoCodec};
    onCodecSwitch(uid, command);
    switchVideoCodec(kFirstVideoCodec);
  }
  if (m_netObserver) m_netObserver->onPeerState(uid, state);
}

void CallManager::onRelayedAudio(const PeerLinkPacket& carrier, const VosAudioPacket& message) {
  // A member may send sound only in its own name.
  if (message.uid != carrier.uid) return;
  AudioLinkPacket packet;
  packet.uid = message.uid;
  packet.seq = message.seq;
  packet.senderClock = message.senderClock;
  packet.receiveTimeMs = carrier.receiveTimeMs ? carrier.receiveTimeMs : steadyMs();
  packet.linkId = carrier.linkId;
  packet.payload = message.payload;
  packet.timestamp = message.timestamp;
  packet.payloadType = message.payloadType;
  onAudioPacket(packet);
}

// Tells all who adapt the codecs of the first switch in a call, and of no other.
void CallManager::onCodecSwitch(uint32_t uid, const PeerCodecSwitch& command) {
  if (command.codec.empty() || m_context.session().codecSwitchReceived) return;
  m_context.session().codecSwitchReceived = true;
  m_context.signals().codecSwitchRequested(uid, command);
}

void CallManager::switchAudioCodec(uint8_t codec) {
  AudioCodecSettings settings;
  switch (codec) {
    case 'x':
      settings.codecName = "OPUS";
      break;
    case 'U':
      settings.codecName = "RYXA";
      break;
    case 'T':
      settings.codecName = "HELP";
      break;
    default:
      return;
  }
  if (MediaEngineControl* media = m_context.mediaEngine()) media->setAudioCodec(settings);
}

void CallManager::switchVideoCodec(uint8_t codec) {
  MediaEngineControl* media = m_context.mediaEngine();
  if (codec != kFirstVideoCodec || !media) return;
  VideoSettings settings;
  settings.codec = 0;
  media->setVideoSettings(settings);
}

}  // namespace vocta::rtc
