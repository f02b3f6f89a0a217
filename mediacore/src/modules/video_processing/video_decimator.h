#pragma once

#include <cstdint>

#include "modules/video_processing/frame_rate_history.h"

namespace VoctaRTC {

// Picks the frames to drop so that a stream comes down to a target rate, spreading them evenly. For each
// frame call UpdateIncomingframe_rate, then DropFrame. Time is TickTime's.
class VPMVideoDecimator {
 public:
  void Reset() { *this = {}; }
  void EnableTemporalDecimation(bool enable) { enabled_ = enable; }
  // Both refuse 0 with kVpmParameterError. The target is never above the maximum.
  int32_t SetMaxFramerate(uint32_t rate);
  int32_t SetTargetframe_rate(uint32_t rate);

  // Notes that a frame arrives now.
  void UpdateIncomingframe_rate();
  bool DropFrame();

  // Estimates the incoming rate anew.
  uint32_t Decimatedframe_rate();
  // Returns the incoming rate as estimated last.
  uint32_t Inputframe_rate() const { return static_cast<uint32_t>(incoming_rate_ + 0.5f); }

 private:
  void EstimateRate(int64_t now_ms);
  bool DropOneOfSeveral(int32_t incoming, int32_t overshoot);
  bool KeepOneOfSeveral(int32_t overshoot);

  bool enabled_ = true;
  uint32_t target_rate_ = 30;
  uint32_t max_rate_ = 30;
  FrameRateHistory arrivals_;
  float incoming_rate_ = 0;
  int32_t overshoot_modifier_ = 0;  // what the whole-numbered pattern left over
  int32_t drop_count_ = 0;
  int32_t keep_count_ = 0;
};

}  // namespace VoctaRTC
