#include "modules/audio_processing/echo_canceller/delay_correction.h"

#include <algorithm>
#include <cstdlib>

#include "common_audio/routing_mode.h"

namespace VoctaRTC::aec {
namespace {

constexpr int kFramesPerMeasurement = 501;
constexpr int kConfirmations = 2;
constexpr int kMinDelayMs = 20;
constexpr int kMaxDelayMs = 800;
// So much of the delay is left uncorrected, so that the direct sound stays inside the filter.
constexpr int kMarginMs = 8;

}  // namespace

bool DelayCorrection::IsMeasurementDue() {
  frames_ = (frames_ + 1) % kFramesPerMeasurement;
  return frames_ == 0;
}

int DelayCorrection::Judge(const Measurement& now, const Circumstances& circumstances) {
  if (circumstances.routing_changed) lenient_measurements_ = 5;
  confirmations_ = Agrees(now, circumstances) ? confirmations_ + 1 : 0;
  const bool is_confirmed = confirmations_ == kConfirmations;
  if (is_confirmed) confirmations_ = lenient_measurements_ = 0;
  const bool is_vetoed = IsVetoed(now, circumstances);
  previous_ = now;
  if (!is_confirmed || is_vetoed || now.in_range || now.delay_ms < kMinDelayMs) return 0;

  return Add(now.delay_ms - kMarginMs);
}

int DelayCorrection::BringIntoReach(int delay_ms, float match, float filter_attenuation_db) {
  constexpr int kReachMs = 80;        // the room's tail needs the rest of the filter
  constexpr int kNewDelayMs = 40;     // leaves room for an echo that comes earlier later on
  constexpr int kLeastTotalMs = -40;  // for an echo that comes before the devices' own account of it
  constexpr float kMinMatch = 0.55f;  // two people who talk at once don't come to 0.5
  constexpr float kFoundDb = 10;
  constexpr int kPatience = 50;  // frames: sounds that repeat themselves fit several delays by turns
  // Delays are counted in blocks: 0 may be too early already.
  const bool is_out_of_reach = delay_ms <= 0 || delay_ms >= kReachMs;
  const bool is_lost = is_out_of_reach && match >= kMinMatch && filter_attenuation_db < kFoundDb;
  lost_frames_ = is_lost ? lost_frames_ + 1 : 0;
  if (lost_frames_ < kPatience) return 0;
  lost_frames_ = 0;
  const int right_total_ms = total_ms_ + delay_ms;
  const int least_ms = right_total_ms > 0 ? 0 : kLeastTotalMs;
  return Add(std::clamp(right_total_ms - kNewDelayMs, least_ms, kMaxTotalMs) - total_ms_);
}

int DelayCorrection::Add(int ms) {
  if (ms != 0) held_measurements_ = 2;
  total_ms_ += ms;
  return ms;
}

bool DelayCorrection::Agrees(const Measurement& now, const Circumstances& circumstances) {
  const bool is_clear = now.poor_fraction == previous_.poor_fraction &&
                        (now.poor_fraction == 0 || now.poor_fraction == 1) && now.deviation_ms <= 4 &&
                        std::abs(now.delay_ms - previous_.delay_ms) <= 4;
  if (is_clear && now.delay_ms >= 80 && now.delay_ms == previous_.delay_ms &&
      circumstances.routing == kRoutingEarpiece && now.quality > previous_.quality &&
      circumstances.erl_db <= 14) {
    return true;
  }
  if (lenient_measurements_ > 0) {
    --lenient_measurements_;
    return is_clear && now.delay_ms >= 24 && now.quality > 9000 && previous_.quality > 9000;
  }
  return is_clear && now.delay_ms >= 50 && now.poor_fraction == 1 && now.quality > 11000 &&
         now.deviation_ms == 0 && previous_.deviation_ms == 0;
}

bool DelayCorrection::IsVetoed(const Measurement& now, const Circumstances& circumstances) {
  if (held_measurements_ > 0) {
    --held_measurements_;
    return true;
  }
  const bool has_no_echo = circumstances.erl_db > 34 || circumstances.erl_db == -100;
  return !circumstances.enabled || circumstances.sound_card_delay_ms + now.delay_ms > kMaxDelayMs ||
         (now.deviation_ms >= 9 && has_no_echo && now.poor_fraction > 0.5f);
}

}  // namespace VoctaRTC::aec
