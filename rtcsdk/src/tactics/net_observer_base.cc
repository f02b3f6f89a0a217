/*
 * Gathers what the call's packets and signals say about the network and reads the summaries that
 * other members send. Packet hooks and signal handlers write into shared counters and into two
 * maps keyed by uid, one for audio and one for video; the stats timer has these figures summed up
 * and then starts a new window. A peer's message is checked for length, service and sender before
 * its audio figures reach the derived engine through onPeerAudioStat. The derived engine also
 * supplies the grades that reportNetworkQuality passes to the application.
 */
#include "tactics/net_observer_base.h"

#include "common/clock.h"
#include "common/log.h"
#include "context/event_notifier.h"
#include "context/join_channel_command.h"
#include "network/network_engine.h"
#include "network/network_info.h"
#include "protocol/vos_messages.h"

namespace vocta::rtc::netob {
namespace {

// This is also the length of the window that the packet counters cover, since onStatsTimer clears
// them at each tick.
constexpr uint32_t kTickMs = 2000;

// A member may speak only for itself.
bool isSound(const Unpacker& unpacker, uint32_t claimedUid, uint32_t sender) {
  // The short packet is tested first because a uid taken from it may never have been read in full,
  // so a mismatch would mean nothing.
  if (!unpacker.ok()) {
    log(kLogWarning, "[tactics] lastmile packet from %u too short", sender);
  } else if (claimedUid != sender) {
    log(kLogWarning, "[tactics] lastmile packet from %u names uid %u", sender, claimedUid);
  }
  return unpacker.ok() && claimedUid == sender;
}

// A peer's video summary ends in the log: unlike the audio one, it changes no state here and
// reaches no hook of the derived engine.
void logPeerVideoStat(uint32_t sender, Unpacker& unpacker) {
  TacticsVideoStat stat;
  stat.unmarshal(unpacker);
  if (!isSound(unpacker, stat.sender.uid, sender)) return;
  const TacticsSender& peer = stat.sender;
  const TacticsVideoQuality& sent = stat.sent;
  const TacticsVideoRecvSummary& received = stat.received;
  log(kLogDebug,
      "[tactics] video peer uid(send):%u seq:%u uQos:%u dQos:%u sendPk:%u rtt:%u lost:%u bwe:%u kbps:%u "
      "fps:%u qp:%u resolution:%uX%u",
      peer.uid, peer.seq, peer.uQos, peer.dQos, sent.sendPk, sent.rtt, sent.lost, sent.bwe, sent.kbps,
      sent.fps, sent.qp, sent.height, sent.width);
  log(kLogDebug,
      "[tactics] video peer uid(recv):%u seq:%u uQos:%u dQos:%u rtt:%u lost3rd:%u lost4th:%u kbps:%u "
      "pack/s:%u fps:%u qp:%u resolution:%uX%u",
      peer.uid, peer.seq, peer.uQos, peer.dQos, received.rtt, received.lost3rd, received.lost4th,
      received.kbps, received.packets, received.frames, received.reserved, received.height, received.width);
}

}  // namespace

// The comparison is exact, case included: "OPUS" gives 120, "opus" gives 0.
uint32_t tacticsCodecId(std::string_view codec) {
  constexpr std::pair<std::string_view, uint32_t> kIds[] = {
      {"SILK", 83}, {"OPUS", 120}, {"OQTA", 82}, {"RYXA", 85}};
  for (const auto& [name, id] : kIds) {
    if (name == codec) return id;
  }
  return 0;
}

NetObserverBase::NetObserverBase(CallContext& context, int32_t defaultBadLoss)
    : m_context(context),
      m_config(context.parameters().network.netob(), defaultBadLoss),
      m_statsTimer(
          context.engineContext().networkEngine().createTimer([this] { onStatsTimer(); }, kTickMs, true)) {
  // onLinkQos, onJoinChannel and onVideoStat are virtual, and a call through a pointer to a
  // virtual member reaches the override. The derived engine therefore gets these signals without
  // connecting anything itself.
  CallSignals& signals = context.signals();
  signals.peerAudioTransportStats.connect(this, &NetObserverBase::onAudioTransportStat);
  signals.peerVideoTransportStats.connect(this, &NetObserverBase::onVideoTransportStat);
  signals.audioStats.connect(this, &NetObserverBase::onAudioReceiveReport);
  signals.videoStats.connect(this, &NetObserverBase::onVideoStat);
  signals.vosQualityUpdated.connect(this, &NetObserverBase::onLinkQos);
  signals.endpointQuality.connect(this, &NetObserverBase::onEndpointQuality);
  signals.codecSwitchRequested.connect(this, &NetObserverBase::onWebPeerJoined);
  signals.joinChannel.connect(this, &NetObserverBase::onJoinChannel);
  signals.peerOffline.connect(this, &NetObserverBase::onPeerOffline);
}

// Without a peer manager the count is 0, which onStatsTimer treats like a small call.
size_t NetObserverBase::peerCount() const {
  const IPeerManager* peers = m_context.peerManager();
  return peers ? peers->peerCount() : 0;
}

// --- Packets

int NetObserverBase::onOutgoingAudio(AudioLinkPacket&) {
  ++m_sentAudioPackets;
  return 0;
}

int NetObserverBase::onIncomingAudio(AudioLinkPacket&) {
  ++m_receivedAudioPackets;
  m_lastAudioReceivedMs = steadyMs();
  return 0;
}

int NetObserverBase::onOutgoingVideo(VideoLinkPacket& packet) {
  m_sentVideo.onPacket(packet);
  return 0;
}

int NetObserverBase::onIncomingVideo(VideoLinkPacket& packet) {
  m_lastVideoReceivedMs = steadyMs();
  // The first packet of a user creates the entry. The handlers of video statistics only look
  // entries up, so figures about a user from whom no video packet has come are dropped.
  m_videoPeers[packet.uid].onPacket(packet, m_lastVideoReceivedMs);
  return 0;
}

// --- Signals

void NetObserverBase::onAudioTransportStat(uint32_t uid, const PeerNetStat& stat) {
  m_audioQuality.PkLst = stat.loss;
  // The loss always goes into the shared figures, but into a peer's own only if the peer has an
  // entry already.
  if (const auto peer = m_audioPeers.find(uid); peer != m_audioPeers.end())
    peer->second.heard.PkLst = stat.loss;
}

void NetObserverBase::onVideoTransportStat(uint32_t uid, const PeerNetStat& stat) {
  if (const auto peer = m_videoPeers.find(uid); peer != m_videoPeers.end())
    peer->second.onTransportLoss(stat.loss);
}

void NetObserverBase::onAudioReceiveReport(const VosAudioReceiveReport& report) {
  // Both the shared figures and the user's own are written, and the user's entry is created if
  // need be. PkLst is left alone, because it comes from onAudioTransportStat.
  for (AudioReception* heard : {&m_audioQuality, &m_audioPeers[report.user].heard}) {
    heard->rtt = report.networkDelayMs;
    heard->jitter = report.bufferDelayMs;
    heard->frameLst = report.lostPercent;
    heard->maxLst = report.longestLossBurst;
  }
}

void NetObserverBase::onVideoStat(const std::shared_ptr<VideoStatsReport>& report) {
  for (const VideoStatsReport::Remote& user : report->remotes) {
    if (const auto peer = m_videoPeers.find(user.uid); peer != m_videoPeers.end())
      peer->second.onVideoStat(user);
  }
  m_sentVideo.onVideoStat(*report);
  m_videoStatReceived = true;
}

void NetObserverBase::onEndpointQuality(const EndpointQuality& quality) {
  constexpr uint32_t kBad = 4;
  // The first bad reading settles it: later ones return here, so the report and the new choice of
  // a rule happen once, and a better reading takes nothing back.
  if (quality.cpu != kBad || m_localPoorDevice) return;
  log(kLogDebug, "[tactics] onEndpointQuality for poor quality");
  reportText("poor quality device");
  // Set before onConstraintAdded, so that an override that chooses a rule already sees the poor
  // device.
  m_localPoorDevice = true;
  onConstraintAdded();
}

// There is no early return for a repeated signal: each one is reported and calls onConstraintAdded
// again, though the flag is already set.
void NetObserverBase::onWebPeerJoined(uint32_t uid, const PeerCodecSwitch&) {
  m_webPeer = true;
  reportText("join WebUser: " + std::to_string(uid));
  onConstraintAdded();
}

void NetObserverBase::onPeerOffline(uint32_t uid, int) {
  m_audioPeers.erase(uid);
  m_videoPeers.erase(uid);
}

// --- The summaries of others

void NetObserverBase::onPeerMessage(uint32_t uid, std::string_view message) {
  Unpacker header(message.data(), message.size());
  const auto length = header.read<uint16_t>();
  // The length counts the whole message, its own two bytes included. It may be smaller than the
  // data, and then the rest is ignored: with 40 bytes and a length of 30, the last 10 are never
  // read.
  if (length > message.size()) {
    log(kLogError, "[tactics] lastmile packet length %u exceeded data length %u!", length,
        static_cast<unsigned>(message.size()));
    return;
  }
  const auto service = header.read<uint16_t>();
  const auto uri = header.read<uint16_t>();
  if (service != kTacticsService) {
    log(kLogDebug, "[tactics] lastmile packet server:%u type error!", service);
    return;
  }
  Unpacker unpacker(message.data(), length);
  // Skips only the length, so unmarshal starts at the service number. A uri that matches neither
  // message is passed over silently.
  unpacker.read<uint16_t>();
  if (uri == TacticsAudioStat::kMessageUri) readPeerAudioStat(uid, unpacker);
  if (uri == TacticsVideoStat::kMessageUri) logPeerVideoStat(uid, unpacker);
}

void NetObserverBase::readPeerAudioStat(uint32_t sender, Unpacker& unpacker) {
  TacticsAudioStat stat;
  stat.unmarshal(unpacker);
  // The hook must stay behind this check, as it is what keeps one member from reporting figures in
  // another's name.
  if (!isSound(unpacker, stat.uid, sender)) return;
  onPeerAudioStat(stat);
  const TacticsAudioQuality& quality = stat.quality;
  log(kLogDebug,
      "[tactics] audio peer uid %u seq %u codec:%u rPkCount %u sPkCount %u netType %u poorDevice %u"
      "             PkLst %u frameLst %u rtt %u jitter %u FEC %u:%u maxLst %u uQos %u dQos %u",
      stat.uid, stat.seq, stat.codec, stat.rPkCount, stat.sPkCount, stat.netType, stat.poorDevice,
      quality.PkLst, quality.frameLst, quality.rtt, quality.jitter, quality.FEC.frameCount,
      quality.FEC.frameInterleave, quality.maxLst, quality.uQos, quality.dQos);
}

// --- Grades

void NetObserverBase::reportNetworkQuality() {
  constexpr Grades kUnknown = {0, 0}, kDown = {6, 6};
  const auto tell = [this](uint32_t uid, Grades grades) {
    m_context.engineContext().eventNotifier().onNetworkQuality(uid, grades.tx, grades.rx);
  };
  // Uid 0 stands for the local user. The network is tested before the join, so a client that is
  // offline and not joined gets 6 and not 0. In both early cases the peers get no grade.
  if (m_context.getNetworkType() == kNetworkDisconnected) return tell(0, kDown);
  if (!m_context.isJoined()) return tell(0, kUnknown);
  tell(0, ownGrades());
  for (const auto& [uid, peer] : m_audioPeers) {
    // An entry under uid 0 is skipped, since its grade would be taken for the local user's.
    if (uid) tell(uid, peerGrades(peer));
  }
}

}  // namespace vocta::rtc::netob
