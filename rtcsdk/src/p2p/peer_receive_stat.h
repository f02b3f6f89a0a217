#pragma once

#include <cstdint>
#include <optional>

#include "call_engine/statistics/receive_stat.h"

namespace vocta::rtc {

// The receive statistics of one stream of a remote user, with the time that its packets need from there to
// here.
template <class Stat>
class PeerReceiveStat {
 public:
  template <class Seq>
  void addPacket(Seq seq, Seq senderMs, uint64_t receiveMs, size_t payloadSize, uint32_t othersBefore = 0) {
    m_stat.addPacket(seq, senderMs, receiveMs, static_cast<uint32_t>(payloadSize), othersBefore);
  }
  void reset() { m_stat.reset(); }

  // `linkRttMs` is the round trip of our own link, `peerDelayMs` the time from the user to the server.
  std::optional<PeerNetStat> calculate(uint64_t nowMs, uint16_t linkRttMs, uint16_t peerDelayMs) {
    constexpr uint32_t kWindowMs = 1000;
    std::optional<PeerNetStat> stat = m_stat.calculate(nowMs, kWindowMs);
    if (stat) stat->delay = static_cast<uint16_t>(linkRttMs / 2 + peerDelayMs);
    return stat;
  }

 private:
  static constexpr uint32_t kDeferMs = 5000;

  Stat m_stat{kDeferMs};
};

}  // namespace vocta::rtc
