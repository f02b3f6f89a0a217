#include "call_engine/statistics/vos_qos.h"

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

#include "common/clock.h"
#include "common/log.h"

namespace vocta::rtc {

const char* getNetworkQualityName(int quality) {
  switch (quality) {
    case kQualityExcellent:
      return "excellent";
    case kQualityGood:
      return "good";
    case kQualityPoor:
      return "poor";
    case kQualityBad:
      return "bad";
    case kQualityVeryBad:
      return "very bad";
    case kQualityDown:
      return "down";
    default:
      return "unknown";
  }
}

NetworkQuality qualityOfLoss(int lossPercent) {
  if (lossPercent <= 0) return kQualityExcellent;
  if (lossPercent < 10) return kQualityGood;
  if (lossPercent < 30) return kQualityPoor;
  if (lossPercent < 50) return kQualityBad;
  return kQualityVeryBad;
}

void QualityLevelTracker::update(NetworkQuality grade, int lossPercent) {
  const auto isBad = [](int quality) { return quality == kQualityBad || quality == kQualityVeryBad; };
  if (grade == kQualityUnknown) {
    count = 0;
  } else if (grade == level || (isBad(grade) && isBad(level))) {
    ++count;
  } else {
    count = 1;
  }
  level = grade;
  value = lossPercent;
  timeMs = steadyMs();
}

int QualityLevelTracker::recentLoss() const {
  constexpr uint64_t kValidMs = 60'000;  // whoever only listens for a while keeps the grade
  return steadyMs() - timeMs <= kValidMs ? value : 0;
}

void VosQos::reset() { *this = VosQos(m_linkId); }

void VosQos::onRtt(uint16_t rttMs) {
  constexpr size_t kSamples = 8;
  constexpr size_t kSmallest = 4;
  if (m_rttSamples.empty()) log(kLogInfo, "[ch%d] rtt: %d", m_linkId, rttMs);
  if (m_rttSamples.size() == kSamples) m_rttSamples.pop_back();
  m_rttSamples.push_front(rttMs);

  std::vector<uint16_t> sorted(m_rttSamples.begin(), m_rttSamples.end());
  std::sort(sorted.begin(), sorted.end());
  sorted.resize(std::min(sorted.size(), kSmallest));
  const uint32_t sum = std::accumulate(sorted.begin(), sorted.end(), 0u);
  m_rttMs = static_cast<uint16_t>(sum / sorted.size());
}

LinkQuality VosQos::calculate(const VosPing1Response& report) {
  const auto elapsedMs = static_cast<int64_t>(steadyMs() - report.clientTimeMs);
  if (elapsedMs > 0 && elapsedMs <= UINT16_MAX) onRtt(static_cast<uint16_t>(elapsedMs));

  const LinkPacketCounts all = {report.audio.clientSent + report.video.clientSent,
                                report.audio.serverReceived + report.video.serverReceived,
                                report.audio.serverSent + report.video.serverSent};
  if (std::exchange(m_beginsWithNextReport, false)) {
    m_audio = {.start = report.audio};
    m_video = {.start = report.video};
    m_all = {.start = all};
  }
  log(kLogDebug, "calc audio vos qos: -------");
  grade(m_audio, report.audio);
  log(kLogDebug, "calc video vos qos: -------");
  grade(m_video, report.video);
  log(kLogDebug, "calc a+v vos qos: -------");
  grade(m_all, all);
  return {m_rttMs,          m_all.txLoss(),   m_all.rxLoss(),  m_audio.txLoss(),
          m_audio.rxLoss(), m_video.txLoss(), m_video.rxLoss()};
}

void VosQos::grade(Stream& stream, const LinkPacketCounts& totals) {
  const int serverSent = static_cast<int>(totals.serverSent - stream.start.serverSent);
  const int clientReceived = static_cast<int>(stream.received);
  const int clientSent = static_cast<int>(totals.clientSent - stream.start.clientSent);
  const int serverReceived = static_cast<int>(totals.serverReceived - stream.start.serverReceived);
  if (serverSent < clientReceived) {
    log(kLogDebug, "[ch%d] vos tx (%d) < client rx (%d)", m_linkId, serverSent, clientReceived);
  }
  if (clientSent < serverReceived) {
    log(kLogDebug, "[ch%d] client tx (%d) < vos rx (%d)", m_linkId, clientSent, serverReceived);
  }

  const Grade rx = gradeOf(serverSent, clientReceived);
  const Grade tx = gradeOf(clientSent, serverReceived);
  if (rx.quality >= kQualityPoor) {
    log(kLogDebug, "[ch%d] rx network quality: %s (%d/%d)", m_linkId, getNetworkQualityName(rx.quality),
        clientReceived, serverSent);
  }
  if (tx.quality >= kQualityPoor) {
    log(kLogDebug, "[ch%d] tx network quality: %s (%d/%d)", m_linkId, getNetworkQualityName(tx.quality),
        serverReceived, clientSent);
  }
  if (rx.quality != kQualityUnknown) {
    stream.rx.update(rx.quality, rx.lossPercent);
    stream.start.serverSent = totals.serverSent;
    stream.received = 0;
  }
  if (tx.quality != kQualityUnknown) {
    stream.tx.update(tx.quality, tx.lossPercent);
    stream.start.clientSent = totals.clientSent;
    stream.start.serverReceived = totals.serverReceived;
  }
  log(kLogDebug, "[ch%d] to client: %s %d/%d, to vos: %s %d/%d", m_linkId, getNetworkQualityName(rx.quality),
      clientReceived, serverSent, getNetworkQualityName(tx.quality), serverReceived, clientSent);
  log(kLogDebug, "OnPong and lost tx: %d rx:%d", stream.tx.value, stream.rx.value);
}

// Both sides count while packets are on their way, so one more received than sent is still a clean link.
VosQos::Grade VosQos::gradeOf(int64_t sent, int64_t received) {
  constexpr int64_t kMinPackets = 91;
  if (sent < kMinPackets || received > sent + 1) return {kQualityUnknown, 0};
  if (received > sent) return {kQualityExcellent, 0};
  const int loss = static_cast<int>((sent - received) * 100 / sent);
  return {qualityOfLoss(loss), loss};
}

void VosQos::onSpeakerStat(const VosSpeakerStat& message) {
  const PeerNetStat& stat = message.stat;
  log(kLogDebug, "[ch%d] speaker stat uid:%u delay:%u j95:%u j100:%u lost:%u,%u,%u b/w:%u", m_linkId,
      message.user, stat.delay, stat.jitter95, stat.jitter100, stat.lossOver400Ms, stat.lossOver800Ms,
      stat.loss, stat.bitrateKbps);
  const NetworkQuality grade = qualityOfLoss(stat.lossOver400Ms);
  if (grade >= kQualityPoor) {
    log(kLogDebug, "[ch%d] tx2 network quality: %s", m_linkId, getNetworkQualityName(grade));
  }
  m_speakerTx.update(grade, stat.lossOver400Ms);
}

const QualityLevelTracker& VosQos::worseQuality(bool& isTx) const {
  const QualityLevelTracker& tx = m_all.tx;
  const QualityLevelTracker& rx = m_all.rx;
  isTx = rx.level <= tx.level;
  if (tx.level != rx.level) return isTx ? tx : rx;
  const bool txRunsLonger = tx.count >= rx.count;
  return txRunsLonger == (tx.level != kQualityExcellent) ? tx : rx;
}

}  // namespace vocta::rtc
