#pragma once

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <iterator>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "common/log.h"
#include "protocol/peer_net_stat.h"

namespace vocta::rtc {

// Turns the packets received on one stream into loss, jitter, delay and rate, over windows that close only
// after a delay (the defer time), so that late packets still count. `Seq` numbers the packets and tells their
// sender's clock in ms; both wrap. After a long pause, in which they may have wrapped, all begins anew.
template <class Seq>
class BasicReceiveStat {
 public:
  explicit BasicReceiveStat(uint32_t deferMs) : m_deferMs(deferMs) {
    assert(deferMs > kMinDeferMs && deferMs < kMaxDeferMs);
  }

  // `othersBefore` is how many of the numbers that were left out before this packet belong to another stream.
  void addPacket(Seq seq, Seq senderMs, uint64_t receiveMs, uint32_t payloadSize, uint32_t othersBefore = 0) {
    if (m_started && receiveMs > m_latestMs + kLongPauseMs) reset();
    m_latestMs = receiveMs;
    if (!m_started) {
      othersBefore = 0;
      m_started = true;
      m_baseMs = receiveMs - 1;
      m_baseSeq = seq - 1;
    }
    if (isBefore(seq, m_baseSeq)) {
      log(kLogDebug, "[warn] drop seq %u. reason: seq %u < lastSeq %u.", seq, seq, m_baseSeq);
    } else if (receiveMs < m_baseMs) {
      log(kLogDebug, "[warn] drop seq %u. reason: receiveTs %llu < lastRts %llu.", seq, longlong(receiveMs),
          longlong(m_baseMs));
    } else if (payloadSize > kMaxPayloadSize) {
      log(kLogDebug, "[warn] drop seq %u. reason: payloadSize %u > %u.", seq, payloadSize, kMaxPayloadSize);
    } else if (m_bySeq.size() >= kMaxPackets) {
      log(kLogDebug, "[warn] drop seq %u. reason: seqPackets.size() %u > %u.", seq, unsigned(m_bySeq.size()),
          kMaxPackets);
      reset();
    } else if (const auto place = firstFrom(seq); place == m_bySeq.end() || place->seq != seq) {
      m_bySeq.insert(place, {seq, senderMs, payloadSize, receiveMs, othersBefore});
      m_byTime.insert(std::ranges::upper_bound(m_byTime, receiveMs, {}, &Arrival::first), {receiveMs, seq});
    }
  }

  // Closes the window that began where the last one ended, when it is `durationMs` long and its late packets
  // had their time. Until then it returns nothing.
  std::optional<PeerNetStat> calculate(uint64_t nowMs, uint32_t durationMs) {
    if (nowMs < m_baseMs) return cancel("nowMs %llu < lastRts %llu", longlong(nowMs), longlong(m_baseMs));
    if (durationMs < kMinDurationMs || durationMs > kMaxDurationMs) {
      return cancel("invalid durationMs %u, supposed between [%u, %u]", durationMs, kMinDurationMs,
                    kMaxDurationMs);
    }
    if (nowMs < m_baseMs + durationMs + m_deferMs) {
      return cancel("(nowMs - lastRts) %llu ms < (durationMs + deferMs) %u ms", longlong(nowMs - m_baseMs),
                    durationMs + m_deferMs);
    }
    if (m_byTime.empty()) {
      cancel("%s", "rtsPackets.empty()");
      reset();
      return std::nullopt;
    }
    const auto first = firstSince(m_baseMs);
    if (first == m_byTime.end()) {
      return cancel("rtsPacket.lower_bound(%llu) is null. rtsPackets.size() %u", longlong(m_baseMs),
                    unsigned(m_byTime.size()));
    }
    auto last = firstSince(nowMs - m_deferMs);
    if (last == m_byTime.end()) last = std::prev(last);
    if (last->first < first->first + kMinDurationMs) {
      return cancel("(rtsBegin - rtsEnd) = (%llu - %llu) = %llu < %u", longlong(last->first),
                    longlong(first->first), longlong(last->first - first->first), kMinDurationMs);
    }

    Seq endSeq = first->second;
    for (auto packet = first; packet != std::next(last); ++packet) {
      if (isBefore(endSeq, packet->second)) endSeq = packet->second;
    }
    const Seq startSeq = m_baseSeq + 1;
    const Seq distance = endSeq - startSeq;
    if (distance < kMinDistance || distance > kMaxPackets) {
      return cancel("invalid seq distance (%u - %u) = %u. supposed between [%u, %u]", endSeq, startSeq,
                    distance, kMinDistance, kMaxPackets);
    }
    const uint64_t startMs = first->first;
    const uint64_t endMs = last->first;
    m_baseMs = endMs;
    m_baseSeq = endSeq;

    const std::vector<Received> packets = takeWindow(startSeq, distance);
    if (packets.empty()) return cancel("empty packets for seq in (%u, %u)", startSeq, endSeq);
    if (distance == kMaxPackets) {
      dump(packets, startSeq, endSeq, startMs, endMs);
      reset();
      return std::nullopt;
    }
    return summarise(packets, startSeq, distance + 1u, startMs, endMs);
  }

