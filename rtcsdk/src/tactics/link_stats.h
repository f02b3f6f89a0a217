#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace vocta::rtc::netob {

// The last sixteen of something, the newest first.
template <class T>
class History {
 public:
  static constexpr size_t kCapacity = 16;

  void add(T value) {
    std::shift_right(m_values.begin(), m_values.end(), 1);
    m_values.front() = value;
    m_size = std::min(m_size + 1, kCapacity);
  }
  void clear() { *this = {}; }

  size_t size() const { return m_size; }
  bool empty() const { return m_size == 0; }
  bool isFull() const { return m_size == kCapacity; }
  // Both return 0 while there is none.
  T newest() const { return m_values.front(); }
  T oldest() const { return empty() ? 0 : m_values[m_size - 1]; }
  // Returns nothing unless there are that many.
  std::span<const T> newest(size_t count) const {
    return std::span(m_values).first(count <= m_size ? count : 0);
  }

 private:
  std::array<T, kCapacity> m_values{};
  size_t m_size = 0;
};

// How a link to a media server has fared: its losses in percent, its round trips in milliseconds, and the
// bandwidth in kbit/s.
class LinkStats {
 public:
  // Which sample must be 320 s old for all to be forgotten.
  enum class Expiry { kByNewest, kByOldest };

  explicit LinkStats(Expiry expiry = Expiry::kByNewest) : m_expiry(expiry) {}

  // Both functions ignore values that can't be true.
  void addSample(uint32_t txLoss, uint32_t rxLoss, uint32_t rtt);
  void addBandwidthSample(uint32_t kbps);

  const History<uint32_t>& txLoss() const { return m_txLoss; }
  const History<uint32_t>& rxLoss() const { return m_rxLoss; }
  // Also returns true before the first sample.
  bool wasHeardWithin(uint64_t ms) const;

  // In these means the newest sample weighs as much as the eight before it. They are 0 until there are
  // sixteen.
  uint32_t avgTxLoss() const;
  uint32_t avgRxLoss() const;
  uint32_t avgRtt() const;

  // A loss is judged by the mean of the last four samples, or by how many of the last eight lie beyond the
  // limit.
  bool isTxLossBad(uint32_t limit) const;
  bool isRxLossBad(uint32_t limit) const;
  bool isTxLossGood(uint32_t limit) const;
  bool isRxLossGood(uint32_t limit) const;
  // Returns whether seven of the last eight samples lie above `kbps`.
  bool bandwidthExceeds(uint32_t kbps) const;

 private:
  const Expiry m_expiry;
  History<uint32_t> m_txLoss;
  History<uint32_t> m_rxLoss;
  History<uint32_t> m_rtt;
  History<uint64_t> m_sampleTimes;
  History<uint32_t> m_bandwidthSamples;
  uint64_t m_lastBandwidthTime = 0;
};

}  // namespace vocta::rtc::netob
