#include "call_engine/call_manager.h"

#include <chrono>
#include <thread>

#include "call_engine/encryption/packet_encryptor.h"
#include "call_engine/encryption/packet_observer_adapter.h"
#include "call_engine/links/link_messages.h"
#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/cache_manager.h"
#include "context/call_context.h"
#include "context/event_notifier.h"
#include "context/report_counters.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr int kDirectLinkMode = 3;
constexpr uint32_t kStateMs = 3000;
constexpr uint32_t kStreamSyncMs = 1000;
constexpr uint64_t kAudienceGraceMs = 10000;
constexpr auto kGoodByeInterval = std::chrono::milliseconds(80);

template <class Companion>
std::unique_ptr<Companion> create(const CallCompanions::Factory<Companion>& factory, CallContext& context) {
  return factory ? factory(context) : nullptr;
}

}  // namespace

CallManager::CallManager(CallContext& context, const CallCompanions& companions) : m_context(context) {
  if (context.isReported()) m_reporter = create(companions.reporter, context);
  connectSignals();
  if (context.state() == CallState::kCall) createCallServices(companions);
  buildMediaChains();
  m_vos = std::make_unique<VosController>(context, *this);
  const RtcParameters& parameters = context.parameters();
  if (parameters.session.channelProfile() == kChannelCommunication &&
      parameters.network.channelMode() == kDirectLinkMode) {
    m_directLink = create(companions.directLink, context);
  }
}

CallManager::~CallManager() {
  RtcParameters& parameters = m_context.parameters();
  parameters.audio.muteMe.setListener(nullptr);
  parameters.video.muteMe.setListener(nullptr);
  m_stats.reset();
  m_directLink.reset();
  // The links say good-bye to the servers, and tell us so.
  m_vos.reset();
}

void CallManager::connectSignals() {
  CallSignals& signals = m_context.signals();
  signals.videoEnabled.connect(this, [this](bool) {
    m_lastVideoStateReportMs = 0;
    sendPeerState();  // else the others see the last picture for up to three seconds more
  });
  signals.clientRoleChanged.connect(this, &CallManager::onClientRoleChanged);
  m_context.engineContext().networkMonitor().networkChanged.connect(this, &CallManager::onNetworkChanged);

  RtcParameters& parameters = m_context.parameters();
  parameters.audio.muteMe.setListener([this](bool muted) {
    muted ? announceMute(m_audioMuteNotice, PeerMuteAudio())
          : announceMute(m_audioMuteNotice, PeerUnmuteAudio());
  });
  parameters.video.muteMe.setListener([this](bool muted) {
    // The viewers of a broadcast missed pictures: the media engine begins anew with a key frame.
    MediaEngineControl* media = m_context.mediaEngine();
    if (media && !muted) media->muteLocalVideo(false);
    muted ? announceMute(m_videoMuteNotice, PeerMuteVideo())
          : announceMute(m_videoMuteNotice, PeerUnmuteVideo());
  });
}

// Creates the services that an echo test goes without.
void CallManager::createCallServices(const CallCompanions& companions) {
  const RtcParameters& parameters = m_context.parameters();
  const bool isLive = parameters.session.channelProfile() == kChannelLiveBroadcasting;
  if (parameters.session.resend()) {
    m_audioCache = std::make_unique<RexferCache>();
    if (isLive) m_videoCache = std::make_unique<VideoRexferCache>();
  }
  if (isLive) m_bitrateAdjuster = std::make_unique<BitrateAdjuster>(m_context);
  if (!m_context.isLiveAudience()) m_netObserver = create(companions.netObserver, m_context);

  if (IPacketObserver* observer = m_context.engineContext().packetObserver()) {
    m_packetHook = std::make_unique<PacketObserverAdapter>(*observer);
  } else if (auto encryptor = PacketEncryptor::create(m_context)) {
    m_context.signals().vocsResult.connect(this, [this, raw = encryptor.get()](const VocsResult&) {
      const ServerTime& server = m_context.session().serverTime;
      raw->setServerClock(static_cast<int64_t>(server.serverMs - server.receivedMs));
    });
    m_packetHook = std::move(encryptor);
  }
}

