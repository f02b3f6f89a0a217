#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>

namespace VoctaRTC::vp8 {

// Holds the encoder to a frame rate below that of the camera.
class FrameLimiter {
 public:
  // Whether a picture comes too soon.
  bool limit_frames(int64_t now_ms, double frame_rate) const {
    const int interval = IntervalMs(frame_rate);
    if (recent_.empty() || now_ms - recent_.front().time_ms > interval) return false;
    if (now_ms - recent_.front().time_ms < interval / 2) return true;

    // It may be a little early, as long as the last second isn't overbooked.
    const int tolerance = interval / 8;
    int booked = 0;
    for (const Entry& entry : recent_) {
      if (entry.time_ms < now_ms + tolerance - 1000)
        return booked > 0 && booked + interval > 1000 + tolerance;
      booked += entry.interval_ms;
    }
    return false;
  }

  // Called for each picture that is coded.
  void update_frame_time(int64_t now_ms, double frame_rate) {
    recent_.push_front({.time_ms = now_ms, .interval_ms = IntervalMs(frame_rate)});
    if (recent_.size() > kMaxEntries) recent_.pop_back();
  }

 private:
  static constexpr size_t kMaxEntries = 72;

  struct Entry {
    int64_t time_ms;
    int interval_ms;
  };

  static int IntervalMs(double frame_rate) { return static_cast<int>(1000 / frame_rate); }

  std::deque<Entry> recent_;  // newest first
};

}  // namespace VoctaRTC::vp8
