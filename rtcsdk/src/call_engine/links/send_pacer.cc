/*
 * Hands queued packets to the sender in the order of their urgency while a budget of bytes is
 * positive. `process` refills the budget from the elapsed time, then `nextQueue` picks the queue
 * for one packet after another, and the size of each is taken off. A single packet may overdraw
 * the budget; the debt delays those behind it.
 */
#include "call_engine/links/send_pacer.h"

#include <algorithm>

#include "common/clock.h"

namespace vocta::rtc {
namespace {

constexpr int64_t kInitialBudgetMs = 5;
constexpr int64_t kRefillIntervalMs = 100;
constexpr int64_t kMaxRefillMs = 200;
constexpr int64_t kMaxDebtMs = 100;
// After this long without budget a packet goes all the same.
constexpr int64_t kMaxSilenceMs = 200;

int64_t nowMs() { return static_cast<int64_t>(steadyMs()); }

}  // namespace

SendPacer::SendPacer(PacedSender& sender, int rateKbps, float factor)
    : m_sender(sender),
      m_factor(factor),
      m_rateKbps(static_cast<int>(rateKbps * factor)),
      m_tokens(bytesIn(kInitialBudgetMs)),
      m_lastRefillMs(nowMs()) {}

void SendPacer::setRate(int rateKbps) { m_rateKbps = static_cast<int>(rateKbps * m_factor); }

void SendPacer::enqueue(Queue queue, uint32_t kind, uint32_t key, int64_t timeMs, int size) {
  // The caller's numbers 0, 2 and 3 become the indexes 0, 1 and 2, in which order `nextQueue`
  // looks.
  const size_t index = queue == kAudio ? 0 : queue == kVideo ? 1 : 2;
  m_queues[index].push_back({kind, key, timeMs < 0 ? nowMs() : timeMs, size});
}

void SendPacer::process() {
  const int64_t now = nowMs();
  refill(now);
  while (std::deque<Record>* queue = nextQueue(now)) {
    const Record& next = queue->front();
    m_lastSendMs = now;
    // At 80 kbit/s a 1500-byte packet on a budget of 50 would leave -1450; the debt stops at
    // -1000, which is 100 ms of the rate.
    m_tokens = std::max(m_tokens - next.size, -bytesIn(kMaxDebtMs));
    // A refused packet has been charged already and stays at the front for a later call.
    if (!m_sender.TimeToSendPacket(next.kind, next.key, next.timeMs)) return;
    queue->pop_front();
  }
}

int64_t SendPacer::queuedAge() const {
  const int64_t now = nowMs();
  int64_t oldest = now;
  for (const auto& queue : m_queues) {
    if (!queue.empty()) oldest = std::min(oldest, queue.front().timeMs);
  }
  return now - oldest;
}

// Budget that was left over is lost, but what was sent beyond the budget is still owed.
void SendPacer::refill(int64_t now) {
  const int64_t elapsed = now - m_lastRefillMs;
  if (elapsed < kRefillIntervalMs) return;
  m_lastRefillMs = now;
  // At 80 kbit/s a gap of 300 ms brings 2000 bytes, not 3000.
  m_tokens = bytesIn(std::min(elapsed, kMaxRefillMs)) + std::min(m_tokens, 0);
}

std::deque<SendPacer::Record>* SendPacer::nextQueue(int64_t now) {
  const bool hasBudget = m_tokens > 0;
  if (!hasBudget && now - m_lastSendMs <= kMaxSilenceMs) return nullptr;
  // Padding, the last queue, goes only with budget.
  const size_t queues = hasBudget ? m_queues.size() : m_queues.size() - 1;
  for (size_t i = 0; i < queues; ++i) {
    if (!m_queues[i].empty()) return &m_queues[i];
  }
  return nullptr;
}

}  // namespace vocta::rtc
