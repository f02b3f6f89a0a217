/*
 * Keeps a slow estimate of the speech energy inside a window around the target by moving a
 * microphone level. Propose adopts the device's level, backs off from clipping, watches for
 * silence and updates the speech threshold, then feeds the blocks to SpeechEnergy and lets Steer
 * choose Lower or Raise; the limits come last. The level may run past the device's highest:
 * device_level() cuts that part off and DigitalBoostIndex reports it. Lower and Raise also scale
 * the energy estimate, which by itself follows a new level only slowly.
 */
#include "modules/audio_processing/gain_control/analog_agc.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace VoctaRTC {
namespace {

constexpr int kBlockMs = 2;
constexpr int kFrameMs = 10;
constexpr int kMuteGuardMs = 8000;

struct Range {
  int32_t lower;
  int32_t upper;
};

// Energies of ten blocks: -20 dBFS, and 1, 2 and 5 dB around it.
constexpr int32_t kTargetEnergy = 13420950;
constexpr Range kStartRange = {10660640, 16895980};
constexpr Range kPrimaryRange = {8468050, 21270780};
constexpr Range kSecondaryRange = {4244080, 42440780};

// The factor that raises a level, Q14, in eight straight pieces over the level: low ones rise by more.
constexpr int kOffset1[] = {25395, 23911, 22206, 20737, 19612, 18805, 17951, 17367};  // far off the target
constexpr int kSlope1[] = {21793, 12517, 7189, 4129, 2372, 1362, 472, 78};
constexpr int kOffset2[] = {18432, 18379, 18290, 18177, 18052, 17920, 17670, 17286};  // near it
constexpr int kSlope2[] = {2063, 1731, 1452, 1218, 1021, 857, 597, 337};

// The piece for a level of 0 to 1 in Q14.
ptrdiff_t VrtcAgc_ExpCurve(int64_t level) {
  constexpr int kStarts[] = {1312, 2622, 3933, 5244, 6555, 7865, 12125};
  return std::ranges::upper_bound(kStarts, level) - kStarts;
}

}  // namespace

// The sum's starting value has to match this history: ten times 1000 >> 3 is 1250.
SpeechEnergy::SpeechEnergy() : long_term_(kTargetEnergy) { history_.fill(1000); }

void SpeechEnergy::AddBlock(int32_t energy, bool is_speech) {
  constexpr int kStartMs = 250;
  sum_ += (energy >> 3) - (std::exchange(history_[oldest_], energy) >> 3);
  oldest_ = (oldest_ + 1) % history_.size();
  short_term_ += (energy - short_term_) >> 6;
  if (!is_speech) return;

  if (speech_ms_ < kStartMs) short_term_max_ = std::max(short_term_max_, short_term_);
  // The highest short-term mean of one block becomes a sum of ten, each divided by 8, the unit of
  // sum_. speech_ms_ then moves on to 252, so this happens once per restart.
  if (speech_ms_ == kStartMs) long_term_ = (short_term_max_ >> 3) * 10;
  if (speech_ms_ <= kStartMs) speech_ms_ += kBlockMs;
  long_term_ += (sum_ - long_term_) >> 10;
}

// For 0 to 255 the level may reach 318, and the lowest output is 12. The initialisers use earlier
// members, so the order of declaration matters.
MicrophoneLevelControl::MicrophoneLevelControl(int min_level, int max_level, bool is_virtual)
    : min_level_(min_level),
      max_device_level_(max_level),
      max_initial_level_(max_level + (max_level - min_level) / 4),
      max_level_(max_initial_level_),
      min_output_level_(min_level + (((max_level_ - min_level) * 10) >> 8)),
      max_level_for_zeros_(max_level),
      level_(is_virtual ? 127 : max_level),
      is_virtual_(is_virtual) {}

int MicrophoneLevelControl::Propose(int device_level, const MicrophoneFrame& frame, const AgcVadState& vad,
                                    bool has_echo, bool& is_saturated) {
  if (device_level < min_level_ || device_level > max_device_level_) return -1;
  FollowDevice(device_level);
  previous_level_ = level_;
  if (Clips(frame.envelope)) {
    BackOffFromClipping();
    if (level_ < min_output_level_) is_saturated = true;
  }
  WatchForZeros(frame.envelope);
  UpdateSpeechThreshold(vad.long_term_std);
  const bool is_speech = vad.log_ratio > speech_threshold_;
  for (const int32_t energy : frame.block_energies) {
    energy_.AddBlock(energy, is_speech);
    if (is_speech) Steer();
  }

  // WatchForZeros sets the guard to exactly kMuteGuardMs, so its own raise passes in that frame;
  // in the following ones this line holds the level from rising.
  if (has_echo || (mute_guard_ms_ > 0 && mute_guard_ms_ < kMuteGuardMs))
    level_ = std::min(level_, previous_level_);
  level_ = std::clamp(level_, min_output_level_, max_level_);
  if (level_ >= 128) level_ = std::min(level_, previous_level_ + 5);
  return this->device_level();
}

// The user may have moved the level, and the device may round it.
void MicrophoneLevelControl::FollowDevice(int device_level) {
  const int tenth = min_level_ + static_cast<int>((int64_t{max_level_ - min_level_} * 51) >> 9);
  if (std::exchange(is_first_frame_, false))
    level_ = is_virtual_ ? device_level : std::max(device_level, tenth);
  // A level beyond the device's highest survives, because device_level() then equals the reading.
  // With limits of 0 and 318, a reading of 5 lies below the lowest output of 12 and becomes 31.
  if (device_level != this->device_level()) level_ = device_level < min_output_level_ ? tenth : device_level;
  max_level_ = std::max(max_level_, level_);
}

