#include "call_engine/streams/stream_message_screener.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include "common/clock.h"
#include "common/errors.h"
#include "common/log.h"
#include "context/call_context.h"
#include "context/event_notifier.h"

namespace vocta::rtc {
namespace {

constexpr uint32_t kMaxLead = 1000;
constexpr uint32_t kMaxGap = 200;
constexpr uint64_t kGiveUpMs = 5000;

}  // namespace

StreamMessageScreener::Verdict StreamMessageScreener::onDataPacket(const StreamLinkPacket& packet,
                                                                   bool isResent) {
  const uint32_t seq = packet.streamSeq;
  if (!isResent && isRestart(packet)) beginAnew();
  if (m_seen.contains(seq) || (isResent && seq <= m_settledSeq)) return Verdict::kDone;
  if (!m_lastSeq) resumeBefore(packet);
  if (m_lastSeq && (seq <= m_lastSeq || seq - m_lastSeq > kMaxLead)) return Verdict::kDone;
  forgetMissing(seq);
  m_lastActivityMs = packet.payload.empty() ? 0 : packet.receiveTimeMs;  // an ended stream may be silent
  m_seen[seq] = packet.receiveTimeMs;

  if (!m_lastSeq) {
    log(kLogDebug, "send data packet %u last %u", seq, m_lastSeq);
    m_lastSeq = m_settledSeq = seq;
    m_lastSendTimeMs = packet.sendTimeMs;
    m_highestSeq = seq;
    return Verdict::kDeliver;
  }
  if (seq == m_lastSeq + 1) {
    log(kLogDebug, "more data packet %u last %u", seq, m_lastSeq);
    deliver(packet);
    deliverHeldInOrder();
    return Verdict::kDone;
  }

  log(kLogDebug, "abort data packet %u last %u", seq, m_lastSeq);
  if (!isResent) extendTo(seq, seq, packet.receiveTimeMs);
  if (packet.payload.empty()) {
    endStream();
  } else {
    m_held[seq] = packet;
  }
  return Verdict::kDone;
}

// A sender that crashed and came back counts from the beginning, perhaps on another device with another
// clock. A copy that is merely late was sent a little earlier.
bool StreamMessageScreener::isRestart(const StreamLinkPacket& packet) const {
  const uint32_t earlierMs = m_lastSendTimeMs - packet.sendTimeMs;
  return packet.streamSeq <= m_lastSeq && earlierMs > kGiveUpMs;
}

void StreamMessageScreener::beginAnew() {
  if (!m_missing.empty() || !m_held.empty()) endStream();
  m_seen.clear();
  m_lastSeq = 0;
  m_highestSeq = 0;
}

// After a silence or a loss the stream goes on where it stood, so that what was sent meanwhile is asked for.
// A number from elsewhere begins it anew.
void StreamMessageScreener::resumeBefore(const StreamLinkPacket& packet) {
  const uint32_t seq = packet.streamSeq;
  const uint32_t lastSeq =
      std::max(m_settledSeq, m_missing.empty() ? m_highestSeq : m_missing.begin()->first - 1);
  if (!lastSeq || seq <= lastSeq || seq - lastSeq > kMaxGap) return;
  m_lastSeq = lastSeq;
  m_lastSendTimeMs = packet.sendTimeMs;
}

void StreamMessageScreener::onSyncSeq(uint32_t lastSeq) {
  if (lastSeq < m_lastSeq) return;
  m_lastActivityMs = steadyMs();
  if (lastSeq == m_lastSeq) return;
  if (!m_highestSeq) m_settledSeq = lastSeq;
  extendTo(lastSeq, lastSeq + 1, m_lastActivityMs);
}

// `seq` is the highest number known from now on; those between the last such and `firstHere` are missing.
void StreamMessageScreener::extendTo(uint32_t seq, uint32_t firstHere, uint64_t nowMs) {
  if (!m_highestSeq) m_highestSeq = seq;
  if (m_highestSeq >= seq) return;
  if (seq - (m_highestSeq + 1) > kMaxGap || m_missing.size() > kMaxLead) {
    log(kLogError, "bug!!! detect packet error. previous %u now %u %llu", m_highestSeq, seq,
        static_cast<unsigned long long>(nowMs));
    return;
  }
  for (uint32_t missing = m_highestSeq + 1; missing != firstHere; ++missing) {
    if (m_missing.contains(missing) || m_held.contains(missing)) continue;
    m_missing[missing] = {nowMs, m_requests.emplace(nowMs, missing)};
    log(kLogDebug, "add packet %u ts %llu packets %u ts_packets %u this %p", missing,
        static_cast<unsigned long long>(nowMs), static_cast<unsigned>(m_missing.size()),
        static_cast<unsigned>(m_requests.size()), static_cast<void*>(this));
  }
  m_highestSeq = seq;
}

void StreamMessageScreener::forgetMissing(uint32_t seq) {
  const auto missing = m_missing.find(seq);
  if (missing == m_missing.end()) return;
  m_requests.erase(missing->second.nextRequest);
  m_missing.erase(missing);
  log(kLogDebug, "remove %u packets %u ts_packets %u", seq, static_cast<unsigned>(m_missing.size()),
      static_cast<unsigned>(m_requests.size()));
}

std::vector<uint32_t> StreamMessageScreener::getResendSeqList(uint64_t nowMs, uint32_t intervalMs) {
  std::vector<uint32_t> seqs;
  std::string names;
  while (seqs.size() < kMaxRequests && !m_requests.empty()) {
    const auto [dueMs, seq] = *m_requests.begin();
    if (dueMs > nowMs) {
      log(kLogDebug, "nakking packets %u ts %llu no need to rexfer now %llu", seq,
          static_cast<unsigned long long>(dueMs), static_cast<unsigned long long>(nowMs));
      break;
    }
    m_requests.erase(m_requests.begin());
    m_missing[seq].nextRequest = m_requests.emplace(nowMs + intervalMs, seq);
    seqs.push_back(seq);
    names += (names.empty() ? "" : ",") + std::to_string(seq);
  }
  if (!seqs.empty()) {
    log(kLogDebug, "rexfer '%s' packets, packets %u ts_packets %u", names.c_str(),
        static_cast<unsigned>(m_missing.size()), static_cast<unsigned>(m_requests.size()));
  }
  return seqs;
}

bool StreamMessageScreener::filterNextBroken(uint64_t nowMs) {
  std::set<uint32_t> broken;
  while (!m_missing.empty() && m_missing.begin()->second.sinceMs + kGiveUpMs <= nowMs) {
    broken.insert(m_missing.begin()->first);
    forgetMissing(m_missing.begin()->first);
  }
  if (broken.empty()) {
    if (!m_lastSeq || !m_lastActivityMs || m_lastActivityMs + kGiveUpMs >= nowMs) return false;
    reportLoss(0, 0);
    deliverHeldInOrder();
    return true;
  }
  while (!broken.empty()) {
    // One run of numbers that follow each other, and the messages that waited right behind it.
    const uint32_t firstSeq = *broken.begin();
    uint32_t endSeq = firstSeq;
    while (broken.erase(endSeq)) ++endSeq;
    // Messages below the run have waited for nothing that could still come.
    while (!m_held.empty() && m_held.begin()->first < firstSeq) {
      deliver(m_held.begin()->second);
      m_held.erase(m_held.begin());
    }
    size_t cached = 0;
    while (m_held.contains(endSeq + static_cast<uint32_t>(cached))) ++cached;
    m_settledSeq = std::max(m_settledSeq, endSeq - 1);
    reportLoss(endSeq - firstSeq, cached);
    deliverHeldInOrder();
  }
  return true;
}

// The next message that is held back follows whatever its number.
void StreamMessageScreener::reportLoss(size_t missed, size_t cached) {
  m_lastSeq = 0;
  m_lastActivityMs = 0;
  m_context.signals().streamMessageError({m_uid, m_streamId, kErrorStreamMessagesLost,
                                          static_cast<int32_t>(missed), static_cast<int32_t>(cached)});
}

void StreamMessageScreener::deliver(const StreamLinkPacket& packet) {
  m_lastSeq = m_settledSeq = packet.streamSeq;
  m_highestSeq = std::max(m_highestSeq, m_lastSeq);
  m_lastSendTimeMs = packet.sendTimeMs;
  m_context.engineContext().eventNotifier().onStreamMessage(m_uid, m_streamId, packet.payload.data(),
                                                            packet.payload.size());
}

void StreamMessageScreener::deliverHeldInOrder() {
  while (!m_held.empty()) {
    const auto next = m_held.begin();
    log(kLogDebug, "cached data packet %u last %u", next->first, m_lastSeq);
    if (m_lastSeq && next->first != m_lastSeq + 1) return;
    deliver(next->second);
    m_held.erase(next);
  }
}

void StreamMessageScreener::endStream() {
  reportLoss(m_missing.size(), m_held.size());
  m_missing.clear();
  m_requests.clear();
  for (const auto& [seq, packet] : std::exchange(m_held, {})) {
    log(kLogDebug, "end stream to send cached data packet %u last %u", seq, m_lastSeq);
    deliver(packet);
  }
}

}  // namespace vocta::rtc
