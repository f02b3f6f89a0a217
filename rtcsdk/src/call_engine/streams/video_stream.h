#pragma once

#include <cstdint>
#include <deque>
#include <memory>

#include "network/timer.h"
#include "protocol/link_packet.h"

namespace vocta::rtc {

class CallContext;

// The video of one user in a live broadcast: notices missing packets and asks the media servers for them, and
// holds play-out back far enough for them to come in time.
class VideoStream {
 public:
  static constexpr size_t kWindowLength = 256;

  VideoStream(CallContext& context, int streamType, uint32_t uid, size_t windowLength = kWindowLength);

  int streamType() const { return m_streamType; }
  // The delay of the way from the servers, which the play-out delay builds on.
  void setBaseDelay(int delayMs) { m_baseDelayMs = delayMs; }

  // Returns false for a packet that must be dropped: it came before, or belongs to another stream.
  bool onPacket(const VideoLinkPacket& packet);
  // Whether the packet is a late one of the stream from which the user was changed to this one.
  bool hasReplaced(const VideoLinkPacket& packet) const;

 private:
  struct Slot {
    bool isReceived = false;  // or of no interest
    bool isKeyFrame = false;
    uint8_t packetsBefore = 0;   // in its frame
    uint8_t packetsAfter = 255;  // unless they are known
    uint32_t frame = 0;
    uint64_t missedMs = 0;       // when a later packet first came
    uint64_t nextRequestMs = 0;  // 0 before the first request
  };
  using Window = std::deque<Slot>;

  bool addPacket(const VideoLinkPacket& packet, bool isResent);
  bool isBeginning(const VideoLinkPacket& packet, int lead) const;
  void beginWith(const VideoLinkPacket& packet);
  void moveWindowTo(const VideoLinkPacket& packet);
  void setNewest(const VideoLinkPacket& packet);
  void fillSlot(const VideoLinkPacket& packet);
  static void skipOtherStream(Window::iterator one, Window::iterator next);
  void measureResend(uint32_t roundTripMs);
  void measureWait(const VideoLinkPacket& packet);
  void requestMissing();
  size_t maxRequests(uint64_t now);
  void adjustDelay();
  void growWindow(int targetDelayMs);
  int targetDelay() const;
  void applyDelay();

  CallContext& m_context;
  const int m_streamType;
  const uint32_t m_uid;
  int m_delayMs;
  int m_baseDelayMs = 200;
  int m_resendMs = 200;  // from a request to its answer
  int m_resendDeviationMs = 0;
  uint16_t m_quickestWayMs = 0;  // of a packet, with the difference of the clocks
  int m_waitMs = 0;              // how much longer the recent ones took
  uint64_t m_vainRequestMs = 0;  // when a packet last had to be asked for again
  double m_savedRequests = 0;    // for a line on which no packets wait

  Window m_window;  // the last one is of m_newestSeq
  uint16_t m_newestSeq = 0;
  uint64_t m_newestMs = 0;  // when it came
  bool m_isEmpty = true;

  // The first three count the packets of the current second.
  uint32_t m_lost = 0;
  uint32_t m_received = 0;
  uint32_t m_receivedFresh = 0;
  double m_packetRate = 100;
  double m_loss = 0;

  std::unique_ptr<Timer> m_requestTimer;
  std::unique_ptr<Timer> m_adjustTimer;
};

}  // namespace vocta::rtc