  void reset() {
    if (!m_started) return;
    const Seq lowestSeq = m_bySeq.empty() ? m_baseSeq : m_bySeq.front().seq;
    log(kLogDebug, "[warn] Receive Stat is to reset. Before: %d %llu %u %u %u %u", m_started,
        longlong(m_baseMs), m_baseSeq, lowestSeq, unsigned(m_bySeq.size()), unsigned(m_byTime.size()));
    m_bySeq.clear();
    m_byTime.clear();
    m_started = false;
  }

 private:
  static constexpr uint32_t kMinDeferMs = 0;
  static constexpr uint32_t kMaxDeferMs = 10000;
  static constexpr uint32_t kMinDurationMs = 1000;
  static constexpr uint32_t kMaxDurationMs = 50000;
  static constexpr uint32_t kLongPauseMs = 10000;
  static constexpr uint32_t kMaxPayloadSize = 1400;
  static constexpr uint32_t kHeaderSize = 28;
  static constexpr uint32_t kMaxPackets = 2499;
  static constexpr uint32_t kMinDistance = 10;

  struct Received {
    Seq seq;
    Seq senderMs;
    uint32_t payloadSize;
    uint64_t receiveMs;
    uint32_t othersBefore;
  };

  using Arrival = std::pair<uint64_t, Seq>;  // when, and which packet

  auto firstFrom(Seq seq) { return std::ranges::lower_bound(m_bySeq, seq, {}, &Received::seq); }
  auto firstBehind(Seq seq) { return std::ranges::upper_bound(m_bySeq, seq, {}, &Received::seq); }
  auto firstSince(uint64_t ms) { return std::ranges::lower_bound(m_byTime, ms, {}, &Arrival::first); }

  static unsigned long long longlong(uint64_t value) { return value; }

  static bool isBefore(Seq a, Seq b) {
    return static_cast<std::make_signed_t<Seq>>(static_cast<Seq>(a - b)) < 0;
  }

  template <class... Arguments>
  static std::nullopt_t cancel(const char* reason, Arguments... arguments) {
    const std::string format = std::string("[warn] cancel calculate. reason: ") + reason;
    log(kLogDebug, format.c_str(), arguments...);
    return std::nullopt;
  }

  // Returns the packets numbered from `startSeq` to `startSeq + distance`, in that order. They leave the
  // statistics.
  std::vector<Received> takeWindow(Seq startSeq, Seq distance) {
    std::vector<Received> packets;
    const auto take = [&](auto from, auto to) {
      packets.insert(packets.end(), from, to);
      m_bySeq.erase(from, to);
    };
    const Seq endSeq = startSeq + distance;
    if (startSeq <= endSeq) {
      take(firstFrom(startSeq), firstBehind(endSeq));
    } else {
      take(firstFrom(startSeq), m_bySeq.end());
      take(m_bySeq.begin(), firstBehind(endSeq));
    }
    std::erase_if(m_byTime, [&](const Arrival& arrival) {
      return static_cast<Seq>(arrival.second - startSeq) <= distance;
    });
    return packets;
  }

