/*
 * Decides from band levels, block by block, whether the far end, the near end and the lowest near
 * band are active. A tracker sums rises and falls: enough rise switches it on, enough fall
 * switches it off, and a small countermove clears the sums. Level pairs separately follow a
 * minimum and maximum, whose midpoint IsNearEndLow uses. Update feeds them all; UpdateSpeechHold
 * relies on the low-frequency tracker's state.
 */
#include "modules/audio_processing/echo_canceller/activity.h"

#include <algorithm>
#include <cstdlib>

#include "modules/audio_processing/float_math.h"

// Moves the value toward the input by 1/2^shift of the gap: from 1000 toward 1800 with shift_up 3
// gives 1100. The shift drops the remainder, so a gap below 2^shift moves nothing.
int16_t VrtcAec_AsymFilt(int16_t value, int16_t input, int shift_up, int shift_down) {
  if (value == 32767 || value == -32768) return input;
  return static_cast<int16_t>(value > input ? value - ((value - input) >> shift_down)
                                            : value + ((input - value) >> shift_up));
}

namespace VoctaRTC::aec {
namespace {

constexpr float kPairStepsPerDb = 70;
constexpr float kLowFrequencyRise = 10;
constexpr float kLowFrequencyReset = 3;

}  // namespace

void SlopeTracker::Start(float level) {
  started_ = true;
  previous_ = maximum_ = level;
  // A first level of 30 thus gives a spread of -20, which blocks a start until the two have moved
  // apart.
  minimum_ = 50;
  Switch(false);
}

void SlopeTracker::Switch(bool active) {
  // Also called with the state unchanged, just to clear the sums.
  active_ = active;
  rise_ = fall_ = 0;
}

void ActivityTracker::AnalyzeSignal(float level) {
  if (!started_) return Start(level);
  if (level > maximum_ && level < 55) {
    maximum_ = level;
  } else if (level < minimum_ && level > 18) {
    minimum_ = level;
  }
  active_ ? WatchForEnd(level) : WatchForStart(level);
  previous_ = level;
}

void ActivityTracker::WatchForEnd(float level) {
  if (level >= previous_) {
    rise_ += level - previous_;
    if (rise_ > thresholds_.reset) Switch(true);
    return;
  }
  fall_ += previous_ - level;
  // Ends after a full fall below the middle, after half of it below half the middle, or close to
  // the minimum however small the fall.
  if ((fall_ >= thresholds_.rise && level < middle()) ||
      (fall_ >= thresholds_.rise / 2 && level < middle() / 2) || level < minimum_ + thresholds_.reset) {
    Switch(false);
  }
}

void ActivityTracker::WatchForStart(float level) {
  if (level <= previous_) {
    fall_ += previous_ - level;
    if (fall_ > thresholds_.reset) Switch(false);
    return;
  }
  rise_ += level - previous_;
  const bool is_steep = rise_ >= thresholds_.rise && level >= middle();
  const bool is_loud =
      rise_ >= thresholds_.rise / 2 && level >= thresholds_.activation_level && level > middle();
  if ((is_steep || is_loud) && maximum_ - minimum_ > thresholds_.rise) Switch(true);
}

void LowFrequencyTracker::AnalyzeSignal(float level, bool follows_minimum) {
  if (!started_ || level < 0) return Start(level);
  maximum_ = std::max(maximum_, level);
  if (follows_minimum && level > 20) minimum_ = std::min(minimum_, level);
  active_ ? WatchForEnd(level) : WatchForStart(level);
  previous_ = level;
}

void LowFrequencyTracker::WatchForEnd(float level) {
  constexpr int kMaxStableBlocks = 50;
  // The cast drops the fraction, so a change of 2.9 still counts as stable.
  const bool is_stable = std::abs(static_cast<int>(level - previous_)) <= 2 && level < middle();
  stable_blocks_ = is_stable ? stable_blocks_ + 1 : 0;
  if (level < previous_) {
    fall_ += previous_ - level;
    // After more than 50 stable blocks the slightest fall ends it, without a total fall of 10.
    if ((stable_blocks_ > kMaxStableBlocks || fall_ >= kLowFrequencyRise) && level < middle()) Switch(false);
    return;
  }
  rise_ += level - previous_;
  if (rise_ > kLowFrequencyReset) {
    Switch(true);
    stable_blocks_ = 0;
  }
}

void LowFrequencyTracker::WatchForStart(float level) {
  if (level <= previous_) {
    fall_ += previous_ - level;
    if (fall_ > kLowFrequencyReset) Switch(false);
    return;
  }
  rise_ += level - previous_;
  if (level >= 30 && rise_ >= kLowFrequencyRise && maximum_ - minimum_ > kLowFrequencyRise) {
    Switch(true);
    stable_blocks_ = 0;
  }
}

void LevelPair::Update(float level, bool settling) {
  constexpr int kFast = 3;
  constexpr int kSlow = 10;
  const int16_t input = TruncateToS16(kPairStepsPerDb * level);
  // The minimum falls by 1/8 of the gap and rises by 1/1024, the maximum the other way round; a
  // slow move needs a gap of 1024 steps, over 14 dB.
  minimum_ = settling ? input : VrtcAec_AsymFilt(minimum_, input, kSlow, kFast);
  maximum_ = settling ? input : VrtcAec_AsymFilt(maximum_, input, kFast, kSlow);
}

bool LevelPair::IsBelowMidpoint(float level) const {
  // Extremes of 20 and 50 dB are 1400 and 3500 steps, so the midpoint is 2450, or 35 dB.
  const int midpoint = minimum_ + (maximum_ - minimum_) / 2;
  return kPairStepsPerDb * level < static_cast<float>(midpoint);
}

void Activity::UpdateSpeechHold(float voice_probability) {
  constexpr int kVoicedBlocks = 10;
  constexpr int kHoldBlocks = 1250;
  // Caps the count at 11, the first value that passes the test below.
  voiced_blocks_ = voice_probability > 0.5f ? std::min(voiced_blocks_, kVoicedBlocks) + 1 : 0;
  if (voiced_blocks_ > kVoicedBlocks) {
    speech_hold_ = true;
    hold_countdown_ = kHoldBlocks;
  }
  if (speech_hold_) speech_hold_ = --hold_countdown_ > 0 && low_frequency_.active();
}

void Activity::Update(const BandLevels& levels, int blocks) {
  constexpr int kRingingBlocks = 250;
  // Read before the tracker moves on, to catch the block in which the far end falls silent.
  const bool was_far_active = far_.active();
  far_.AnalyzeSignal(levels.far);
  near_.AnalyzeSignal(levels.near);
  low_frequency_.AnalyzeSignal(levels.near_lowest, blocks > 200);
  if (was_far_active && !far_.active()) far_off_countdown_ = kRingingBlocks;
  far_off_countdown_ = low_frequency_.active() ? 0 : std::max(far_off_countdown_ - 1, 0);

  const bool settling = blocks < 100;
  near_lowest_pair_.Update(levels.near_lowest, settling);
  near_pair_.Update(levels.near, settling);
  far_pair_.Update(levels.far, settling);
}

bool Activity::IsNearEndLow(const BandLevels& levels) const {
  return near_lowest_pair_.IsBelowMidpoint(levels.near_lowest) && near_pair_.IsBelowMidpoint(levels.near);
}

}  // namespace VoctaRTC::aec