void CallManager::buildMediaChains() {
  if (INetObserver* observer = m_netObserver.get()) {
    m_outgoingAudio.add([observer](AudioLinkPacket& packet) { return observer->onOutgoingAudio(packet); });
    m_outgoingVideo.add([observer](VideoLinkPacket& packet) { return observer->onOutgoingVideo(packet); });
  }
  if (RexferCache* cache = m_audioCache.get()) {
    m_outgoingAudio.add([cache](AudioLinkPacket& packet) { return cache->onAudioPacket(packet); });
  }
  if (VideoRexferCache* cache = m_videoCache.get()) {
    m_outgoingVideo.add([cache](VideoLinkPacket& packet) { return cache->onVideoPacket(packet); });
  }
  if (IPeerManager* peers = m_context.peerManager()) {
    m_incomingAudio.add([peers](AudioLinkPacket& packet) { return peers->onAudioPacket(packet); });
    m_incomingVideo.add([peers](VideoLinkPacket& packet) { return peers->onVideoPacket(packet); });
  }
  m_incomingAudio.add([this](AudioLinkPacket& packet) {
    MediaEngineControl* media = m_context.mediaEngine();
    return media ? media->onAudioPacket(packet) : 0;
  });
  m_incomingVideo.add([this](VideoLinkPacket& packet) {
    MediaEngineControl* media = m_context.mediaEngine();
    return media ? media->onVideoPacket(packet) : 0;
  });
  if (INetObserver* observer = m_netObserver.get()) {
    m_incomingAudio.add([observer](AudioLinkPacket& packet) { return observer->onIncomingAudio(packet); });
    m_incomingVideo.add([observer](VideoLinkPacket& packet) { return observer->onIncomingVideo(packet); });
  }
}

// --- From the start to the end

int CallManager::join(const JoinChannelCommand& request) {
  startConnectionLostTimer();
  m_stats.reset();
  m_stats = std::make_unique<CallStats>(m_context, *this);
  rememberSession();
  log(kLogInfo, "[cm] emit join channel signal, size=%d",
      static_cast<int>(m_context.signals().joinChannel.size()));
  m_context.signals().joinChannel(request);
  m_context.previousSession() = {};
  return 0;
}

int CallManager::leave() {
  constexpr int kQuits = 4;
  log(kLogInfo, "[cm] emit leave channel signal");
  repeatLastStreamMessages();
  for (const DataStreamRegistry::StreamState& stream : m_context.engineContext().dataStreams().streams()) {
    sendStreamMessage(stream.id, stream.lastSequence + 1, {});
  }
  if (isAnnouncementAllowed()) {
    for (int i = 0; i < kQuits; ++i) {
      sendToPeers(PeerQuit(), true);
      std::this_thread::sleep_for(kGoodByeInterval);
    }
    if (m_context.parameters().session.compatibleMode()) sendByCompatibleRelay(PeerQuit());
  }
  m_context.signals().leaveChannel();
  m_stats.reset();
  if (!m_context.joinedMs())
    m_context.engineContext().cacheManager().document().__set_failedSid(m_context.session().sessionId);
  forgetSession();
  return 0;
}

int CallManager::startEchoTest() {
  m_context.signals().echoTestStarted();
  return 0;
}

int CallManager::stopEchoTest() {
  m_context.signals().leaveChannel();
  m_stats.reset();
  return 0;
}

// A session that is still in the cache file at the next join was cut off.
void CallManager::rememberSession() {
  CacheManager& cache = m_context.engineContext().cacheManager();
  CacheDocument& document = cache.document();
  if (!document.lastSid.empty()) {
    log(kLogError, "[cm] session '%s' was not terminated properly", document.lastSid.c_str());
  }
  if (!document.failedSid.empty()) {
    log(kLogWarning, "[cm] session '%s' was not joined successfully", document.failedSid.c_str());
  }
  m_context.previousSession().lastSid = document.lastSid;
  m_context.previousSession().failedSid = document.failedSid;
  document.__set_lastSid(m_context.session().sessionId);
  document.failedSid.clear();
  document.__isset.failedSid = false;
  cache.save();
}