bool MicrophoneLevelControl::Clips(const AgcEnvelope& envelope) {
  for (const int32_t peak_square : envelope) {
    if (const int peak = peak_square >> 20; peak > 875) clipping_sum_ += peak;
  }
  // A full-scale millisecond adds 1024. Three frames full of them bring the sum to 10240, 20377
  // and 30413, which is over the limit; scattered peaks fade by 1% a frame.
  const bool clips = clipping_sum_ > 25000;
  clipping_sum_ = clips ? 0 : (clipping_sum_ * 4055) >> 12;
  return clips;
}

void MicrophoneLevelControl::BackOffFromClipping() {
  energy_.Scale(56);
  energy_.Restart();
  // Stored before the level falls, so that WatchForZeros won't raise it beyond the one that
  // clipped.
  max_level_for_zeros_ = level_;
  level_ = std::min(Scaled(29591, 15), previous_level_ - 2);
  over_target_ms_ = -100;
  on_target_ms_ = mute_guard_ms_ = 0;
  has_wide_target_ = is_slow_ = false;
}

// Some devices give nothing but zeros at a low level. So does a muted one, whose level must not go on rising
// when it comes back.
void MicrophoneLevelControl::WatchForZeros(const AgcEnvelope& envelope) {
  zero_ms_ = std::accumulate(envelope.begin(), envelope.end(), int64_t{0}) < 500 ? zero_ms_ + kFrameMs : 0;
  mute_guard_ms_ = std::max(mute_guard_ms_ - kFrameMs, 0);
  if (zero_ms_ <= 500) return;
  zero_ms_ = 0;
  if (level_ < (max_device_level_ + min_level_ + 1) >> 1) {
    level_ = std::min(static_cast<int>((int64_t{level_} * 1126) >> 10), max_level_for_zeros_);
  }
  energy_.Restart();
  mute_guard_ms_ = kMuteGuardMs;
}

// Where the level has hardly varied for long, nobody speaks: it takes more to count as speech.
void MicrophoneLevelControl::UpdateSpeechThreshold(int level_deviation) {
  const int wanted = 400 + std::max(4500 - level_deviation, 0) / 2;
  speech_threshold_ = level_deviation < 2500 ? 1500 : (31 * speech_threshold_ + wanted) / 32;
}

void MicrophoneLevelControl::Steer() {
  const Range target = has_wide_target_ ? kPrimaryRange : kStartRange;
  const int32_t energy = energy_.value();
  if (energy > target.upper) return Lower(energy > kSecondaryRange.upper);
  if (energy < target.lower) return Raise(energy < kSecondaryRange.lower);
  over_target_ms_ = under_target_ms_ = 0;
  if (on_target_ms_ > 4000) {
    has_wide_target_ = is_slow_ = true;
  } else {
    on_target_ms_ += kBlockMs;
  }
}

void MicrophoneLevelControl::Lower(bool is_far_off) {
  under_target_ms_ = on_target_ms_ = 0;
  if (!IsDue(over_target_ms_, is_far_off)) return;
  energy_.Scale(53);
  if (is_far_off) energy_.Restart();
  // The maximum sinks by a sixteenth of its distance to the level, but not below the device's
  // highest: from 318, with the level at 200, it goes to 310.
  max_level_ = std::max((15 * max_level_ + level_) >> 4, max_device_level_);
  max_level_for_zeros_ = level_;
  level_ = std::min(Scaled(is_far_off ? 31130 : 31621, 15), previous_level_ - 1);
}

void MicrophoneLevelControl::Raise(bool is_far_off) {
  over_target_ms_ = on_target_ms_ = 0;
  if (!IsDue(under_target_ms_, is_far_off)) return;
  energy_.Scale(67);
  const int range = max_initial_level_ - min_level_;
  // With limits of 0 and 318, level 100 lies at 5152, in piece 3. Near the target the factor is
  // 18177 - 766 = 17411, or 1.06, and the level goes to 106; far off it goes to 110.
  const int64_t position = range == 0 ? 1 << 14 : int64_t{level_ - min_level_} * (1 << 14) / range;
  const ptrdiff_t piece = VrtcAgc_ExpCurve(position);
  const int slope = (is_far_off ? kSlope1 : kSlope2)[piece];
  const int64_t factor = (is_far_off ? kOffset1 : kOffset2)[piece] - ((slope * position) >> 13);
  // Close to the minimum the product can round back to the same level; the least step gets it
  // moving.
  level_ = std::max(Scaled(factor, 14), previous_level_ + (is_far_off ? 2 : 1));
}

// Counts a block off target. True, and starts again, when that has lasted long enough.
bool MicrophoneLevelControl::IsDue(int& off_target_ms, bool is_far_off) const {
  const int patience_ms = is_far_off ? (is_slow_ ? 500 : 340) : (is_slow_ ? 1000 : 520);
  off_target_ms += kBlockMs;
  // Steer runs only for blocks of speech, so from 0 a patience of 520 ms ends with the 261st such
  // block in a row on the same side of the target.
  if (off_target_ms <= patience_ms) return false;
  off_target_ms = 0;
  return true;
}

int MicrophoneLevelControl::Scaled(int64_t factor, int shift) const {
  return min_level_ + static_cast<int>(((level_ - min_level_) * factor) >> shift);
}

int MicrophoneLevelControl::DigitalBoostIndex() const {
  // With 255 as the device's highest and 318 as the maximum, level 286 gives 31 * 31 / 63, which
  // is 15.
  return is_beyond_device() ? (level_ - max_device_level_) * 31 / (max_level_ - max_device_level_) : 0;
}

}  // namespace VoctaRTC
