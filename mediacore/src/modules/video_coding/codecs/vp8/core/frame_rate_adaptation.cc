#include "modules/video_coding/codecs/vp8/core/frame_rate_adaptation.h"

#include <algorithm>
#include <array>

namespace VoctaRTC::vp8 {
namespace {

constexpr int kFramesPerRound = 4;
constexpr double kRatePerStep = 4;
constexpr double kMinRate = 4;
constexpr double kMaxRate = 15;
// A larger size needs a quantizer below this share of the worst one. A larger picture takes more bits, and a
// coarser one has none to spare: on a narrow line the size would go up and down, with a key frame each time.
// A much finer one is rare on any line: the size would hardly come back.
constexpr double kQForLargerSize = 0.6;
constexpr double kNeverUp = 1e300;
constexpr double kNeverDown = -1e300;

// One step for each frame rate that is passed.
struct Rung {
  int pixels;
  std::array<double, 3> up_above;
  std::array<double, 3> down_below;
};
constexpr Rung kRungs[] = {
    {28672, {10.99, 12.99, 14.99}, {kNeverDown, kNeverDown, kNeverDown}},
    {57600, {13.99, 14.99, kNeverUp}, {3.99, kNeverDown, kNeverDown}},
    {147456, {14.99, kNeverUp, kNeverUp}, {7.01, 3.99, kNeverDown}},
    {230400, {kNeverUp, kNeverUp, kNeverUp}, {9.01, 7.01, 3.99}},
};

FrameRateAdaptation::Decision TradeRateForSize(double rate, const FrameRateAdaptation::Frame& frame) {
  // Most sizes are none of these. They take the next rung above, or they would be kept whatever the line
  // carries. A size may be rounded up a little.
  const auto rung = std::ranges::find_if(
      kRungs, [&](const Rung& candidate) { return frame.pixels <= 1.05 * candidate.pixels; });
  if (rung == std::end(kRungs)) return {.frame_rate = std::max(rate, kMinRate)};

  const bool may_grow = !frame.largest_size && frame.base_q <= kQForLargerSize * frame.worst_q;
  const int up =
      std::ranges::count_if(rung->up_above, [&](double limit) { return may_grow && rate > limit; });
  const int down = std::ranges::count_if(rung->down_below, [&](double limit) { return rate < limit; });
  rate += kRatePerStep * (down - up);
  if (up > 0) return {.frame_rate = std::min(rate, kMaxRate), .resize_step = up};
  if (down == 0 && frame.pixels == rung->pixels) rate = std::min(rate, kMaxRate);
  return {.frame_rate = rate < kMinRate + 0.01 ? kMinRate : rate, .resize_step = -down};
}

}  // namespace

FrameRateAdaptation::Decision FrameRateAdaptation::Update(const Frame& frame, double frame_rate) {
  q_sum_ += frame.base_q;
  dropped_sum_ += frame.dropped;
  if (++frames_ < kFramesPerRound) return {.frame_rate = frame_rate};

  const double rate = frame_rate + RateChange(frame);
  Restart(frame.buffer_level);
  first_round_ = false;
  return TradeRateForSize(rate, frame);
}

double FrameRateAdaptation::RateChange(const Frame& frame) const {
  const bool full = frame.buffer_level > 0.99 * frame.maximum_buffer_bits;
  const int q_margin = 2 * frame.worst_q - q_sum_;  // not negative from half the worst quantizer on
  double change = full ? 2 : 0;
  if (q_margin >= 0) change += full ? 2.5 : 0.5;
  if (q_margin >= 20) change += 0.5;
  if (q_margin >= 40) change += full ? 4.5 : 0.5;
  // The first round has a key frame in it.
  return first_round_ ? change : change - dropped_sum_ + ChangeForDrain(frame);
}

double FrameRateAdaptation::ChangeForDrain(const Frame& frame) const {
  const int64_t fall = last_buffer_level_ - frame.buffer_level;
  if (fall <= 0) return 0;
  const int64_t frames_lost = fall / std::max(frame.per_frame_bits, 1);
  if (frames_lost >= 2) return -frames_lost;

  const int below_worst = kFramesPerRound * frame.worst_q - q_sum_;
  if (below_worst > 10) return 0;
  return below_worst <= 0 || fall > frame.per_frame_bits / 2 ? -1 : -0.5;
}

}  // namespace VoctaRTC::vp8
