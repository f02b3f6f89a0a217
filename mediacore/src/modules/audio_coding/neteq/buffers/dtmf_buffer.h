#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <optional>
#include <span>

namespace VoctaRTC {

// A telephone event (RFC 4733): a key pressed.
struct DtmfEvent {
  uint32_t timestamp = 0;  // of its start
  int32_t event_no = 0;    // 0 to 15: the digits, *, #, A to D
  int32_t volume = 0;      // dB below full level, 0 to 36
  int32_t duration = 0;    // in timestamps
  bool end_bit = false;    // the duration is final
};

// The telephone events received, in playing order.
class DtmfBuffer {
 public:
  enum Result : int {
    kOk = 0,
    kInvalidPointer = 1,
    kPayloadTooShort = 2,
    kInvalidEventParameters = 3,
    kInvalidSampleRate = 4,
  };

  explicit DtmfBuffer(int sample_rate_hz) { SetSampleRate(sample_rate_hz); }

  Result SetSampleRate(int sample_rate_hz);
  void Flush() { events_.clear(); }
  bool Empty() const { return events_.empty(); }
  size_t Length() const { return events_.size(); }

  static Result ParseEvent(uint32_t rtp_timestamp, std::span<const uint8_t> payload, DtmfEvent* event);
  // A repetition only prolongs or ends the event that is there.
  Result InsertEvent(const DtmfEvent& event);
  // Returns the event that sounds at this time. One whose end hasn't come goes on for up to 70 ms.
  std::optional<DtmfEvent> GetEvent(uint32_t current_timestamp);

 private:
  std::list<DtmfEvent> events_;
  uint32_t max_extrapolation_samples_ = 0;
  uint32_t frame_length_samples_ = 0;
};

}  // namespace VoctaRTC
