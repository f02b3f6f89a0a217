#pragma once

#include <cstdint>
#include <optional>
#include <shared_mutex>

#include "modules/video_coding/timing/line_estimate.h"
#include "system_wrappers/clock.h"

namespace VoctaRTC {

// Learns at which local time a frame with a given RTP timestamp arrives, jitter aside. Callable from any
// thread.
class VCMTimestampExtrapolator {
 public:
  VCMTimestampExtrapolator(Clock& clock, int32_t trace_id);

  void Reset();
  // Starts over after ten seconds without an update.
  void Update(int64_t now_ms, uint32_t timestamp, bool trace);
  // Returns the time in ms; -1 before the first update.
  int64_t ExtrapolateLocalTime(uint32_t timestamp) const;

 private:
  static constexpr double kUnknownOffsetVariance = 1e10;

  struct State {
    int64_t start_ms = 0;
    int64_t previous_ms = 0;
    int updates = 0;  // counted up to the end of the start-up
    uint32_t previous_timestamp = 0;
    int64_t previous_unwrapped = 0;
    int64_t first_unwrapped = 0;
    // Ticks since the first timestamp over ms since the start.
    LineEstimate line = {.slope = 90, .offset = 0, .covariance = {{1, 0}, {0, kUnknownOffsetVariance}}};
    // The residuals beyond the usual, summed in each direction.
    double early_sum = 0;
    double late_sum = 0;
  };

  void Restart();
  int64_t Unwrap(uint32_t timestamp) const;
  bool DelayChanged(double residual, bool trace);

  Clock& clock_;
  const int32_t trace_id_;
  mutable std::shared_mutex lock_;
  State state_;
};

}  // namespace VoctaRTC
