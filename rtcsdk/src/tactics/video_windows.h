#pragma once

#include <cstdint>
#include <map>

#include "context/video_stats_report.h"
#include "protocol/link_packet.h"
#include "tactics/tactics_messages.h"

// What is seen of video between two ticks of a tactics engine.
namespace vocta::rtc::netob {

// Tells how far numbers that wrap at `kBits` bits have come since the first that wasn't 0.
template <int kBits>
class NumberSpan {
 public:
  void moveTo(uint32_t number) {
    m_last = number & kMask;
    if (!m_first) m_first = m_last;
    m_hasBegun = true;
  }
  void moveToIfLater(uint32_t number) {
    if (!m_hasBegun || ((number - m_last) & kMask) <= kMask / 2) moveTo(number);
  }
  uint32_t length() const { return (m_last - m_first) & kMask; }

 private:
  static constexpr uint32_t kMask = (1u << kBits) - 1;

  uint32_t m_first = 0;
  uint32_t m_last = 0;
  bool m_hasBegun = false;
};

struct PacketWindow {
  uint32_t bytes = 0;
  NumberSpan<24> frames;
  NumberSpan<16> packets;

  uint32_t kilobits() const { return bytes * 8 / 1000; }
};

// The video of this client: its main stream's packets, and what the media engine last said.
class SentVideoStats {
 public:
  void onPacket(const VideoLinkPacket& packet);
  void onVideoStat(const VideoStatsReport& report);

  TacticsVideoQuality quality() const;
  uint32_t fec() const { return m_fec; }
  const PacketWindow& window() const { return m_window; }

 private:
  TacticsVideoQuality m_localVideo;
  uint32_t m_fec = 0;
  PacketWindow m_window;
};

// The video of one other user.
class VideoPeerStats {
 public:
  void onPacket(const VideoLinkPacket& packet, uint64_t nowMs);
  void onTransportLoss(uint32_t percent) { m_figures.lost3rd = percent; }
  void onVideoStat(const VideoStatsReport::Remote& report);

  // Also logs the figures, with the losses of our own links.
  TacticsPeerVideo describe(uint32_t uid, const TacticsSender& self) const;
  // Starts counting anew, but keeps frames that may still become complete.
  void startWindow(uint64_t nowMs);

 private:
  struct VideoFrameProgress {
    uint64_t lastPacketMs = 0;
    uint64_t receivedIndexes = 0;  // one bit for each
    bool isComplete = false;
  };
  // The media engine's own values for figures that the packets give, too.
  struct EngineRates {
    uint32_t kbps = 0;
    uint32_t fps = 0;
    uint32_t packetRate = 0;
  };

  TacticsPeerVideo m_figures;
  EngineRates m_rates;
  PacketWindow m_window;
  std::map<uint32_t, VideoFrameProgress> m_frames;  // by number
};

}  // namespace vocta::rtc::netob
