#include "call_engine/streams/seq_history.h"

namespace vocta::rtc {

std::vector<uint16_t> SeqHistory::detectLoss(int linkId, uint16_t lastSeq, uint16_t seq) const {
  std::vector<uint16_t> missing;
  const int gap = int{seq} - int{lastSeq};
  if (lastSeq == kNone || gap == 1) return missing;
  if (gap < 2 || gap > kMaxLoss + 1) {
    log(kLogDebug, "[ch%d] packet out of order, last received %u, now %u", linkId, lastSeq, seq);
    return missing;
  }
  log(kLogDebug, "[ch%d] packet loss detected, last received %u, now %u", linkId, lastSeq, seq);
  for (uint16_t lost = lastSeq + 1; lost != seq; ++lost) {
    if (!m_received.contains(lost)) missing.push_back(lost);
  }
  return missing;
}

}  // namespace vocta::rtc
