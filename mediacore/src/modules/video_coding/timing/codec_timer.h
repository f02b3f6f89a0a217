#pragma once

#include <cstdint>

#include "modules/video_coding/shared/recent_maximum.h"

namespace VoctaRTC {

// The time to allow for decoding a frame: the longest of the last ten seconds.
class VCMCodecTimer {
 public:
  void Reset() { *this = {}; }

  // Returns the time measured.
  int32_t StopTimer(int64_t start_ms, int64_t now_ms) {
    const auto time_ms = static_cast<int32_t>(now_ms - start_ms);
    if (samples_to_ignore_ > 0) {
      --samples_to_ignore_;
    } else {
      history_.Add(time_ms, now_ms);
      required_ms_ = history_.Max(now_ms);
    }
    return time_ms;
  }

  // The time is never negative.
  int32_t RequiredDecodeTimeMs() const { return required_ms_; }

 private:
  int samples_to_ignore_ = 5;  // a decoder that starts is slow
  RecentMaximum history_;
  int32_t required_ms_ = 0;
};

}  // namespace VoctaRTC
