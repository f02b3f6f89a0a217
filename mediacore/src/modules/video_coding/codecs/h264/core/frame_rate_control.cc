/*
 * Fits the frame rate, and the wish for another picture size, to what the camera delivers and the
 * bitrate can carry. Before coding, limit_frames decides from the arrival history whether a
 * picture comes too soon, and lowers or raises the ceiling with the rate that the camera really
 * offers. After coding, FrameRate_Resolution_Control takes the QP and moves the current rate below
 * that ceiling or asks for another size. The two meet in f_fps_current, which sets the interval
 * for the next limit_frames, and in the count of pictures since the last intra picture.
 */
#include "modules/video_coding/codecs/h264/core/frame_rate_control.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace VoctaRTC {
namespace {

constexpr float kGoodQp = 25;
constexpr float kPoorQp = 39;
constexpr int kPicturesPerStep = 4;

struct RateStep {
  float above_qp;
  float change;
};
// Sorted from high to low, and the first row that the QP exceeds applies: 36 gives -0.5, 30 gives
// +0.1. The last row catches the rest, so exactly 25 gives +1.
constexpr RateStep kRateSteps[] = {{kPoorQp, -1}, {35, -0.5}, {29, 0.1}, {kGoodQp, 0.5}, {-1, 1}};

// Moves the entries one place back, the last first so that none is overwritten early; the oldest
// is lost.
template <typename T, size_t N>
void PushFront(std::array<T, N>& history, const T& newest) {
  std::copy_backward(history.begin(), history.end() - 1, history.end());
  history.front() = newest;
}

// Whole milliseconds, so 15 gives 66. The lower bound keeps a rate of 0 from dividing by zero.
uint32_t IntervalMs(float rate) { return 1000 / std::max(rate, 0.01f); }

}  // namespace

FrameRateControl::FrameRateControl(config_t& config)
    : config_(config),
      f_fps_config(config.frame_rate),
      f_fps_input(config.frame_rate),
      f_fps_ceiling(config.frame_rate),
      f_fps_min(config.min_frame_rate) {
  // Starts at a whole rate, 29 for 29.97, while the ceiling keeps the fraction.
  SetCurrentRate(std::trunc(config.frame_rate));
}

void FrameRateControl::wrapper_init_frame_rate_control() {
  i_frames_since_intra = i_vbv_drops = 0;
  // One empty entry is enough to cut off the past, since JudgeWindow and TrackOfferedRate look no
  // further back than a time of 0.
  limiter_history.front() = {};
}

// The current rate itself may lie below 1; the numerator may not.
void FrameRateControl::set_fps_numerator(float rate) { fps_numerator_ = std::clamp(rate, 1.0f, 1e6f); }

void FrameRateControl::SetCurrentRate(float rate) {
  f_fps_current = rate;
  set_fps_numerator(rate);
}

// A lower rate takes effect at once. A higher one leaves the ceiling where it is, and
// TrackOfferedRate then lifts it by 1 at a time as the camera proves faster.
void FrameRateControl::SetConfiguredRate(float rate) {
  f_fps_config = rate;
  f_fps_ceiling = std::min(f_fps_ceiling, rate);
  SetCurrentRate(std::min(f_fps_current, rate));
}

void FrameRateControl::ClampAndSetCurrentRate(float rate) {
  // The minimum is applied last and wins: with a ceiling of 5 and a minimum of 8 the rate is 8.
  SetCurrentRate(std::max(std::min(rate, f_fps_ceiling), f_fps_min));
}

bool FrameRateControl::limit_frames(uint32_t now_ms, bool forced) {
  const uint32_t interval_ms = IntervalMs(f_fps_current);
  const bool skip = !forced && ComesTooSoon(now_ms, interval_ms);
  // Recorded after the decision, so the picture isn't compared with itself. A skipped one stays in
  // the history with 0 ms granted, because it still counts for the camera's rate.
  PushFront(limiter_history, {now_ms, skip ? 0 : interval_ms});
  // Waits for about a second of pictures since the intra picture. A time of 0 marks an empty entry
  // and can't be measured from.
  if (i_frames_since_intra >= f_fps_config && now_ms != 0) TrackOfferedRate(now_ms);
  return skip;
}

