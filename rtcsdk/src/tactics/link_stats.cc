#include "tactics/link_stats.h"

#include <numeric>

#include "common/clock.h"

namespace vocta::rtc::netob {
namespace {

constexpr uint64_t kLifeMs = 320'000;
constexpr size_t kRecent = 8;
constexpr ptrdiff_t kNearlyAll = 7;

uint32_t sum(std::span<const uint32_t> values) { return std::accumulate(values.begin(), values.end(), 0u); }

uint32_t weightedAverage(const History<uint32_t>& history) {
  if (!history.isFull()) return 0;
  return (8 * history.newest() + sum(history.newest(1 + kRecent).subspan(1))) / 16;
}

ptrdiff_t recentAbove(const History<uint32_t>& history, uint32_t limit) {
  return std::ranges::count_if(history.newest(kRecent), [limit](uint32_t value) { return value > limit; });
}

bool isLossBad(const History<uint32_t>& losses, uint32_t limit, ptrdiff_t badSamples) {
  constexpr uint32_t kAveraged = 4;
  if (losses.size() < kAveraged) return false;
  return sum(losses.newest(kAveraged)) / kAveraged >= limit || recentAbove(losses, limit) >= badSamples;
}

bool isLossGood(const History<uint32_t>& losses, uint32_t limit) {
  const auto isBelow = [limit](uint32_t loss) { return loss < limit; };
  return std::ranges::count_if(losses.newest(kRecent), isBelow) >= kNearlyAll;
}

}  // namespace

void LinkStats::addSample(uint32_t txLoss, uint32_t rxLoss, uint32_t rtt) {
  if (txLoss > 100 || rxLoss > 100) return;
  const uint64_t now = steadyMs();
  const uint64_t since = m_expiry == Expiry::kByNewest ? m_sampleTimes.newest() : m_sampleTimes.oldest();
  if (since + kLifeMs < now) {
    m_txLoss.clear();
    m_rxLoss.clear();
    m_rtt.clear();
    m_sampleTimes.clear();
  }
  m_txLoss.add(txLoss);
  m_rxLoss.add(rxLoss);
  m_rtt.add(rtt);
  m_sampleTimes.add(now);
}

void LinkStats::addBandwidthSample(uint32_t kbps) {
  if (kbps < 10 || kbps > 10'000) return;
  const uint64_t now = steadyMs();
  if (m_lastBandwidthTime + kLifeMs < now) m_bandwidthSamples.clear();
  m_bandwidthSamples.add(kbps);
  m_lastBandwidthTime = now;
}

bool LinkStats::wasHeardWithin(uint64_t ms) const {
  return m_sampleTimes.empty() || steadyMs() - m_sampleTimes.newest() <= ms;
}

uint32_t LinkStats::avgTxLoss() const { return weightedAverage(m_txLoss); }
uint32_t LinkStats::avgRxLoss() const { return weightedAverage(m_rxLoss); }
uint32_t LinkStats::avgRtt() const { return weightedAverage(m_rtt); }

bool LinkStats::isTxLossBad(uint32_t limit) const { return isLossBad(m_txLoss, limit, 5); }
bool LinkStats::isRxLossBad(uint32_t limit) const { return isLossBad(m_rxLoss, limit, 4); }

bool LinkStats::isTxLossGood(uint32_t limit) const { return isLossGood(m_txLoss, limit); }
bool LinkStats::isRxLossGood(uint32_t limit) const { return isLossGood(m_rxLoss, limit); }

bool LinkStats::bandwidthExceeds(uint32_t kbps) const {
  return recentAbove(m_bandwidthSamples, kbps) >= kNearlyAll;
}

}  // namespace vocta::rtc::netob
