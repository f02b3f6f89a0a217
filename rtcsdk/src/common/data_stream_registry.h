#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <mutex>
#include <vector>

namespace vocta::rtc {

// The data streams of an engine. It gives out their ids and holds each message against the send rates. Any
// thread may call it.
class DataStreamRegistry {
 public:
  static constexpr uint16_t kReliable = 0x8000;
  static constexpr uint16_t kOrdered = 0x4000;

  // Returns whether `create` could have given out this id.
  static bool isStreamId(uint16_t id);

  struct StreamState {
    uint16_t id;
    uint32_t lastSequence;  // 0 before the first message
    uint32_t syncCount;
  };

  // Returns the id, flags included, or 0 when all streams are taken.
  uint16_t create(bool reliable, bool ordered);

  // Returns 0 and the message's number within its stream; or -2 for an unknown stream, -12 for too many
  // messages, -115 for too many bytes.
  int admit(uint16_t streamId, size_t length, uint32_t& sequence);

  std::vector<StreamState> streams() const;
  // Counts one more synchronisation of each stream, and returns the streams.
  std::vector<StreamState> nextSync();

  // Frees the streams of a call that has ended.
  void reset();

  // A leave is carried out later than it is called. The streams made in between belong to the next call.
  void onLeaveCalled();
  void onLeaveHandled();

 private:
  // What was sent during the last second.
  class RateWindow {
   public:
    void expire(uint64_t nowMs);
    void add(uint64_t nowMs, size_t bytes);
    size_t bytes() const { return m_bytes; }
    size_t messages() const { return m_sent.size(); }

   private:
    struct Sent {
      uint64_t timeMs;
      size_t bytes;
    };

    std::deque<Sent> m_sent;
    size_t m_bytes = 0;
  };

  struct Stream {
    uint32_t leavesBefore = 0;  // leaves that had been called when it was made
    uint32_t lastSequence = 0;
    uint32_t syncCount = 0;
    RateWindow window = {};
  };

  std::vector<StreamState> states() const;

  mutable std::mutex m_lock;
  std::map<uint16_t, Stream> m_streams;
  uint32_t m_leavesCalled = 0;
  uint32_t m_leavesHandled = 0;
  RateWindow m_channelWindow;
};

}  // namespace vocta::rtc
