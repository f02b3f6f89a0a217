#include "call_engine/links/vos_controller.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "call_engine/call_manager.h"
#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/video_stats_report.h"
#include "network/network_engine.h"
#include "network/network_monitor.h"

namespace vocta::rtc {
namespace {

constexpr int kJoinTries = 3;
constexpr uint32_t kRetryMs = 1000;
constexpr uint32_t kJoinTimeoutMs = 2000;
constexpr uint64_t kSilentMs = 100;

LinkServerAddress wireAddress(const SocketAddress& server) {
  LinkServerAddress address;
  if (server.family() == AF_INET) std::memcpy(&address.ip, &server.v4().sin_addr, sizeof address.ip);
  address.port = {static_cast<uint8_t>(server.port() >> 8), static_cast<uint8_t>(server.port())};
  return address;
}

}  // namespace

VosController::VosController(CallContext& context, CallManager& manager)
    : m_context(context),
      m_manager(manager),
      m_directory(context, {.joinChannel = &context.signals().joinChannel,
                            .serversNeeded = &context.signals().networkDown,
                            .result = &context.signals().vocsResult,
                            .vosListRequest = &context.signals().echoTestStarted,
                            .networkChanged = &context.signals().networkChanged}) {
  CallSignals& signals = context.signals();
  signals.vocsResult.connect(this, &VosController::onDirectoryAnswer);
  signals.vosLoginResult.connect(this, &VosController::onLinkState);
  signals.networkChanged.connect(this, &VosController::onNetworkChanged);
  signals.peerAudioTransportStats.connect(this, [this](uint32_t uid, const PeerNetStat& stat) {
    sendNetStat<VosPeerAudioNetStat>('A', uid, stat);
  });
  signals.peerVideoTransportStats.connect(this, [this](uint32_t uid, const PeerNetStat& stat) {
    sendNetStat<VosPeerVideoNetStat>('V', uid, stat);
  });
  signals.audioStats.connect(this, &VosController::sendAudioReport);
  signals.videoStats.connect(
      this, [this](const std::shared_ptr<VideoStatsReport>& report) { sendVideoLinkValues(*report); });
  context.engineContext().networkMonitor().nat64PrefixLearned.connect(this,
                                                                      &VosController::onNat64PrefixLearned);
}

// --- Links

void VosController::setLinkCount(uint32_t count) {
  m_linkLimit = count;
  reinitializeVoses();
  joinAll(true);
}

int VosController::shutDownLink(int linkId) {
  const auto link =
      std::find_if(m_links.begin(), m_links.end(), [&](const auto& each) { return each->id() == linkId; });
  if (link == m_links.end()) {
    log(kLogWarning, "[vos] cannot find vos %d to shut down", linkId);
    return -kErrorInvalidArgument;
  }
  log(kLogInfo, "[vos] shut down vos %d", linkId);
  dropLink(link);
  m_linkLimit = std::min(m_linkLimit, m_links.size());
  return 0;
}

uint32_t VosController::getJoinedLinkCount() const {
  return static_cast<uint32_t>(
      std::count_if(m_links.begin(), m_links.end(), [](const auto& link) { return link->isJoined(); }));
}

uint16_t VosController::getMinRtt() const {
  uint16_t smallest = 0;
  for (const auto& link : m_links) {
    const uint16_t rtt = link->isJoined() ? link->qos().rtt() : 0;
    if (rtt && (!smallest || rtt < smallest)) smallest = rtt;
  }
  return smallest;
}

// Links that carry nothing go first, and the newest before the older ones.
void VosController::reinitializeVoses() {
  while (m_links.size() < m_linkLimit) {
    m_links.push_back(std::make_unique<VosClient>(m_context, m_manager, freeId()));
  }
  while (m_links.size() > m_linkLimit) {
    const auto idle =
        std::find_if(m_links.rbegin(), m_links.rend(), [](const auto& link) { return !link->isJoined(); });
    const auto surplus = idle == m_links.rend() ? std::prev(m_links.end()) : std::prev(idle.base());
    log(kLogInfo, "[vos] shut down vos %d", (*surplus)->id());
    dropLink(surplus);
  }
}

// A link that ends says good-bye, and whoever hears it looks at the links that are left.
void VosController::dropLink(Links::iterator link) {
  const std::unique_ptr<VosClient> dropped = std::move(*link);
  m_links.erase(link);
  m_refused.erase(dropped.get());
  if (m_servers.isInUse(dropped->server())) {
    m_servers.reportFailure(dropped->server(), VosServerList::kReleased);
  }
}

void VosController::dropAllLinks() {
  const Links dropped = std::exchange(m_links, {});
  m_refused.clear();
  m_servers.clear();
}

int VosController::freeId() const {
  int id = 0;
  while (std::any_of(m_links.begin(), m_links.end(), [&](const auto& link) { return link->id() == id; }))
    ++id;
  return id;
}

VosController::Links::iterator VosController::findLink(const VosClient* link) {
  return std::find_if(m_links.begin(), m_links.end(), [&](const auto& each) { return each.get() == link; });
}

int VosController::joinVos(VosClient& link, bool reportWhenNone) {
  constexpr int kAlreadyJoining = -19;
  if (link.isJoined() || m_servers.isInUse(link.server())) return kAlreadyJoining;
  SocketAddress server;
  std::string ticket;
  if (!m_servers.select(!isIpv6Only(), server, ticket)) {
    if (reportWhenNone) m_context.signals().networkDown();
    return -kErrorCanceled;
  }
  link.join(server, ticket, kJoinTries);
  startRetryTimer();
  return 0;
}

void VosController::joinAll(bool reportWhenNone) {
  // Asking for servers may bring some at once, and with them other links.
  std::vector<const VosClient*> links;
  for (const auto& link : m_links) links.push_back(link.get());
  for (const VosClient* each : links) {
    if (const auto link = findLink(each); link != m_links.end()) joinVos(**link, reportWhenNone);
  }
}

void VosController::startRetryTimer() {
  if (m_retryTimer) return;
  m_retryTimer =
      m_context.engineContext().networkEngine().createTimer([this] { onRetryTimer(); }, kRetryMs, true);
}

bool VosController::isIpv6Only() const {
  return m_context.engineContext().networkMonitor().info().isIpv6Only();
}

// --- Events

void VosController::onDirectoryAnswer(const VocsResult& result) {
  if (result.error || result.servers.empty()) return;
  CallSession& session = m_context.session();
  if (!session.channelId) session.channelId = result.cid;
  if (!session.uid) session.uid = result.uid;
  m_servers.add(result.servers);
  reinitializeVoses();
  joinAll(false);
}

void VosController::onLinkState(const VosLoginResult& state) {
  const auto link = findLink(state.link);
  if (link == m_links.end()) return;
  switch (state.code) {
    case kErrorNone:
      m_refused.erase(state.link);
      m_manager.onLinkJoined(state.link->id());
      return;
    case kErrorOpenChannelRejected:
    case kErrorLoginRefused:
      log(kLogError, "[ch%d] join vos failed, err %d - %s", state.link->id(), state.serverCode,
          state.link->server().text().c_str());
      m_refused.insert(state.link);
      startRetryTimer();
      m_retryTimer->restart(kRetryMs);
      return;
    case kErrorChannelKeyExpired:
      // The ticket has expired. The directory gives a new one for a new channel key.
      m_servers.reportFailure(state.link->server(), VosServerList::kJoinFailed);
      return;
    case kErrorOpenChannelTimedOut:
      retry(state.link);
      return;
  }
}

void VosController::onRetryTimer() {
  std::vector<const VosClient*> late;
  bool allJoined = true;
  for (const auto& link : m_links) {
    if (link->isJoined()) continue;
    allJoined = false;
    if (m_refused.erase(link.get())) {
      late.push_back(link.get());
    } else if (m_servers.checkJoinTimeout(link->server(), kJoinTimeoutMs)) {
      log(kLogError, "[ch%d] join vos timeout: %s", link->id(), link->server().text().c_str());
      late.push_back(link.get());
    }
  }
  if (allJoined) {
    m_retryTimer.reset();
    return;
  }
  for (const VosClient* link : late) retry(link);
}

// Tries the link's own server as long as it has tries left, and then the next server.
void VosController::retry(const VosClient* lost) {
  startRetryTimer();
  reinitializeVoses();
  const auto found = findLink(lost);
  if (found == m_links.end()) return;
  VosClient& link = **found;
  const int result = link.login();
  switch (result) {
    case kSendUnreachable:
    case kSendNoBuffers:
      log(kLogError, "[vos] network is down, err=%d", -result);
      m_servers.reportFailure(link.server(), VosServerList::kNetworkDown);
      m_context.signals().networkDown();
      return;
    case -kErrorCanceled:
    case -kErrorInvalidArgument:
      log(kLogError, "[vos] failed to join vos %s", link.server().text().c_str());
      m_servers.reportFailure(link.server(), VosServerList::kJoinFailed);
      joinVos(link, true);
      return;
    default:
      // The login was sent, or is worth another try at the next time-out.
      return;
  }
}

void VosController::onNetworkChanged(bool ipv6OnlyChanged, int oldType, int newType) {
  const uint64_t now = steadyMs();
  const bool isSilent = std::any_of(m_links.begin(), m_links.end(), [&](const auto& link) {
    const uint64_t elapsedMs = now - link->lastReceiveMs();
    log(kLogInfo, "[ch%d] elapsed since last rx: %d", link->id(), static_cast<int>(elapsedMs));
    return elapsedMs > kSilentMs;
  });
  const bool isOtherKind = oldType != newType && !(isCellular(oldType) && isCellular(newType));
  if (ipv6OnlyChanged || isOtherKind || isSilent) {
    dropAllLinks();
  } else if (m_context.parameters().network.channelMode()) {
    reinitializeVoses();
  }
}

void VosController::onNat64PrefixLearned() {
  dropAllLinks();
  m_directory.reset();
}

// --- Statistics for the servers

template <class Message>
void VosController::sendNetStat(char medium, uint32_t uid, const PeerNetStat& stat) {
  if (m_links.empty()) return;
  log(kLogPeer, "[%c] peer uid:%u n.delay:%u n.j95:%u n.j100:%u n.lost:%u,%u,%u n.b/w:%u", medium, uid,
      stat.delay, stat.jitter95, stat.jitter100, stat.lossOver400Ms, stat.lossOver800Ms, stat.loss,
      stat.bitrateKbps);
  Message message;
  message.cid = m_context.session().channelId;
  message.uid = m_context.session().uid;
  message.user = uid;
  for (const auto& link : m_links) message.links.push_back(wireAddress(link->server()));
  message.stat = stat;
  sendToAll([&](VosClient& link) { return link.sendEnveloped(message); });
}

void VosController::sendAudioReport(const VosAudioReceiveReport& report) {
  sendToAll([&](VosClient& link) { return link.sendPacket(report); });
}

void VosController::sendVideoLinkValues(const VideoStatsReport& report) {
  IPeerManager* peers = m_context.peerManager();
  if (!peers) return;
  for (const VideoStatsReport::Remote& remote : report.remotes) {
    peers->updatePeerVideoInfo({remote.uid, static_cast<uint16_t>(remote.receivedFrameRate), remote.width,
                                remote.height, static_cast<uint32_t>(remote.raw.bytes)});
    VosPeerLinkQuality message;
    message.cid = m_context.session().channelId;
    message.uid = m_context.session().uid;
    message.user = remote.uid;
    message.localVideoValue = static_cast<uint8_t>(report.sentFrameRate);
    message.linkValue = peers->getPeerLinkValue(remote.uid);
    sendToAll([&](VosClient& link) { return link.sendPacket(message); });
  }
}

}  // namespace vocta::rtc
