#include "modules/video_coding/media_optimization/frame_dropper.h"

#include <algorithm>
#include <cmath>

namespace VoctaRTC {
namespace {

constexpr float kWindowS = 0.5f;  // the bucket overflows beyond this much of the target rate
constexpr float kCapS = 3;        // and never holds more than this
constexpr float kTinyRatio = 1e-5f;

}  // namespace

FrameDropper::FrameDropper(float max_drop_time_s) : max_drop_time_s_(max_drop_time_s) {
  key_frame_ratio_.Apply(1, 1.0f / 300);
  drop_ratio_.Apply(1, 0);
}

void FrameDropper::Reset() {
  const bool enabled = enabled_;
  *this = FrameDropper();
  enabled_ = enabled;
}

void FrameDropper::SetRates(float kbps, float incoming_frame_rate) {
  accumulator_max_ = kbps * kWindowS;
  if (target_kbps_ > 0 && kbps < target_kbps_ && accumulator_ > accumulator_max_) {
    accumulator_ *= kbps / target_kbps_;
  }
  target_kbps_ = kbps;
  CapAccumulator();
  incoming_frame_rate_ = incoming_frame_rate;
}

void FrameDropper::Fill(uint32_t bytes, bool delta_frame) {
  if (!enabled_) return;
  float kbit = 8.0f * bytes / 1000;
  key_frame_ratio_.Apply(1, delta_frame ? 0 : 1);
  if (!delta_frame) {
    kbit = std::max(kbit - key_frame_size_.Apply(1, kbit), 0.0f);
    const float frames = KeyFramesComeWithinSpread() ? 1 / key_frame_ratio_.Value() : key_frame_spread_;
    frames_to_compensate_ = static_cast<int32_t>(frames + 0.5f);
  }
  accumulator_ += kbit;
  CapAccumulator();
}

void FrameDropper::Leak(uint32_t input_frame_rate) {
  if (!enabled_ || input_frame_rate < 1 || target_kbps_ < 0) return;
  key_frame_spread_ = 0.5f * input_frame_rate;
  float budget = target_kbps_ / input_frame_rate;
  if (frames_to_compensate_ > 0) {
    budget -= KeyFramesComeWithinSpread() ? key_frame_size_.Value() * key_frame_ratio_.Value()
                                          : key_frame_size_.Value() / key_frame_spread_;
    --frames_to_compensate_;
  }
  accumulator_ = std::max(accumulator_ - budget, 0.0f);
  UpdateDropRatio();
}

bool FrameDropper::DropFrame() {
  if (!enabled_) return false;
  if (drop_next_) {
    drop_next_ = false;
    cycle_position_ = 0;
  }
  const float ratio = drop_ratio_.Value();
  if (ratio >= 0.5f) return DropMostFrames(ratio);
  if (ratio > 0) return KeepMostFrames(ratio);
  cycle_position_ = 0;
  return false;
}

float FrameDropper::ActualFrameRate(uint32_t input_frame_rate) const {
  return input_frame_rate * (enabled_ ? 1 - drop_ratio_.Value() : 1);
}

bool FrameDropper::KeyFramesComeWithinSpread() const {
  return key_frame_ratio_.Value() > kTinyRatio && 1 / key_frame_ratio_.Value() < key_frame_spread_;
}

void FrameDropper::CapAccumulator() { accumulator_ = std::min(accumulator_, target_kbps_ * kCapS); }

void FrameDropper::UpdateDropRatio() {
  const bool overflows = accumulator_ > accumulator_max_;
  if (overflows && was_below_max_) drop_next_ = true;
  drop_ratio_.UpdateBase(accumulator_ > 1.3f * accumulator_max_ ? 0.8f : 0.9f);
  drop_ratio_.Apply(1, overflows ? 1 : 0);
  was_below_max_ = accumulator_ < accumulator_max_;
}

// Drops a run of frames, then keeps one.
bool FrameDropper::DropMostFrames(float ratio) {
  const auto run = static_cast<int32_t>(1 / std::max(1 - ratio, kTinyRatio) - 1 + 0.5f);
  const auto longest_run = static_cast<int32_t>(incoming_frame_rate_ * max_drop_time_s_);
  const bool drop = cycle_position_ < std::min(run, longest_run);
  cycle_position_ = drop ? cycle_position_ + 1 : 0;
  return drop;
}

// Drops one frame, then keeps a run. The ratio only decays towards 0, so the run may exceed any integer.
bool FrameDropper::KeepMostFrames(float ratio) {
  const double run = std::trunc(1.0 / ratio - 1 + 0.5);
  const bool drop = cycle_position_ == 0;
  cycle_position_ = cycle_position_ < run ? cycle_position_ + 1 : 0;
  return drop;
}

}  // namespace VoctaRTC