  static void dump(const std::vector<Received>& packets, Seq startSeq, Seq endSeq, uint64_t startMs,
                   uint64_t endMs) {
    log(kLogDebug, "[warn] dump: %llu %llu %u %u\n", longlong(startMs), longlong(endMs), startSeq, endSeq);
    for (const Received& packet : packets) {
      log(kLogDebug, "%u %u %llu %u\n", packet.seq, packet.senderMs, longlong(packet.receiveMs),
          packet.payloadSize);
    }
  }

  static PeerNetStat summarise(const std::vector<Received>& packets, Seq startSeq, uint32_t expected,
                               uint64_t startMs, uint64_t endMs) {
    std::vector<int64_t> transits;
    uint64_t bytes = 0;
    uint32_t others = 0;
    for (const Received& packet : packets) {
      const Seq sentAfterMs = packet.senderMs - packets.front().senderMs;
      transits.push_back(static_cast<int64_t>(packet.receiveMs) - static_cast<int64_t>(sentAfterMs));
      bytes += packet.payloadSize + kHeaderSize;
      others += packet.othersBefore;
    }
    // Where whole frames were overtaken, the others are an estimate.
    expected = std::max(expected - std::min(others, expected), static_cast<uint32_t>(packets.size()));
    std::sort(transits.begin(), transits.end());
    const auto jitterAt = [&](double share) {
      const size_t index = std::min(static_cast<size_t>(share * transits.size()), transits.size() - 1);
      return static_cast<uint16_t>(std::min<int64_t>(transits[index] - transits.front(), UINT16_MAX));
    };
    const auto lossBeyond = [&](int64_t limitMs) {
      const auto late = std::lower_bound(transits.begin(), transits.end(), transits.front() + limitMs);
      return lossOf(expected, late - transits.begin());
    };

    PeerNetStat stat;
    stat.window = {startSeq, static_cast<uint16_t>(expected), static_cast<uint16_t>(endMs - startMs),
                   startMs};
    stat.baseDelay = static_cast<uint16_t>(transits.front() - static_cast<int64_t>(startMs));
    stat.jitter100 = jitterAt(1.0);
    stat.jitter95 = jitterAt(0.95);
    stat.jitter90 = jitterAt(0.9);
    stat.jitter80 = jitterAt(0.8);
    stat.lossOver400Ms = lossBeyond(400);
    stat.lossOver800Ms = lossBeyond(800);
    stat.loss = lossOf(expected, static_cast<ptrdiff_t>(packets.size()));
    if (endMs > startMs) {
      stat.bitrateKbps = static_cast<uint16_t>(bytes * 8 / (endMs - startMs));
      stat.packetRate = static_cast<uint16_t>((packets.size() + 1) * 1000 / (endMs - startMs));
    }
    return stat;
  }

  static uint8_t lossOf(uint32_t expected, ptrdiff_t counted) {
    return static_cast<uint8_t>(static_cast<float>(expected - counted) * 100 / static_cast<float>(expected));
  }

  uint32_t m_deferMs;
  bool m_started = false;
  uint64_t m_latestMs = 0;  // when the last packet came
  uint64_t m_baseMs = 0;    // packets received before no longer count
  Seq m_baseSeq = 0;        // the last of the window before
  // Both are in order. Nearly every packet comes behind the last.
  std::vector<Received> m_bySeq;
  std::vector<Arrival> m_byTime;
};

using ReceiveStat = BasicReceiveStat<uint16_t>;
using ReceiveStat2 = BasicReceiveStat<uint32_t>;

}  // namespace vocta::rtc