void CallManager::forgetSession() {
  CacheManager& cache = m_context.engineContext().cacheManager();
  cache.document().lastSid.clear();
  cache.document().__isset.lastSid = false;
  cache.save();
}

int CallManager::requestClientRoleChange() {
  m_vos->sendToAll([](VosClient& link) { return link.sendClientRoleRequest(); });
  return 0;
}

// --- Links

void CallManager::onLinkStateChanged(int, int code) {
  const bool wasConnected = m_context.isJoined();
  const bool isConnected =
      code == 0 || (m_vos && m_vos->hasJoinedLink()) || (m_directLink && m_directLink->isUsable());
  m_context.setJoined(isConnected);
  if (!isConnected) {
    if (wasConnected) m_apartSinceMs = steadyMs();
    if (code != kErrorCanceled && wasConnected)
      m_context.engineContext().eventNotifier().onConnectionInterrupted();
    m_stateTimer.reset();
    m_streamSyncTimer.reset();
    startConnectionLostTimer();
    return;
  }
  m_lastVideoStateReportMs = 0;
  m_connectionLostTimer.reset();
  if (!wasConnected) repeatUnheardStreamMessages();
  startStreamSync();
  if (m_stateTimer) return;
  m_stateTimer =
      m_context.engineContext().networkEngine().createTimer([this] { onStateTimer(); }, kStateMs, true);
  // Until they hear of a third user, two on a direct path send that user nothing.
  if (m_directLink) sendPeerState();
}

void CallManager::onLinkJoined(int linkId) {
  m_context.session().connectionState = ConnectionState::kConnected;
  m_context.signals().linkJoined(linkId);
  m_context.engineContext().eventNotifier().onJoinChannelSuccess();
}

void CallManager::startConnectionLostTimer() {
  const int periodMs = m_context.parameters().network.connectionLostPeriod();
  if (m_connectionLostTimer || periodMs <= 0) return;
  m_connectionLostTimer = m_context.engineContext().networkEngine().createTimer(
      [this] { onConnectionLost(); }, static_cast<uint32_t>(periodMs), false);
  m_connectionLostTimer->restart(static_cast<uint32_t>(periodMs));
}

void CallManager::onConnectionLost() {
  m_connectionLostTimer.reset();
  ConnectionState& state = m_context.session().connectionState;
  if (state != ConnectionState::kAborted) state = ConnectionState::kLost;
  m_context.engineContext().eventNotifier().onConnectionLost();
}

void CallManager::updateRtt() { m_context.session().linkRttMs = m_vos->getMinRtt(); }

uint32_t CallManager::getJoinedLinkCount() const {
  return m_vos->getJoinedLinkCount() + (m_directLink && m_directLink->isUsable() ? 1 : 0);
}

int CallManager::setLinkCount(uint32_t count) {
  m_vos->setLinkCount(count);
  return 0;
}

int CallManager::shutDownLink(int linkId) { return m_vos->shutDownLink(linkId); }

void CallManager::onClientRoleChanged(int oldRole, int newRole) {
  if (oldRole == kRoleBroadcaster && newRole == kRoleAudience)
    m_audienceGraceEndMs = steadyMs() + kAudienceGraceMs;
}

void CallManager::onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType) {
  m_context.signals().networkChanged(ipv6OnlyChanged, oldType, newType);
  sendPeerState();
  const std::span<int32_t> counters = reportCounters();
  if (counter::kNetworkType < counters.size()) counters[counter::kNetworkType] = newType;
}

// --- Media

