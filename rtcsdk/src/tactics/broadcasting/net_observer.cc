#include "tactics/broadcasting/net_observer.h"

#include <algorithm>

#include "common/clock.h"
#include "common/log.h"
#include "common/version.h"

namespace vocta::rtc::netob::broadcasting {
namespace {

constexpr int32_t kDefaultBadLoss = 30;

int grade(uint32_t loss) {
  constexpr uint32_t kHighestLosses[] = {5, 10, 15, 20};  // of grade 1, 2, ...
  return static_cast<int>(std::ranges::lower_bound(kHighestLosses, loss) - kHighestLosses) + 1;
}

}  // namespace

void NetObserver::SentPackets::add(const LinkPacket& packet) {
  const auto length = static_cast<uint16_t>(packet.payload.size());
  m_bytes = m_bytes + length - std::exchange(m_lengths[packet.seq], length);
}

uint32_t NetObserver::SentPackets::takeKbps() {
  std::ranges::fill(m_lengths, 0);
  return std::exchange(m_bytes, 0) * 4 / 1000;
}

NetObserver::NetObserver(CallContext& context) : NetObserverBase(context, kDefaultBadLoss) {
  context.signals().videoProfileApplied.connect(this, &NetObserver::onVideoProfileApplied);
}

// With a preview, the media engine outlives the broadcast.
NetObserver::~NetObserver() {
  if (m_frameRate.resolutionClass()) {
    VideoSettings profile;
    m_context.getVideoProfile(profile);
    setVideoSettings({.autoResize = 1});
    setVideoSettings({.frameRate = profile.frameRate});
  }
  log(kLogDebug, "[tactics] NetObserver disconstructor........");
}

int NetObserver::onOutgoingAudio(AudioLinkPacket& packet) {
  m_audioOut.add(packet);
  return NetObserverBase::onOutgoingAudio(packet);
}

int NetObserver::onOutgoingVideo(VideoLinkPacket& packet) {
  m_videoOut.add(packet);
  return NetObserverBase::onOutgoingVideo(packet);
}

uint32_t NetObserver::codecId() const {
  if (m_currentRule.codec == "HEAAC") return 79;
  if (m_currentRule.codec == "HWAAC") return 77;
  return tacticsCodecId(m_currentRule.codec);
}

void NetObserver::onJoinChannel(const JoinChannelCommand&) {
  VideoSettings profile;
  m_context.getVideoProfile(profile);
  m_frameRate = FrameRateControl(profile);
  const bool needHandle = m_frameRate.resolutionClass();
  if (needHandle) {
    setVideoSettings({.autoResize = 0});
    setVideoSettings({.frameRate = m_frameRate.frameRate()});
  }
  reportJoin(profile);
  log(kLogInfo, "[tactics] version:%s maxBitrate:%d %dX%d %d fps needHandle:%s", kSdkVersion,
      profile.bitrateKbps, profile.width, profile.height, profile.frameRate, needHandle ? "1" : "0");
}

void NetObserver::onVideoProfileApplied(const VideoSettings& profile) {
  m_frameRate.begin(profile, steadyMs());
  if (m_frameRate.resolutionClass()) setVideoSettings({.frameRate = m_frameRate.frameRate()});
}

// --- Losses and grades

void NetObserver::onLinkQos(uint32_t linkId, const LinkQuality& quality) {
  const auto add = [&](LinkStats& link, int txLoss, int rxLoss) {
    link.addSample(static_cast<uint32_t>(txLoss), static_cast<uint32_t>(rxLoss), quality.rttMs);
  };
  LinkStats& audioLink = m_linkStats.try_emplace(linkId, LinkStats::Expiry::kByOldest).first->second;
  add(audioLink, quality.audioTxLoss, quality.audioRxLoss);
  add(m_videoLinkStats, quality.videoTxLoss, quality.videoRxLoss);
}

// Returns the worst of the newest audio samples.
NetObserver::Losses NetObserver::ownLosses() const {
  Losses worst;
  for (const auto& [id, link] : m_linkStats) {
    worst.up = std::max(worst.up, link.txLoss().newest());
    worst.down = std::max(worst.down, link.rxLoss().newest());
  }
  return worst;
}

NetObserver::Grades NetObserver::ownGrades() const {
  const Losses losses = ownLosses();
  return {grade(losses.up), grade(losses.down)};
}

// All peers get the same grades, which say how our own video fares.
NetObserver::Grades NetObserver::peerGrades(const AudioPeerStats&) const {
  return {
      .tx = std::max(grade(m_videoLinkStats.txLoss().newest()), m_frameRate.bandwidthGrade(m_videoLinkStats)),
      .rx = grade(m_videoLinkStats.rxLoss().newest())};
}

// --- The frame rate

void NetObserver::onVideoStat(const std::shared_ptr<VideoStatsReport>& report) {
  NetObserverBase::onVideoStat(report);
  const uint32_t videoKbps = m_videoOut.takeKbps();
  logVideoStat(*report, videoKbps);
  const auto estimateKbps = static_cast<uint32_t>(report->raw.targetKbps);
  m_videoLinkStats.addBandwidthSample(std::max(estimateKbps, report->sentKbps));
  if (videoKbps) {
    handleVideoBandwidth(estimateKbps);
  } else {
    m_frameRate.pause();
  }
}

// "refex", the rate of what was sent again, is always 0: those packets don't pass the hooks.
void NetObserver::logVideoStat(const VideoStatsReport& report, uint32_t videoKbps) {
  const LinkStats audioLink = m_linkStats.empty() ? LinkStats() : m_linkStats.begin()->second;
  log(kLogDebug,
      "[tactics] onVideoStat for m_iLastBwe:%u video(up/down):%u/%u, audio(up/down):%u/%u sent_rate:%u "
      "sent_fps:%u audio:%u video:%u refex:0",
      report.raw.targetKbps, m_videoLinkStats.txLoss().newest(), m_videoLinkStats.rxLoss().newest(),
      audioLink.txLoss().newest(), audioLink.rxLoss().newest(), report.sentKbps, report.sentFrameRate,
      m_audioOut.takeKbps(), videoKbps);
}

void NetObserver::handleVideoBandwidth(uint32_t estimateKbps) {
  const uint64_t now = steadyMs();
  const std::optional<int32_t> frameRate = m_frameRate.update(m_videoLinkStats, estimateKbps, now);
  if (!frameRate) return;
  setVideoSettings({.frameRate = *frameRate});
  log(kLogInfo, "[tactics] handle videobwe:%u fps:%u mode:%u m_iVideod_bw:%u now:%llu %llu", estimateKbps,
      *frameRate, m_frameRate.resolutionClass(), m_frameRate.level(), static_cast<unsigned long long>(now),
      static_cast<unsigned long long>(m_frameRate.holdUntilMs()));
}

void NetObserver::setVideoSettings(const VideoSettings& settings) const {
  if (MediaEngineControl* media = m_context.mediaEngine()) media->setVideoSettings(settings);
}

}  // namespace vocta::rtc::netob::broadcasting
