#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "call_engine/links/send_pacer.h"

namespace vocta::rtc {

// Packets that other members asked for again, on one link of a live broadcast. They wait here until the pacer
// lets them go, at the rate at which the link sends fresh video. A smaller share wouldn't do: four viewers
// who lose a tenth each ask for a third of all packets, and once answers come too late, nobody's pictures
// move for seconds. On a strained line the media engine makes room for them.
class PacedAnswers : public PacedSender {
 public:
  enum class Media { kAudio, kVideo };
  using Send = std::function<void(Media media, std::span<const uint8_t> datagram)>;

  explicit PacedAnswers(Send send) : m_send(std::move(send)) {}

  // Forgets what waits, and starts the pacer afresh.
  void restart();

  // `key` tells a packet among those of its medium on the link.
  void addAudio(uint32_t key, size_t payloadSize, std::vector<uint8_t> datagram);
  void addVideo(uint32_t key, size_t payloadSize, std::vector<uint8_t> datagram);
  // Many may ask for the same packet: one answer serves them all.
  bool holds(Media media, uint32_t key) const { return m_keys.contains({media, key}); }
  // Whether another video packet would wait too long to be of use.
  bool isVideoFull(size_t payloadSize) const;

  void countFreshVideo(size_t payloadSize);

  // To be called every 20 ms. Answers true once a second, with the rate of the packets sent again.
  bool tick(int& resendKbps);

 private:
  struct Answer {
    uint32_t key;
    size_t size;
    uint64_t addedMs;
    std::vector<uint8_t> datagram;
  };

  bool TimeToSendPacket(uint32_t kind, uint32_t key, int64_t timeMs) override;
  int pacedKbps() const;

  Send m_send;
  std::unique_ptr<SendPacer> m_pacer;
  std::deque<Answer> m_audio;
  std::deque<Answer> m_video;
  std::set<std::pair<Media, uint32_t>> m_keys;  // of audio and video
  size_t m_waitingVideoBytes = 0;

  double m_sendRateEstimate = 500000;  // of fresh video, bits per second
  uint64_t m_estimateMs = 0;
  uint64_t m_freshBytes = 0;  // since the last estimate, like m_resentBytes
  uint64_t m_resentBytes = 0;
};

}  // namespace vocta::rtc
