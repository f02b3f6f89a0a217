#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>

#include "network/timer.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {

class NetworkEngine;

// Spreads the packets of a large picture over time while packets are lost. All at once they would overflow a
// narrow line with a short queue: it would lose most of each key frame, and nobody would see anything.
class VideoSpreader {
 public:
  using Send = std::function<void(VideoLinkPacket&)>;

  VideoSpreader(NetworkEngine& engine, Send send);

  // Without losses nothing is spread: a line that loses nothing is wide, or has a long queue.
  void setLossy(bool isLossy) { m_isLossy = isLossy; }
  void add(std::shared_ptr<VideoLinkPacket> packet);
  void clear();

 private:
  // The first picture isn't kept back: whoever waits for it mostly has a good line.
  static constexpr double kFirstBytes = 20'000;

  void sendDue();

  Send m_send;
  std::unique_ptr<Timer> m_timer;
  std::deque<std::shared_ptr<VideoLinkPacket>> m_waiting;
  double m_waitingBytes = 0;
  bool m_isLossy = true;     // until the losses are known
  double m_recentBytes = 0;  // of about the last second
  uint64_t m_addedMs = 0;
  double m_bytesPerMs = 0;
  double m_budget = kFirstBytes;  // negative after a packet larger than what was left
  uint64_t m_budgetMs = 0;
};

}  // namespace vocta::rtc