void CallManager::sendAudioPacket(AudioLinkPacket& packet) {
  if (packet.payload.empty() || m_context.parameters().audio.muteMe()) return;
  if (m_stats) m_stats->onAudioFrameSent(packet);
  packet.uid = 0;
  packet.length = static_cast<uint32_t>(packet.payload.size());
  int result = m_outgoingAudio.run(packet);
  if (!result && packet.kind) {
    result = m_vos->sendToAll([&](VosClient& link) { return link.sendAudioPacket(packet); });
  } else if (!result) {
    result = sendToPeers(audioMessage<VosAudioPacket>(packet, m_context.session()), false);
  }
  if (m_stats) m_stats->onAudioPacketSent(packet, result == 0);
}

void CallManager::sendVideoPacket(VideoLinkPacket& packet) {
  if (packet.payload.empty() || m_context.parameters().video.muteMe()) return;
  if (m_stats) m_stats->onVideoFrameSent(packet);
  int result = m_outgoingVideo.run(packet);
  if (!result && !(m_directLink && m_directLink->sendVideoPacket(packet))) {
    result = m_vos->sendToAll([&](VosClient& link) { return link.sendVideoPacket(packet); });
  }
  if (m_stats) m_stats->onVideoPacketSent(packet, result == 0);
}

void CallManager::sendVideoRexferRequest(uint32_t uid, uint32_t timeMs, const std::set<uint16_t>& seqs,
                                         uint8_t streamType) {
  m_vos->sendToAll(
      [&](VosClient& link) { return link.sendVideoRexferRequest(uid, timeMs, seqs, streamType); });
}

void CallManager::onAudioPacket(AudioLinkPacket& packet) {
  if (m_context.parameters().audio.mutePeers()) {
    // Its sender is still here, which nothing else may say in a large channel.
    if (IPeerManager* peers = m_context.peerManager()) peers->onAudioPacket(packet);
    return;
  }
  const uint64_t startMs = steadyMs();
  const size_t size = packet.payload.size();
  packet.length = static_cast<uint32_t>(size);
  const bool isConsumed = m_incomingAudio.run(packet) != 0;
  if (m_stats) m_stats->onAudioPacketReceived(size, isConsumed, steadyMs() - startMs);
}

void CallManager::onVideoPacket(VideoLinkPacket& packet) {
  if (m_context.parameters().video.mutePeers()) {
    if (IPeerManager* peers = m_context.peerManager()) peers->onVideoPacket(packet);
    return;
  }
  const uint64_t startMs = steadyMs();
  const size_t size = packet.payload.size();
  packet.length = static_cast<uint32_t>(size);
  const bool isConsumed = m_incomingVideo.run(packet) != 0;
  if (m_stats) m_stats->onVideoPacketReceived(size, packet.flags, isConsumed, steadyMs() - startMs);
}

// --- Data streams

int CallManager::sendStreamMessage(uint16_t streamId, uint32_t sequence, const std::string& data) {
  if (!m_streamCache) m_streamCache = std::make_unique<StreamRexferCache>();
  startStreamSync();
  StreamLinkPacket packet;
  packet.streamId = streamId;
  packet.streamSeq = sequence;
  packet.createTimeMs = steadyMs();
  packet.sendTimeMs = static_cast<uint32_t>(packet.createTimeMs);
  packet.length = static_cast<uint32_t>(data.size());
  packet.payload = data;
  m_streamCache->onStreamPacket(packet);
  if (sequence == 2) repeatFirstStreamMessage(streamId);
  sendStreamPacket(packet);
  return 0;
}

void CallManager::sendStreamPacket(const StreamLinkPacket& packet) {
  if (m_directLink && m_directLink->sendStreamMessage(packet)) return;
  m_vos->sendToAll([&](VosClient& link) { return link.sendStreamMessage(packet); });
}

// Users who don't know of a stream yet can't ask for its first message. So while that is new, it goes out
// again ahead of what follows it, be that the second message or a synchronisation.
void CallManager::repeatFirstStreamMessage(uint16_t streamId) {
  const StreamLinkPacket* first = m_streamCache->find(streamId, 1);
  if (first && steadyMs() - first->createTimeMs < 2 * kStreamSyncMs) sendStreamPacket(*first);
}

