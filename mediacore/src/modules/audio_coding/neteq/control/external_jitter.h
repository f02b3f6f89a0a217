#pragma once

#include <cstdint>
#include <optional>

#include "system_wrappers/clock.h"

namespace VoctaRTC {

// Turns the jitter that was measured outside the jitter buffer into a minimum delay.
class ExternalJitter {
 public:
  static constexpr int kMinimumMs = 100;

  explicit ExternalJitter(Clock& clock) : clock_(clock) {}

  // Flagged values are followed faster, and so are the next four. Returns the delay in ms, or nothing for a
  // negative jitter.
  std::optional<int> Update(int jitter_ms, bool flagged, int callers_minimum_ms);

 private:
  bool Boosted() const { return boost_countdown_ >= 0; }
  void Smooth(int jitter_ms);
  void UpdateAudienceMinimum(int jitter_ms, int callers_minimum_ms);

  Clock& clock_;
  int32_t smoothed_ms_ = 0;
  int32_t last_capped_ms_ = 0;
  int32_t boost_countdown_ = -1;

  // An audience would rather wait than miss a word: its delay grows at once and shrinks in steps.
  int32_t audience_minimum_ms_ = 0;
  std::optional<int64_t> audience_timer_start_ms_;
  int32_t audience_timer_length_ms_ = 80'000;
};

}  // namespace VoctaRTC
