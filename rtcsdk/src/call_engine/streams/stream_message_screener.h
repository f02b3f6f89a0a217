#pragma once

#include <cstdint>
#include <map>
#include <unordered_map>
#include <vector>

#include "call_engine/streams/seq_history.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {

class CallContext;

// Puts the messages of one data stream of one user in order: holds back what came too early, names what is
// missing so that it can be asked for again, and gives up on it after a while.
class StreamMessageScreener {
 public:
  enum class Verdict { kDeliver, kDone };
  // The most messages that are asked for at once.
  static constexpr size_t kMaxRequests = 10;

  StreamMessageScreener(CallContext& context, uint32_t uid, uint16_t streamId)
      : m_context(context), m_uid(uid), m_streamId(streamId) {}

  // Returns kDeliver to leave the delivery of this message to the caller. A message that was sent again tells
  // of no further gaps.
  Verdict onDataPacket(const StreamLinkPacket& packet, bool isResent);
  // The sender has told the number of its last message. If none has come yet, the stream begins behind it.
  void onSyncSeq(uint32_t lastSeq);

  // Returns the messages to ask for now; each is named again after the interval.
  std::vector<uint32_t> getResendSeqList(uint64_t nowMs, uint32_t intervalMs);
  // Gives up on messages that have been missing for long, and delivers what waited for them. Returns true
  // when it did.
  bool filterNextBroken(uint64_t nowMs);
  // Forgets the numbers of messages received until `timeMs`; without `thorough` it may leave some.
  void houseKeep(uint64_t timeMs, bool thorough) { forgetReceived(m_seen, timeMs, thorough); }

 private:
  using Schedule = std::multimap<uint64_t, uint32_t>;
  struct Missing {
    uint64_t sinceMs;
    Schedule::iterator nextRequest;
  };

  bool isRestart(const StreamLinkPacket& packet) const;
  void beginAnew();
  void resumeBefore(const StreamLinkPacket& packet);
  void deliver(const StreamLinkPacket& packet);
  void deliverHeldInOrder();
  void endStream();
  void extendTo(uint32_t seq, uint32_t firstHere, uint64_t nowMs);
  void forgetMissing(uint32_t seq);
  void reportLoss(size_t missed, size_t cached);

  CallContext& m_context;
  const uint32_t m_uid;
  const uint16_t m_streamId;
  std::unordered_map<uint32_t, uint64_t> m_seen;  // when they came
  std::map<uint32_t, StreamLinkPacket> m_held;
  uint32_t m_lastSeq = 0;         // delivered; 0 at the start and after a loss
  uint32_t m_lastSendTimeMs = 0;  // no message up to `m_lastSeq` was sent later, by the sender's clock
  uint32_t m_settledSeq = 0;      // up to here all are delivered or given up; a loss keeps it
  uint64_t m_lastActivityMs = 0;
  uint32_t m_highestSeq = 0;  // missing messages are known up to here
  std::map<uint32_t, Missing> m_missing;
  Schedule m_requests;  // of the missing messages, by the time of the next one
};

}  // namespace vocta::rtc
