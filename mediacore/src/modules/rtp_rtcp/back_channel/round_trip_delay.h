#pragma once

#include <array>
#include <cstdint>

namespace VoctaRTC {

// Returns a least delay that has come closer to a longer one: it is halfway after some 20 reports.
constexpr int64_t RaisedTo(int64_t delay_ms, int64_t least_ms) {
  return least_ms + (delay_ms - least_ms + 31) / 32;
}

// The time from encoding a frame to hearing that it was decoded. All times are in ms.
class RoundTripDelay {
 public:
  void OnEncoded(uint32_t frame_number, int64_t now_ms);
  // Returns false when it isn't known when the frame was encoded.
  bool OnConfirmed(uint32_t frame_number, int64_t report_time_ms);
  // Takes the latest delay as the way's own, and forgets the earlier ones: they would lower the minimum
  // again.
  void Rebase();
  // Brings the minimum closer to the average.
  void RaiseMinimum();

  // While there is no average, all delays but the latest are 0.
  bool HasAverage() const { return sample_count_ == kSamples; }
  // Whether the first frames show that the way itself is long. A line that needs as long for a key frame
  // because it is narrow needs longer still for the next. False once there is an average, which may hold a
  // queue.
  bool IsFar() const;
  // Whether the next report after that of `reported_frame` is so late that the line must still be busy with
  // earlier frames. Network reports come once a second, and by then a queue has overflowed.
  bool LacksReports(uint32_t reported_frame, int64_t now_ms) const;
  // Whether frames stay late although none was sent for half a second before each: a queue of ours would
  // have emptied.
  bool StaysLateAfterPauses() const { return late_after_pauses_ >= 3; }
  bool IsSpike() const { return HasAverage() && latest_ > 600 && 4 * average_ < latest_; }

  int64_t latest() const { return latest_; }
  int64_t average() const { return average_; }
  int64_t long_term() const { return long_term_; }
  int64_t minimum() const { return minimum_; }

 private:
  static constexpr int kSamples = 16;

  void SetMinimum(int64_t ms);
  // Whether a delay is much more than the way itself takes. The first frame has the way to itself.
  bool IsLate(int64_t delay_ms) const;
  int64_t SinceEncoding(uint32_t frame_number, int64_t now_ms) const;

  std::array<uint32_t, 256> encode_times_ = {};  // by frame number; they wrap, and 0 is none
  std::array<int32_t, kSamples> samples_ = {};
  int sample_count_ = 0;
  int sample_index_ = 0;
  int late_after_pauses_ = 0;  // frames in a row
  uint32_t first_frame_ = 0;   // the confirmation of a key frame comes twice
  uint32_t newest_frame_ = 0;
  uint32_t encoded_frame_ = 0;
  int64_t latest_ = 0;
  int64_t average_ = 0;
  int64_t long_term_ = 0;
  int64_t minimum_ = 0;
};

}  // namespace VoctaRTC