// At 15 pictures a second the interval is 66 ms: less than 33 ms after the last accepted picture
// is too soon, more than 66 ms is fine. In between, the windows decide, shortest first, and if
// none does the picture is accepted.
bool FrameRateControl::ComesTooSoon(uint32_t now_ms, uint32_t interval_ms) const {
  const auto accepted =
      std::find_if(limiter_history.begin(), limiter_history.end(),
                   [](const Arrival& arrival) { return arrival.time_ms && arrival.granted_ms; });
  if (accepted != limiter_history.end()) {
    const uint32_t elapsed_ms = now_ms - accepted->time_ms;
    if (elapsed_ms < interval_ms / 2) return true;
    if (elapsed_ms > interval_ms) return false;
  }

  const uint32_t tolerance_ms = f_fps_input > 1 ? IntervalMs(f_fps_input) : interval_ms;
  for (uint32_t window_ms : {200, 400, 600, 800, 1000}) {
    if (interval_ms > window_ms) continue;
    const Verdict verdict = JudgeWindow(now_ms, window_ms, tolerance_ms);
    if (verdict != Verdict::kUndecided) return verdict == Verdict::kSkip;
  }
  return false;
}

// Compares the time granted to the window's pictures with the time that has passed.
FrameRateControl::Verdict FrameRateControl::JudgeWindow(uint32_t now_ms, uint32_t window_ms,
                                                        uint32_t tolerance_ms) const {
  uint32_t granted_ms = 0;
  uint32_t span_ms = 0;
  for (const Arrival& arrival : limiter_history) {
    if (arrival.time_ms == 0) return Verdict::kUndecided;
    granted_ms += arrival.granted_ms;
    span_ms = now_ms - arrival.time_ms;
    if (span_ms <= window_ms) continue;
    if (&arrival == &limiter_history.front()) return Verdict::kUndecided;
    break;
  }
  if (granted_ms > span_ms + tolerance_ms) return Verdict::kSkip;
  // The span is tested first because the unsigned subtraction would wrap around below the
  // tolerance.
  return span_ms < tolerance_ms || granted_ms < span_ms - tolerance_ms ? Verdict::kAccept
                                                                       : Verdict::kUndecided;
}

void FrameRateControl::TrackOfferedRate(uint32_t now_ms) {
  const auto oldest = std::find_if(
      limiter_history.begin() + 1, limiter_history.end(),
      [&](const Arrival& arrival) { return arrival.time_ms == 0 || now_ms - arrival.time_ms > 1000; });
  if (oldest == limiter_history.end() || oldest->time_ms == 0) return;

  // The longest interval is left out: a camera that has paused isn't slow.
  const auto others = oldest - limiter_history.begin() - 1;
  // With a single interval nothing is left once the longest is taken out, and the division below
  // would be by zero.
  if (others == 0) return;
  uint32_t longest_ms = 0;
  for (auto arrival = limiter_history.begin(); arrival != oldest; ++arrival) {
    longest_ms = std::max(longest_ms, arrival->time_ms - std::next(arrival)->time_ms);
  }
  // Arrivals 100 ms apart, the oldest 1100 ms back: ten others in 1100 - 100 ms give a rate of 10.
  const float rate = others * 1000.0f / (now_ms - oldest->time_ms - longest_ms);
  // A shortfall of less than a fifth counts as the full rate: of 15, an offered 13 is taken as 15
  // but 11 as 11.
  f_fps_input = f_fps_config - rate >= 0.2 * f_fps_config ? rate : f_fps_config;
  // The ceiling moves by 1 per picture and stops near the target: from 15 with an input of 10 it
  // falls to 11.
  if (f_fps_input < f_fps_ceiling - 1) {
    f_fps_ceiling -= 1;
  } else if (f_fps_input > f_fps_ceiling + 0.5) {
    f_fps_ceiling = std::min(f_fps_ceiling + 1, f_fps_config);
  }
  ClampAndSetCurrentRate(f_fps_current);
}

