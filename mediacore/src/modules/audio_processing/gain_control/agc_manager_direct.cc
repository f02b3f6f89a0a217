/*
 * Splits the loudness error that the Agc object measures between two controls: the compressor's
 * gain takes what fits in its range, and the microphone's level takes the rest. AnalyzePreProcess
 * answers clipping by lowering the level and its ceiling, which can widen the compressor's range.
 * Process rereads the device's level if asked to, feeds the Agc, picks new targets and moves the
 * compressor one small step. level_ holds what was last set or accepted, so a reading far from it
 * means that the user moved it.
 */
#include "modules/audio_processing/gain_control/agc_manager_direct.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "system_wrappers/logging/log_message.h"

namespace VoctaRTC {
namespace {

constexpr int kMinLevel = 12;
// Clipping lowers the level and its ceiling no further than this. From 255 in steps of 15 the
// ceiling goes 240, 225, 210, 195, 180 and then 170.
constexpr int kClippedLevelMin = 170;
constexpr int kClippedLevelStep = 15;
constexpr float kClippedRatioThreshold = 0.1f;
// A device rounds the level; a larger difference is the user's doing.
constexpr int kLevelQuantizationSlack = 25;

constexpr int kMinCompressionGain = 2;
// What the compressor may add where clipping has lowered the highest level all the way.
constexpr int kSurplusCompressionGain = 6;
constexpr int kMaxResidualGainChange = 15;
constexpr float kCompressionGainStep = 0.05f;

// A typical microphone's gain in dB, by its level.
// clang-format off
constexpr int8_t kGainMap[256] = {
    -56, -54, -52, -50, -48, -47, -45, -43, -42, -40, -38, -37, -35, -34, -33, -31,
    -30, -29, -27, -26, -25, -24, -23, -22, -20, -19, -18, -17, -16, -15, -14, -14,
    -13, -12, -11, -10,  -9,  -8,  -8,  -7,  -6,  -5,  -5,  -4,  -3,  -2,  -2,  -1,
      0,   0,   1,   1,   2,   3,   3,   4,   4,   5,   5,   6,   6,   7,   7,   8,
      8,   9,   9,  10,  10,  11,  11,  12,  12,  13,  13,  13,  14,  14,  15,  15,
     15,  16,  16,  17,  17,  17,  18,  18,  18,  19,  19,  19,  20,  20,  21,  21,
     21,  22,  22,  22,  23,  23,  23,  24,  24,  24,  24,  25,  25,  25,  26,  26,
     26,  27,  27,  27,  28,  28,  28,  28,  29,  29,  29,  30,  30,  30,  30,  31,
     31,  31,  32,  32,  32,  32,  33,  33,  33,  33,  34,  34,  34,  35,  35,  35,
     35,  36,  36,  36,  36,  37,  37,  37,  38,  38,  38,  38,  39,  39,  39,  39,
     40,  40,  40,  40,  41,  41,  41,  41,  42,  42,  42,  42,  43,  43,  43,  44,
     44,  44,  44,  45,  45,  45,  45,  46,  46,  46,  46,  47,  47,  47,  47,  48,
     48,  48,  48,  49,  49,  49,  49,  50,  50,  50,  50,  51,  51,  51,  51,  52,
     52,  52,  52,  53,  53,  53,  53,  54,  54,  54,  54,  55,  55,  55,  55,  56,
     56,  56,  56,  57,  57,  57,  57,  58,  58,  58,  58,  59,  59,  59,  59,  60,
     60,  60,  60,  61,  61,  61,  61,  62,  62,  62,  62,  63,  63,  63,  63,  64,
};
// clang-format on

void Log(LoggingSeverity severity, const auto&... parts) {
  if (LogMessage::Loggable(severity)) (LogMessage(nullptr, 0, severity).stream() << ... << parts);
}

bool Succeeded(int result, const char* setter, const char* argument, int value) {
  if (result != 0) Log(kLogError, setter, " failed", ": ", argument, "=", value);
  return result == 0;
}

// Walks the map one level at a time until the wanted gain is reached or the range ends. From level
// 100 (23 dB), +3 stops at 110, the first with 26 dB, and -3 at 93, the first on the way down with
// 20 dB. `level` indexes the map, so it must be 0 to 255.
int LevelForGainChange(int level, int change_db) {
  const int wanted = kGainMap[level] + change_db;
  while (change_db > 0 && kGainMap[level] < wanted && level < std::ssize(kGainMap) - 1) ++level;
  while (change_db < 0 && kGainMap[level] > wanted && level > kMinLevel) --level;
  return level;
}

}  // namespace

AgcManagerDirect::AgcManagerDirect(std::unique_ptr<Agc> agc, GainControl& gain_control,
                                   VolumeCallbacks& volume, int startup_min_level)
    : agc_(std::move(agc)),
      gain_control_(gain_control),
      volume_(volume),
      startup_min_level_(std::clamp(startup_min_level, kMinLevel, kMaxLevel)) {}

int AgcManagerDirect::Initialize() {
  if (initialized_) return 0;
  max_level_ = kMaxLevel;
  max_compression_gain_ = kMaxCompressionGain;
  compression_smoothed_ = compression_target_ = compression_ = kDefaultCompressionGain;
  muted_ = false;
  recheck_volume_ = true;
  // The chain ends at the first setter that fails, and initialized_ stays false, so that the next
  // call sets everything again.
  initialized_ =
      Succeeded(gain_control_.set_mode(kAgcFixedDigital), "set_mode", "kAgcFixedDigital", kAgcFixedDigital) &&
      Succeeded(gain_control_.set_target_level_dbfs(3), "set_target_level_dbfs", "3", 3) &&
      Succeeded(gain_control_.set_compression_gain_db(kDefaultCompressionGain), "set_compression_gain_db",
                "kDefaultCompressionGain", kDefaultCompressionGain) &&
      Succeeded(gain_control_.enable_limiter(true), "enable_limiter", "true", true);
  return initialized_ ? 0 : -1;
}

void AgcManagerDirect::AnalyzePreProcess(const int16_t* const* channels, int num_channels,
                                         int samples_per_channel) {
  if (muted_) return;
  // After a reaction to clipping, 300 unmuted frames pass unexamined, so that one burst doesn't
  // lower the level several times over. The counter starts full, so the first frame is already
  // examined.
  if (frames_after_clipping_ < kClippedWaitFrames) {
    ++frames_after_clipping_;
    return;
  }
  float ratio = 0;
  for (const int16_t* channel : std::span(channels, num_channels)) {
    ratio += agc_->AnalyzePreproc(std::span(channel, samples_per_channel)) / static_cast<float>(num_channels);
  }
  if (ratio <= kClippedRatioThreshold) return;

  Log(kLogInformation, "[agc] Clipping detected. clipped_ratio=", ratio);
  // The ceiling goes first: if SetLevel then finds that the user has moved the level above it, the
  // ceiling is lifted to the user's level and stays there.
  SetMaxLevel(std::max(kClippedLevelMin, max_level_ - kClippedLevelStep));
  if (level_ > kClippedLevelMin) {
    SetLevel(std::max(kClippedLevelMin, level_ - kClippedLevelStep));
    agc_->Reset();
  }
  frames_after_clipping_ = 0;
}

void AgcManagerDirect::Process(std::span<const int16_t> audio, int sample_rate_hz) {
  if (muted_) return;
  // The flag is cleared before the check, so a level that can't be read isn't asked for again
  // until something sets the flag anew.
  if (std::exchange(recheck_volume_, false)) CheckVolumeAndReset();
  if (agc_->Process(audio, sample_rate_hz) != 0) Log(kLogError, "Agc::Process", " failed");
  UpdateGain();
  UpdateCompressor();
}

void AgcManagerDirect::SetCaptureMuted(bool muted) {
  if (muted_ && !muted) recheck_volume_ = true;
  muted_ = muted;
}

void AgcManagerDirect::ForgetMicrophone() {
  frames_after_clipping_ = kClippedWaitFrames;
  level_ = 0;
  SetMaxLevel(kMaxLevel);
  // compression_ is left alone, so the compressor glides to the default instead of jumping.
  compression_target_ = kDefaultCompressionGain;
  recheck_volume_ = true;
}

std::optional<int> AgcManagerDirect::ReadVolume(bool accepts_zero) {
  const int volume = volume_.GetMicVolume();
  if (volume == 0 && !accepts_zero) {
    Log(kLogInformation, "[agc] VolumeCallbacks returned level=0, taking no action.");
    return std::nullopt;
  }
  if (volume > kMaxLevel) Log(kLogError, "VolumeCallbacks returned an invalid level=", volume);
  return volume < 0 || volume > kMaxLevel ? std::nullopt : std::optional(volume);
}

// A user who starts a call wants to be heard; later, a level of 0 is the user's wish.
void AgcManagerDirect::CheckVolumeAndReset() {
  // With a startup minimum of 70, a first reading of 0 gives 70. After the startup, 0 is turned
  // away and 5 becomes 12.
  const std::optional<int> volume = ReadVolume(in_startup_);
  if (!volume) return;
  Log(kLogInformation, "[agc] Initial GetMicVolume()=", *volume);
  level_ = std::max(*volume, in_startup_ ? startup_min_level_ : kMinLevel);
  if (level_ != *volume) {
    Log(kLogInformation, "[agc] Initial volume too low, raising to ", level_);
    volume_.SetMicVolume(level_);
  }
  agc_->Reset();
  in_startup_ = false;
}

void AgcManagerDirect::SetLevel(int new_level) {
  const std::optional<int> volume = ReadVolume(false);
  if (!volume) return;
  // With 100 stored, a reading of 90 passes as rounding and the new level is set; 130 is taken
  // over as the user's choice and `new_level` is dropped.
  if (std::abs(*volume - level_) > kLevelQuantizationSlack) {
    Log(kLogInformation, "[agc] Mic volume was manually adjusted. Updating stored level from ", level_,
        " to ", *volume);
    level_ = *volume;
    if (level_ > max_level_) SetMaxLevel(level_);
    agc_->Reset();
    return;
  }
  new_level = std::min(new_level, max_level_);
  if (new_level == level_) return;
  volume_.SetMicVolume(new_level);
  Log(kLogInformation, "[agc] voe_level=", *volume, ", level_=", level_, ", new_level=", new_level);
  level_ = new_level;
}

// A lower ceiling gives the compressor more room, from 12 dB at 255 to 18 at 170. At 240, 15 / 85
// * 6 is 1.06, which rounds to 1 and makes 13.
void AgcManagerDirect::SetMaxLevel(int level) {
  max_level_ = level;
  const double lowered = static_cast<double>(kMaxLevel - level) / (kMaxLevel - kClippedLevelMin);
  max_compression_gain_ =
      kMaxCompressionGain + static_cast<int>(std::floor(lowered * kSurplusCompressionGain + 0.5));
  Log(kLogInformation, "[agc] max_level_=", max_level_, ", max_compression_gain_=", max_compression_gain_);
}

void AgcManagerDirect::UpdateGain() {
  int error_db = 0;
  if (!agc_->GetRmsErrorDb(&error_db)) return;
  // The compressor always adds its least gain.
  error_db += kMinCompressionGain;
  // What lies outside the compressor's range is left for the microphone. A measured error of 20
  // has become 22 here: with a maximum of 12, the compressor is to reach 12 and the level to bring
  // 10 dB.
  const int wanted = std::clamp(error_db, kMinCompressionGain, max_compression_gain_);
  // Half the way at a time, which by itself would never reach the ends.
  const bool is_last_step = (wanted == max_compression_gain_ && compression_target_ == wanted - 1) ||
                            (wanted == kMinCompressionGain && compression_target_ == wanted + 1);
  // From 7 towards 12 the target goes 9, 10, 11, 12. Between the ends it may rest one short: from
  // 7 towards 9 it stops at 8, since 1 / 2 is 0.
  compression_target_ += (wanted - compression_target_) / (is_last_step ? 1 : 2);

  const int residual_db = std::clamp(error_db - wanted, -kMaxResidualGainChange, kMaxResidualGainChange);
  Log(kLogInformation, "[agc] rms_error=", error_db, ", target_compression=", compression_target_,
      ", residual_gain=", residual_db);
  if (residual_db != 0) SetLevel(LevelForGainChange(level_, residual_db));
}

// The compressor takes whole dB; they come slowly enough not to be noticed.
void AgcManagerDirect::UpdateCompressor() {
  if (compression_ == compression_target_) return;
  compression_smoothed_ += compression_target_ > compression_ ? kCompressionGainStep : -kCompressionGainStep;
  const float nearest = std::floor(compression_smoothed_ + 0.5f);
  // Steps of 0.05 don't add up exactly in a float, so within half a step of a whole dB counts as
  // having arrived. Taking the whole value then keeps the error from building up.
  if (std::abs(compression_smoothed_ - nearest) >= kCompressionGainStep / 2) return;
  compression_smoothed_ = nearest;
  compression_ = static_cast<int>(nearest);
  Succeeded(gain_control_.set_compression_gain_db(compression_), "set_compression_gain_db", "compression_",
            compression_);
}

}  // namespace VoctaRTC
