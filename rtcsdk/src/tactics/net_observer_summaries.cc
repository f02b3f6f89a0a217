// What a tactics engine tells: the peers and the report servers every two seconds, and the latter when
// something happens.

#include <algorithm>
#include <sstream>

#include "common/clock.h"
#include "common/log.h"
#include "tactics/net_observer_base.h"

namespace vocta::rtc::netob {
namespace {

// Folds the peers into one figure each: the worst loss and delay, but the sum of the rates. Peers
// with lost3rd 3 and 8 and kbps 200 and 300 give 8 and 500. The resolution is that of the last
// peer in the list.
TacticsVideoRecvSummary summarize(const std::vector<TacticsPeerVideo>& peers) {
  TacticsVideoRecvSummary summary;
  for (const TacticsPeerVideo& peer : peers) {
    summary.lost3rd = std::max(summary.lost3rd, peer.lost3rd);
    summary.lost4th = std::max(summary.lost4th, peer.lost4th);
    summary.rtt = std::max(summary.rtt, peer.rtt);
    summary.kbps += peer.kbps;
    summary.frames += peer.frames;
    summary.packets += peer.packets;
    summary.height = peer.height;
    summary.width = peer.width;
  }
  return summary;
}

// The member pointer picks the field to add up, so one loop serves the decoded, failed and
// rendered counts in the log.
uint32_t total(const std::vector<TacticsPeerVideo>& peers, uint32_t TacticsPeerVideo::*figure) {
  uint32_t sum = 0;
  for (const TacticsPeerVideo& peer : peers) sum += peer.*figure;
  return sum;
}

}  // namespace

// Looked up anew at each use and null when there is no call manager, so callers test the result
// before they use it.
ICallReporter* NetObserverBase::reporter() const {
  const ICallManager* call = m_context.callManager();
  return call ? call->reporter() : nullptr;
}

void NetObserverBase::reportText(const std::string& text) const {
  if (ICallReporter* to = reporter()) to->reportNetOb2(text);
}

// "chanMode" is 0 in a broadcast too.
void NetObserverBase::reportJoin(const VideoSettings& profile) {
  std::ostringstream text;
  text << "version:" << m_config.configVersion << " dualLinkd:" << m_config.allowDualLink
       << " good:" << m_config.goodDaulLink << " poor:" << m_config.badDUalLink << " chanMode:0"
       << " fps:" << profile.frameRate << " resolution:" << profile.width << "X" << profile.height
       << " videoMaxBitRate:" << profile.bitrateKbps << " localDevice:" << m_localPoorDevice
       << " peerDevice:" << m_peerPoorDevice
       << " localNetType:" << networkTypeName(m_context.getNetworkType());
  log(kLogDebug, "[tactics]: onJoinChannel %s", text.str().c_str());
  reportText(text.str());
}

void NetObserverBase::onStatsTimer() {
  constexpr size_t kMaxPeers = 4;
  // Four peers still get summaries, a fifth stops them. This limits the traffic, as each member
  // sends to the others.
  if (peerCount() <= kMaxPeers) {
    sendAudioStat();
    sendVideoStat();
  }
  // Comes last because the summaries read the window that this clears. It runs in larger calls
  // too, so the counters never span more than one tick there either.
  startWindow();
}

// Clears measurements but keeps the map entries. What a peer told about its own links, its network
// type, the sequence numbers and the arrival times all outlive the window.
void NetObserverBase::startWindow() {
  m_sentVideo = {};
  for (auto& [uid, peer] : m_videoPeers) peer.startWindow(steadyMs());
  for (auto& [uid, peer] : m_audioPeers) peer.heard = {};
  m_sentAudioPackets = 0;
  m_receivedAudioPackets = 0;
  m_audioQuality = {};
}

// Takes the counter by reference, so audio and video are numbered apart, each from 0. The number
// is used up even if sendToPeers then sends no copy.
TacticsSender NetObserverBase::nextSender(uint32_t& seq) const {
  const Losses losses = ownLosses();
  return {.uid = m_context.session().uid, .seq = seq++, .dQos = losses.down, .uQos = losses.up};
}

void NetObserverBase::sendToPeers(const std::string& packed, uint32_t uplinkLoss) const {
  constexpr int32_t kMaxCopies = 3;
  ICallManager* call = m_context.callManager();
  if (!call) return;
  // Each copy is the same packed string and so has the same sequence number. A wish for 5 copies
  // sends 3; the count is signed, so 0 or a negative wish sends none.
  for (int32_t left = std::min(wantedCopies(uplinkLoss), kMaxCopies); left > 0; --left)
    call->sendTacticsMessage(packed);
}

// --- Audio

void NetObserverBase::sendAudioStat() {
  // When the call has no CPU figure, the one from an earlier tick is kept.
  if (const ICallManager* call = m_context.callManager()) m_cpuUsage = call->cpuFigure().value_or(m_cpuUsage);
  const TacticsSender self = nextSender(m_audioStatSeq);
  const TacticsFraming framing = {.frameCount = static_cast<uint32_t>(m_currentRule.frame_count),
                                  .frameInterleave = static_cast<uint32_t>(m_currentRule.frame_interleave)};
  TacticsAudioStat stat;
  stat.uid = self.uid;
  stat.seq = self.seq;
  stat.codec = codecId();
  stat.sPkCount = m_sentAudioPackets;
  stat.rPkCount = m_receivedAudioPackets;
  stat.netType = static_cast<uint32_t>(m_context.getNetworkType());
  stat.poorDevice = m_localPoorDevice;
  // The values are matched by position, and dQos comes before uQos. Both are plain numbers, so
  // swapping them would compile and tell the peers the wrong direction.
  stat.quality = {m_audioQuality, framing, self.dQos, self.uQos};

  const std::string packed = stat.packed();
  const AudioReception& heard = m_audioQuality;
  log(kLogDebug,
      "[tactics] auido local uid(send) %u seq %u codec:%u rPkCount %u sPkCount %u netType %u poorDevice %u"
      "           PkLst %u frameLst %u rtt %u jitter %u FEC %u:%u maxLst %u uQos %u dQos %u pk_length:%u "
      "cpu:%u",
      stat.uid, stat.seq, stat.codec, stat.rPkCount, stat.sPkCount, stat.netType, stat.poorDevice,
      heard.PkLst, heard.frameLst, heard.rtt, heard.jitter, framing.frameCount, framing.frameInterleave,
      heard.maxLst, self.uQos, self.dQos, static_cast<unsigned>(packed.size()), m_cpuUsage);
  sendToPeers(packed, self.uQos);
  // Does not depend on the copies: the servers get the report even when wantedCopies lets no
  // message go to the peers.
  if (reportsSummaries() && reporter()) reportAudio(self, stat);
}

// The caller must have checked that reporter() is not null, because it is used here without a
// test. The servers get each peer's figures separately, while the message to the peers has only
// the shared ones.
void NetObserverBase::reportAudio(const TacticsSender& self, const TacticsAudioStat& stat) const {
  TacticsAudioReport report;
  report.sender = self;
  report.local = {.codec = stat.codec,
                  .FEC = stat.quality.FEC,
                  .sPkCount = stat.sPkCount,
                  .netType = stat.netType,
                  .poorDevice = stat.poorDevice,
                  .cpu = m_cpuUsage};
  for (const auto& [uid, peer] : m_audioPeers) report.peers.push_back({.uid = uid, .heard = peer.heard});
  reporter()->reportNetOb3(report.packed());
}

// --- Video

void NetObserverBase::sendVideoStat() {
  const VideoParameters& video = m_context.parameters().video;
  // Set before nextSender, which calls the derived engine's ownLosses, so an override that reads
  // the flag finds this tick's value.
  m_sendingVideo = video.enabled() && !video.muteMe();

  TacticsVideoReport report;
  report.sender = nextSender(m_videoStatSeq);
  report.sent = m_sentVideo.quality();
  // The map hands out peers by rising uid, so summarize takes its resolution from the highest one.
  for (const auto& [uid, peer] : m_videoPeers) report.peers.push_back(peer.describe(uid, report.sender));
  logSentVideo(report);

  TacticsVideoStat stat;
  // Reuses the report's sender. A second call of nextSender would advance the counter and give the
  // message and the report different numbers.
  stat.sender = report.sender;
  stat.sent = report.sent;
  stat.received = summarize(report.peers);
  sendToPeers(stat.packed(), stat.sender.uQos);
  if (reportsSummaries() && reporter()) reporter()->reportNetOb4(report.packed());
}

void NetObserverBase::logSentVideo(const TacticsVideoReport& report) const {
  const TacticsSender& self = report.sender;
  const TacticsVideoQuality& sent = report.sent;
  const PacketWindow& window = m_sentVideo.window();
  // The wide type matches %llu on platforms where uint64_t is a different type. Until a first
  // packet has arrived the stored time is 0, so the difference shows the whole clock reading: at
  // 500000 ms it prints 500000.
  const unsigned long long now = steadyMs();
  log(kLogDebug,
      "[tactics] video local uid(send):%u seq:%u uQos:%u dQos:%u sendPk:%u rtt:%u lost:%u bwe:%u%s "
      "kbps:%u/%u fps:%u/%u           qp:%u decoded:%u failed:%u render:%u resolution:%uX%u "
      "diff(a/v):%llu/%llu",
      self.uid, self.seq, self.uQos, self.dQos, sent.sendPk, sent.rtt, sent.lost, sent.bwe, fecText().c_str(),
      sent.kbps, window.kilobits(), sent.fps, window.frames.length(), sent.qp,
      total(report.peers, &TacticsPeerVideo::decSuc), total(report.peers, &TacticsPeerVideo::decFail),
      total(report.peers, &TacticsPeerVideo::render), sent.height, sent.width, now - m_lastAudioReceivedMs,
      now - m_lastVideoReceivedMs);
}

}  // namespace vocta::rtc::netob
