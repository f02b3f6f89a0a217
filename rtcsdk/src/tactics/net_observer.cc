#include "tactics/net_observer.h"

#include <algorithm>

#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "common/version.h"
#include "network/network_info.h"
#include "protocol/peer_messages.h"

namespace vocta::rtc::netob {
namespace {

constexpr int32_t kDefaultBadLoss = 40;
constexpr uint32_t kUnknownLoss = 101;
constexpr int32_t kLeastPlayoutDelayMs = 100;
constexpr uint64_t kTwoTicksMs = 4000;  // a peer that says nothing for so long has nothing to complain of

std::optional<TacticsRule> firstRule(const RuleTable& table, const char* mode, auto matches) {
  const auto row = std::ranges::find_if(table, matches);
  if (row == table.end()) return std::nullopt;
  TacticsRule rule = *row;
  rule.mode = mode;
  return rule;
}

// Returns the only way of sending that a browser can hear.
TacticsRule webRule(TacticsRule query) {
  query.codec = "OPUS";
  query.frame_count = 1;
  query.frame_interleave = 0;
  query.min_jitter = kLeastPlayoutDelayMs;
  query.mode = "webModePeer";
  return query;
}

}  // namespace

int lossToQuality(uint32_t loss) {
  constexpr uint32_t kHighestLosses[] = {10, 20, 30, 50, 100};  // of grade 1, 2, ...
  const auto band = std::ranges::lower_bound(kHighestLosses, loss);
  return band == std::end(kHighestLosses) ? 0 : static_cast<int>(band - kHighestLosses) + 1;
}

NetObserver::NetObserver(CallContext& context) : NetObserverBase(context, kDefaultBadLoss) {
  constexpr VideoSettings kNominal = {.width = 640, .height = 360, .bitrateKbps = 600, .frameRate = 15};
  log(kLogDebug, "[tactics] version:%s maxBitrate:%d %dX%d %d fps", kSdkVersion, kNominal.bitrateKbps,
      kNominal.height, kNominal.width, kNominal.frameRate);
}

NetObserver::~NetObserver() {
  // With a preview or a device manager the media engine stays, and would repeat frames in the next call, too.
  MediaEngineControl* media = m_context.mediaEngine();
  if (media && m_holdUntilMs) media->setAudioCodec({.framesPerPacket = 1, .interleavesPerPacket = 0});
  log(kLogDebug, "[tactics] NetObserver dtor........");
}

void NetObserver::onJoinChannel(const JoinChannelCommand&) {
  VideoSettings profile;
  m_context.getVideoProfile(profile);
  reportJoin(profile);
}

// --- Losses and grades

void NetObserver::onLinkQos(uint32_t linkId, const LinkQuality& quality) {
  LinkStats& link = m_linkStats[linkId];
  link.addSample(static_cast<uint32_t>(quality.txLoss), static_cast<uint32_t>(quality.rxLoss), quality.rttMs);
  log(kLogDebug,
      "[tactics] add audio link qos:%u tx:%u rx:%u rtt:%u avg_tx:%u avg_rx:%u avg_rtt:%u size:%u ts:%llu",
      linkId, quality.txLoss, quality.rxLoss, quality.rttMs, link.avgTxLoss(), link.avgRxLoss(),
      link.avgRtt(), static_cast<unsigned>(link.txLoss().size()),
      static_cast<unsigned long long>(steadyMs()));
  updateDualLink(linkId);
  reconsider();
}

// Returns the losses of the worst link that is still heard.
NetObserver::Losses NetObserver::ownLosses() const {
  constexpr uint64_t kSilenceMs = 20'000;
  std::optional<Losses> worst;
  for (const auto& [id, link] : m_linkStats) {
    if (!link.wasHeardWithin(kSilenceMs)) continue;
    const Losses before = worst.value_or(Losses());
    worst = {.up = std::max(before.up, link.avgTxLoss()), .down = std::max(before.down, link.avgRxLoss())};
  }
  return worst.value_or(Losses{kUnknownLoss, kUnknownLoss});
}

int32_t NetObserver::peerDownQos(uint32_t uid) const {
  const auto peer = uid ? m_audioPeers.find(uid) : m_audioPeers.begin();
  if (peer == m_audioPeers.end() || peer->second.told.down >= kUnknownLoss) return -1;
  return static_cast<int32_t>(peer->second.told.down);
}

// We are no peer of ours, so the sum is one less than the loss: nothing is sent on a clean uplink. Nothing is
// sent, either, while no link has been measured lately, as in the moment after each login: the others would
// take that for the worst loss, and repeat their frames for the rest of the call.
int32_t NetObserver::wantedCopies(uint32_t uplinkLoss) const {
  if (uplinkLoss == kUnknownLoss) return 0;
  return (peerDownQos(m_context.session().uid) + static_cast<int32_t>(uplinkLoss)) % 30 + 1;
}

NetObserver::Grades NetObserver::ownGrades() const {
  const Losses losses = ownLosses();
  return {lossToQuality(losses.up), lossToQuality(losses.down)};
}

NetObserver::Grades NetObserver::peerGrades(const AudioPeerStats& peer) const {
  const Losses losses = peer.toldAtMs && steadyMs() - *peer.toldAtMs <= kTwoTicksMs ? peer.told : Losses();
  return {lossToQuality(losses.up), lossToQuality(losses.down)};
}

// --- The choice of a rule

void NetObserver::onPeerAudioStat(const TacticsAudioStat& stat) {
  AudioPeerStats& peer = m_audioPeers[stat.uid];
  peer.told = {.up = stat.quality.uQos, .down = stat.quality.dQos};
  peer.toldAtMs = steadyMs();
  peer.networkType = static_cast<int32_t>(stat.netType);
  if (stat.poorDevice && !std::exchange(m_peerPoorDevice, true)) {
    log(kLogInfo, "[tactics] peer uid:%u device", stat.uid);
    reportText("peer device for uid" + std::to_string(stat.uid));
  }
  if (isHeld(stat)) return;

  // The loss counts as at least the lower bound of the rule in force, so that the tactics go back by only one
  // band after each hold.
  const uint32_t loss = std::max({stat.quality.PkLst, stat.quality.frameLst, ownLosses().up,
                                  static_cast<uint32_t>(peerDownQos(stat.uid)), m_currentRule.lost_3rd_min});
  choose(loss, describeCall());
}

// The rule in force stays for its time, unless it is for another network or the peer misses too many frames.
bool NetObserver::isHeld(const TacticsAudioStat& stat) const {
  const char* peerNetwork = networkTypeName(slowestPeerNetwork());
  return steadyMs() < m_holdUntilMs && m_currentRule.peer_net_type.find(peerNetwork) != std::string::npos &&
         stat.quality.frameLst < m_currentRule.lost_3rd_max;
}

// When nobody complains any more, the rule goes back by one band after each hold. One for a network that this
// client has left goes at once.
void NetObserver::reconsider() {
  if (!m_holdUntilMs) return;
  const bool hasMoved = m_context.getNetworkType() != m_networkAtChoice;
  if (!hasMoved && steadyMs() < *m_holdUntilMs + kTwoTicksMs) return;
  choose(std::max(ownLosses().up, m_currentRule.lost_3rd_min), describeCall());
}

TacticsRule NetObserver::describeCall() const {
  return {.verdon = m_context.engineContext().appId(),
          .version = kSdkVersion,
          .local_net_type = networkTypeName(m_context.getNetworkType()),
          .peer_net_type = networkTypeName(slowestPeerNetwork())};
}

// Peers tell their network also when they have nothing to complain of.
void NetObserver::onPeerState(uint32_t uid, const PeerStateMessage& state) {
  if (const auto peer = m_audioPeers.find(uid); peer != m_audioPeers.end())
    peer->second.networkType = state.networkType;
}

// Returns the slowest network of the peers that have ever complained: two on different ones would otherwise
// take turns with their rules, and so would one that complains now and then with its silence.
int32_t NetObserver::slowestPeerNetwork() const {
  const auto speed = [](int32_t type) { return isCellular(type) ? type : INT32_MAX; };
  std::optional<int32_t> slowest;
  for (const auto& [uid, peer] : m_audioPeers) {
    if (!peer.toldAtMs) continue;
    if (!slowest || speed(peer.networkType) < speed(*slowest)) slowest = peer.networkType;
  }
  return slowest.value_or(kNetworkWifi);
}

// A rule for this application and version comes before one for this application, and that before one for all.
void NetObserver::choose(uint32_t loss, TacticsRule query) {
  std::optional<TacticsRule> rule = matchRule(loss, query);
  for (std::string* given : {&query.version, &query.verdon}) {
    if (rule) break;
    *given = "default";
    rule = matchRule(loss, query);
  }
  if (!rule) return;
  if (!rule->sendsLike(m_currentRule)) apply(*rule, loss);
  m_holdUntilMs = steadyMs() + rule->silence_duration * 1000;
  m_networkAtChoice = m_context.getNetworkType();
  m_currentRule = std::move(*rule);
}

std::optional<TacticsRule> NetObserver::matchRule(uint32_t loss, const TacticsRule& query) const {
  constexpr size_t kMaxAudioPeers = 5;
  const auto coversLoss = [clamped = std::clamp(loss, 1u, 99u)](const TacticsRule& row) {
    return row.coversLoss(clamped);
  };
  const auto matches = [&](const TacticsRule& row) { return coversLoss(row) && row.coversSituation(query); };
  if (m_webPeer) return webRule(query);
  if (m_localPoorDevice) return firstRule(m_config.poorDeviceRules, "poorDeviceLocal", coversLoss);
  if (m_peerPoorDevice) return firstRule(m_config.poorDeviceRules, "poorDevicePeer", coversLoss);
  if (m_sendingVideo) return firstRule(m_config.videoRules, "sendVideoMode", matches);
  if (m_videoStatReceived) return firstRule(m_config.videoRules, "recvVideoMode", matches);
  // A rule from before the call grew goes on following the losses, or it would stay for good.
  if (peerCount() > kMaxAudioPeers && !m_holdUntilMs) return std::nullopt;
  return firstRule(m_config.audioRules, "audioMode", matches);
}

void NetObserver::apply(const TacticsRule& rule, uint32_t loss) const {
  const AudioCodecSettings settings = {.codecName = rule.codec,
                                       .framesPerPacket = rule.frame_count,
                                       .interleavesPerPacket = rule.frame_interleave,
                                       .minPlayoutDelayMs = std::max(rule.min_jitter, kLeastPlayoutDelayMs)};
  MediaEngineControl* media = m_context.mediaEngine();
  const int result = media ? media->setAudioCodec(settings) : -kErrorNotInitialized;
  log(kLogDebug,
      "[tactics] choose version:%s localType:%s peerTyep:%s lostrate:%u framecount/interleave:%u/%u codec:%s "
      "duration:%u jitter:%u ext:%s success:%d",
      m_config.configVersion.c_str(), rule.local_net_type.c_str(), rule.peer_net_type.c_str(), loss,
      rule.frame_count, rule.frame_interleave, rule.codec.c_str(), rule.silence_duration, rule.min_jitter,
      rule.mode.c_str(), result);
}

// --- The second link

void NetObserver::updateDualLink(uint32_t linkId) {
  if (!m_context.callManager()) return;
  if (m_dualLinkOn) {
    // Also once there is video, which would go out twice for the rest of the call.
    if (canCloseDualLink(linkId)) closeOtherLinks(linkId);
  } else if (!hasVideo() && m_config.allowDualLink && canOpenDualLink()) {
    openDualLink();
  }
}

bool NetObserver::canOpenDualLink() const {
  if (m_linkStats.size() != 1) {
    log(kLogDebug, "[tactics] set dual linkd error 6");
    return false;
  }
  const LinkStats& link = m_linkStats.begin()->second;
  const auto limit = static_cast<uint32_t>(m_config.badDUalLink);
  return link.isRxLossBad(limit) || link.isTxLossBad(limit);
}

bool NetObserver::canCloseDualLink(uint32_t linkId) const {
  const LinkStats& link = m_linkStats.at(linkId);
  const auto limit = static_cast<uint32_t>(m_config.goodDaulLink);
  return m_linkStats.size() >= 2 && link.isRxLossGood(limit) && link.isTxLossGood(limit);
}

void NetObserver::openDualLink() {
  m_context.callManager()->setLinkCount(2);
  reportText("open audio dual stream");
  log(kLogDebug, "[tactics] open audio dual stream avg_rtt");
  m_dualLinkOn = true;
}

// Runs inside the receive call of the link that is kept.
void NetObserver::closeOtherLinks(uint32_t keptId) {
  for (const auto& [id, link] : m_linkStats) {
    if (id == keptId) continue;
    const std::string text = "close audio link for id:" + std::to_string(static_cast<int>(id));
    log(kLogDebug, "[tactics] dual %s avg_rtt", text.c_str());
    reportText(text);
    m_context.callManager()->shutDownLink(static_cast<int>(id));
  }
  std::erase_if(m_linkStats, [keptId](const auto& link) { return link.first != keptId; });
  m_dualLinkOn = false;
}

}  // namespace vocta::rtc::netob