void FrameRateControl::FrameRate_Resolution_Control(bool intra, float qp, int32_t kbps) {
  if (intra) {
    i_frames_since_intra = 0;
    f_fps_input = f_fps_config;
  }
  // Must come before UpdateAverages, which divides by this count; an intra picture makes it 1.
  ++i_frames_since_intra;
  UpdateAverages(qp, kbps);

  const bool steps = i_frames_since_intra % kPicturesPerStep == 0;
  // A request stands until the next picture is coded, then it is made anew or withdrawn.
  config_.resolution_request = kKeepResolution;
  switch (config_.control_mode) {
    case kControlBoth:
      if (!steps) break;
      config_.frame_rate_switch = config_.resolution_switch = true;
      StepFrameRate();
      // Needs the rate that StepFrameRate has just set. A larger size is asked for when the rate
      // is already near its ceiling, a smaller one when it is near its minimum.
      config_.resolution_request =
          RequestByQp(f_fps_current > f_fps_ceiling - 0.4, f_fps_current < f_fps_min + 0.4);
      break;
    case kControlResolution:
      config_.frame_rate_switch = false;
      config_.resolution_switch = true;
      config_.resolution_request = RequestByQp(true, true);
      break;
    case kControlFrameRate:
      if (steps) {
        config_.frame_rate_switch = true;
        config_.resolution_switch = false;
        StepFrameRate();
      }
      // A hint waits here until things have settled, is passed on once and then cleared.
      if (!Settled()) break;
      if (i_resolution_hint == kLowerResolution || i_resolution_hint == kRaiseResolution) {
        config_.resolution_request = i_resolution_hint;
      }
      i_resolution_hint = kKeepResolution;
      break;
  }
}

void FrameRateControl::UpdateAverages(float qp, int32_t kbps) {
  PushFront(f_qp_history, qp);
  const int32_t count = i_frames_since_intra;
  // A plain mean while the history still fills after an intra picture, then a running average in
  // which a new picture weighs 2%.
  f_qp_smoothed = count > std::ssize(f_qp_history)
                      ? 0.98 * f_qp_smoothed + 0.02 * qp
                      : std::reduce(f_qp_history.begin(), f_qp_history.begin() + count) / count;
  if (f_bitrate_slow < 1) {
    f_bitrate_fast = f_bitrate_slow = kbps;
  } else {
    f_bitrate_fast = 0.98 * f_bitrate_fast + 0.02 * kbps;
    // If 100 kbit/s turns into 200, the first such picture moves the fast average to 102 and the
    // slow one to 100.5.
    f_bitrate_slow = 0.995 * f_bitrate_slow + 0.005 * kbps;
  }
}

// Runs at multiples of four pictures since the intra picture, so the four QPs averaged here don't
// reach back before it.
void FrameRateControl::StepFrameRate() {
  const float qp =
      std::reduce(f_qp_history.begin(), f_qp_history.begin() + kPicturesPerStep) / kPicturesPerStep;
  const RateStep& step = *std::find_if(std::begin(kRateSteps), std::end(kRateSteps) - 1,
                                       [&](const RateStep& candidate) { return qp > candidate.above_qp; });
  // Dropped pictures lower the rate directly: 15 with two drops and a mean QP of 36 becomes 15 - 2
  // - 0.5 = 12.5.
  ClampAndSetCurrentRate(f_fps_current - i_vbv_drops + step.change);
  i_vbv_drops = 0;
}

// Between 25 and 39, both included, the size is kept, which stops it from swinging back and forth.
int32_t FrameRateControl::RequestByQp(bool may_raise, bool may_lower) const {
  if (!Settled()) return kKeepResolution;
  if (may_raise && f_qp_smoothed < kGoodQp) return kRaiseResolution;
  return may_lower && f_qp_smoothed > kPoorQp ? kLowerResolution : kKeepResolution;
}

}  // namespace VoctaRTC
