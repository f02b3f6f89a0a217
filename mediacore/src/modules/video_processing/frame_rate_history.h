#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace VoctaRTC {

// When the last frames of a stream came, in ms.
class FrameRateHistory {
 public:
  // The frames of the last two seconds, without the newest: each stands for the interval that follows it.
  struct Window {
    int32_t frames = 0;
    int64_t duration_ms = 0;  // from the oldest of them until now
  };

  void Add(int64_t now_ms) {
    std::shift_right(times_.begin(), times_.end(), 1);
    times_[0] = now_ms;
  }

  Window WindowAt(int64_t now_ms) const {
    Window window;
    for (size_t i = 1; i + 1 < times_.size() && times_[i] > 0 && now_ms - times_[i] <= kWindowMs; ++i) {
      window = {window.frames + 1, now_ms - times_[i]};
    }
    return window;
  }

  // Returns 0 before the first frame.
  int64_t newest() const { return times_[0]; }

 private:
  static constexpr int64_t kWindowMs = 2000;

  std::array<int64_t, 90> times_ = {};  // newest first
};

}  // namespace VoctaRTC
