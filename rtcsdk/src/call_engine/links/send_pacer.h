#pragma once

#include <array>
#include <cstdint>
#include <deque>

namespace vocta::rtc {

// Whose packets wait in a SendPacer.
class PacedSender {
 public:
  virtual ~PacedSender() = default;
  // Sends the packet, whose turn has come. Returning false keeps it in its queue.
  virtual bool TimeToSendPacket(uint32_t kind, uint32_t key, int64_t timeMs) = 0;
};

// Spreads packets over time, so that a burst of them doesn't drown the rest of the link. It keeps only their
// order and their size, and lends out a budget of bytes that grows with the rate.
class SendPacer {
 public:
  // The queues in the order of their urgency; the numbers are those of the caller's queues.
  enum Queue { kAudio = 0, kVideo = 2, kPadding = 3 };

  // `rateKbps` is multiplied by `factor`, here and in `setRate`.
  SendPacer(PacedSender& sender, int rateKbps, float factor);

  void setRate(int rateKbps);
  // A negative `timeMs` stands for the present time.
  void enqueue(Queue queue, uint32_t kind, uint32_t key, int64_t timeMs, int size);
  // Sends what the budget allows. To be called every few milliseconds.
  void process();
  // How long the longest waiting packet has waited.
  int64_t queuedAge() const;

 private:
  struct Record {
    uint32_t kind;
    uint32_t key;
    int64_t timeMs;
    int size;
  };

  void refill(int64_t nowMs);
  std::deque<Record>* nextQueue(int64_t nowMs);
  // What the rate sends in this time, in bytes.
  int bytesIn(int64_t ms) const { return static_cast<int>(ms * m_rateKbps / 8); }

  PacedSender& m_sender;
  float m_factor;
  int m_rateKbps;
  int m_tokens;  // bytes; negative after a packet larger than the budget
  int64_t m_lastRefillMs;
  int64_t m_lastSendMs = 0;
  std::array<std::deque<Record>, 3> m_queues;
};

}  // namespace vocta::rtc
