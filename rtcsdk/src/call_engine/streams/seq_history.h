#pragma once

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "common/log.h"

namespace vocta::rtc {

// Forgets what was received until `timeMs`; without `thorough` it may stop early and leave some.
template <class Seq>
void forgetReceived(std::unordered_map<Seq, uint64_t>& receiveTimes, uint64_t timeMs, bool thorough) {
  const size_t before = receiveTimes.size();
  for (auto packet = receiveTimes.begin(); packet != receiveTimes.end();) {
    if (packet->second <= timeMs) {
      packet = receiveTimes.erase(packet);
    } else if (thorough) {
      ++packet;
    } else {
      break;
    }
  }
  log(kLogDebug, "house keeping: %d erased, %d left", static_cast<int>(before - receiveTimes.size()),
      static_cast<int>(receiveTimes.size()));
}

// Which packets of a stream arrived, and when.
class SeqHistory {
 public:
  // What `lastSeq` is before the first packet.
  static constexpr uint16_t kNone = 0xffff;
  // The most packets that are asked for at once.
  static constexpr int kMaxLoss = 48;

  // Returns true for a number that is there already; it keeps its first receive time.
  bool insert(uint16_t seq, uint64_t receiveMs) { return !m_received.try_emplace(seq, receiveMs).second; }

  void houseKeep(uint64_t timeMs, bool thorough) { forgetReceived(m_received, timeMs, thorough); }

  // Returns the packets that a forward gap from `lastSeq` to `seq` leaves out, and none for a gap that is too
  // long to be a loss.
  std::vector<uint16_t> detectLoss(int linkId, uint16_t lastSeq, uint16_t seq) const;

 private:
  std::unordered_map<uint16_t, uint64_t> m_received;
};

}  // namespace vocta::rtc
