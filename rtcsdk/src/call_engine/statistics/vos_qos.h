#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>

#include "protocol/call_events.h"
#include "protocol/vos_messages.h"
#include "rtc/rtc_engine_event_handler.h"

namespace vocta::rtc {

const char* getNetworkQualityName(int quality);
NetworkQuality qualityOfLoss(int lossPercent);

// The last grade of one direction, and for how many evaluations it has held.
struct QualityLevelTracker {
  void reset() { *this = {}; }
  void update(NetworkQuality grade, int lossPercent);
  // Returns 0 when there was no grade lately.
  int recentLoss() const;

  int count = 0;
  int level = kQualityUnknown;
  int value = 0;  // loss in percent
  uint64_t timeMs = 0;
};

// Grades the way to one media server and back, from the packets that both sides counted.
class VosQos {
 public:
  explicit VosQos(int linkId) : m_linkId(linkId) {}

  void reset();
  void clearRtt() { m_rttSamples.clear(); }
  // To be called for a server that has counted since before we did.
  void beginWithNextReport() { m_beginsWithNextReport = true; }

  void countAudioSent() { ++m_audioSent; }
  void countVideoSent() { ++m_videoSent; }
  void countAudioReceived() { countReceived(m_audio); }
  void countVideoReceived() { countReceived(m_video); }
  uint32_t audioSent() const { return m_audioSent; }
  uint32_t videoSent() const { return m_videoSent; }

  void onRtt(uint16_t rttMs);
  uint16_t rtt() const { return m_rttMs; }

  LinkQuality calculate(const VosPing1Response& report);
  void onSpeakerStat(const VosSpeakerStat& stat);

  // Returns the worse of both directions. `isTx` is false only when what arrives is strictly worse than what
  // leaves.
  const QualityLevelTracker& worseQuality(bool& isTx) const;

 private:
  // The counts of one kind of packet. The windows of the two directions begin and end apart: each lasts until
  // it holds enough packets for a grade. `start` holds the server's totals at their beginnings.
  struct Stream {
    uint32_t received = 0;
    LinkPacketCounts start = {};
    QualityLevelTracker tx = {};
    QualityLevelTracker rx = {};

    // A muted user sends too little for a grade. The last one holds for a while, and then only as far as the
    // way back is bad, too: the line may have changed since.
    int txLoss() const { return std::max(tx.recentLoss(), std::min(tx.value, rx.recentLoss())); }
    int rxLoss() const { return rx.recentLoss(); }
  };
  struct Grade {
    NetworkQuality quality;
    int lossPercent;
  };

  void countReceived(Stream& stream) {
    ++stream.received;
    ++m_all.received;
  }
  void grade(Stream& stream, const LinkPacketCounts& totals);
  static Grade gradeOf(int64_t sent, int64_t received);

  int m_linkId;
  bool m_beginsWithNextReport = false;
  uint16_t m_rttMs = 0;
  std::deque<uint16_t> m_rttSamples;
  uint32_t m_audioSent = 0;
  uint32_t m_videoSent = 0;
  Stream m_audio;
  Stream m_video;
  Stream m_all;
  QualityLevelTracker m_speakerTx;  // as the server's speaker statistics see it
};

}  // namespace vocta::rtc