// What was written before the join, or while the call was interrupted, has reached nobody. Users who don't
// know of a stream can't ask for its messages.
void CallManager::repeatUnheardStreamMessages() {
  if (!m_streamCache) return;
  for (const StreamLinkPacket& packet : m_streamCache->writtenSince(m_apartSinceMs))
    sendStreamMessage(packet.streamId, packet.streamSeq, packet.payload);
}

// Once this user has left, nobody can ask for a message that was lost, or that the good-bye has overtaken.
// Older ones were asked for after a synchronisation, and the answers have gone.
void CallManager::repeatLastStreamMessages() {
  constexpr int kRepeats = 2;
  if (!m_streamCache || !m_context.isJoined()) return;
  const std::vector<StreamLinkPacket> packets = m_streamCache->writtenSince(steadyMs() - 2 * kStreamSyncMs);
  for (int i = 0; i < kRepeats && !packets.empty(); ++i) {
    for (const StreamLinkPacket& packet : packets) sendStreamPacket(packet);
    std::this_thread::sleep_for(kGoodByeInterval);
  }
}

// The streams are synchronised from the first message on, and again after each interruption.
void CallManager::startStreamSync() {
  if (!m_streamCache || m_streamSyncTimer) return;
  m_streamSyncTimer = m_context.engineContext().networkEngine().createTimer([this] { onStreamSyncTimer(); },
                                                                            kStreamSyncMs, true);
}

void CallManager::onStreamSyncTimer() {
  for (const DataStreamRegistry::StreamState& stream : m_context.engineContext().dataStreams().nextSync()) {
    repeatFirstStreamMessage(stream.id);
    if (m_directLink && m_directLink->sendStreamSync(stream.id, stream.syncCount, stream.lastSequence))
      continue;
    m_vos->sendToAll([&](VosClient& link) {
      return link.sendStreamSync(stream.id, stream.syncCount, stream.lastSequence);
    });
  }
}

int CallManager::sendStreamResendRequest(const std::string& packed) {
  if (m_directLink && m_directLink->sendStreamResendRequest(packed)) return 0;
  m_vos->sendToAll([&](VosClient& link) { return link.sendPacked(packed); });
  return 0;
}

void CallManager::onStreamMessage(StreamLinkPacket& packet) {
  IPeerManager* peers = m_context.peerManager();
  if (peers && peers->onStreamMessage(packet)) return;
  m_context.engineContext().eventNotifier().onStreamMessage(packet.uid, packet.streamId,
                                                            packet.payload.data(), packet.payload.size());
}

void CallManager::onStreamMessageResend(StreamLinkPacket& packet) {
  IPeerManager* peers = m_context.peerManager();
  if (peers && peers->onStreamMessageResend(packet)) return;
  m_context.engineContext().eventNotifier().onStreamMessage(packet.uid, packet.streamId,
                                                            packet.payload.data(), packet.payload.size());
}

// --- Reports

std::optional<uint32_t> CallManager::cpuFigure() const {
  return m_stats ? std::optional(m_stats->cpuFigure()) : std::nullopt;
}

std::span<int32_t> CallManager::reportCounters() {
  return m_reporter ? m_reporter->counters() : std::span<int32_t>();
}

int CallManager::reportWebAgentVideoStats(const WebAgentVideoStats& stats) {
  return m_reporter ? m_reporter->reportWebAgentVideoStats(stats) : -kErrorNotInitialized;
}

void CallManager::onRemoteAudioStat(const RemoteAudioStat& stat) {
  if (m_stats) m_stats->onRemoteAudioStat(stat);
}

void CallManager::onVideoCodecStat(const VideoStatsReport& report) {
  if (m_stats) m_stats->onVideoCodecStat(report);
}

void CallManager::countPeerBytesSent(size_t bytes) {
  if (m_stats) m_stats->countPeerBytesSent(bytes);
}

void CallManager::countPeerBytesReceived(size_t bytes) {
  if (m_stats) m_stats->countPeerBytesReceived(bytes);
}

}  // namespace vocta::rtc
