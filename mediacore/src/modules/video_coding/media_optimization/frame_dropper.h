#pragma once

#include <cstdint>

#include "modules/video_coding/media_optimization/exp_filter.h"

namespace VoctaRTC {

// A leaky bucket that encoded frames fill and the target rate drains. While it overflows, captured frames are
// dropped, evenly spaced. Sizes are in kbit.
class FrameDropper {
 public:
  // No run of dropped frames lasts longer than `max_drop_time_s`, until the next Reset.
  explicit FrameDropper(float max_drop_time_s = 4);

  // Leaves it enabled or disabled.
  void Reset();
  void Enable(bool enable) { enabled_ = enable; }
  void SetRates(float kbps, float incoming_frame_rate);

  void Fill(uint32_t bytes, bool delta_frame);
  // Called once for each captured frame, before DropFrame.
  void Leak(uint32_t input_frame_rate);
  bool DropFrame();

  float ActualFrameRate(uint32_t input_frame_rate) const;

 private:
  bool KeyFramesComeWithinSpread() const;
  void CapAccumulator();
  void UpdateDropRatio();
  bool DropMostFrames(float ratio);
  bool KeepMostFrames(float ratio);

  bool enabled_ = true;
  float max_drop_time_s_;
  float target_kbps_ = 300;
  float incoming_frame_rate_ = 30;
  float accumulator_ = 0;
  float accumulator_max_ = 150;
  bool was_below_max_ = true;

  // A key frame of the usual size doesn't enter at once: it is paid for over the frames that follow.
  VCMExpFilter key_frame_size_{0.9f};
  VCMExpFilter key_frame_ratio_{0.99f};
  float key_frame_spread_ = 15;  // frames
  int32_t frames_to_compensate_ = 0;

  VCMExpFilter drop_ratio_{0.9f};
  bool drop_next_ = false;
  // The place in the cycle of frames that are dropped and frames that are kept, which begins with a drop.
  int32_t cycle_position_ = 0;
};

}  // namespace VoctaRTC
