/*
 * Filters the input ahead of coding with a high-pass that follows the speaker's pitch and a
 * low-pass that eases changes of sampling rate. The high-pass smooths the pitch twice on a
 * logarithmic scale before computing its coefficients. The low-pass blends rows of a table by the
 * frame count in TransitionLowPass, which it advances itself and which the bandwidth control
 * starts and clears.
 */
#include <algorithm>

#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/numeric.h"

namespace oqta {
namespace {

constexpr int32_t kMaxPitchStep_Q7 = 51;
constexpr int32_t kLowestPitchLog_Q7 = 809;  // 80 Hz

void FollowPitch(EncoderState& encoder, const FrameControl& control) {
  const int32_t pitch_hz_Q16 = (encoder.khz * 1000 << 16) / encoder.previous_lag;
  int32_t log_Q7 = OQTA_lin2log(pitch_hz_Q16) - 16 * 128;
  // Clean input allows a cut just below the lowest pitch there may be.
  const int32_t quality_Q15 = control.band_quality_Q15[0];
  // Quality squared is the share of the way to 80 Hz: 0.5 goes a quarter of it, 1.0 nearly all.
  log_Q7 -= mulwb(mulwb(quality_Q15 << 2, quality_Q15), log_Q7 - kLowestPitchLog_Q7);
  log_Q7 += (19661 - quality_Q15) >> 9;
  int32_t& smoother_Q15 = encoder.high_pass_smoothers_Q15[0];
  int32_t step_Q7 = log_Q7 - (smoother_Q15 >> 8);
  // Falling pitch counts three times as much, so the cutoff gets out of the way of a low voice
  // quickly. The clamp allows 0.4 octaves either way.
  if (step_Q7 < 0) step_Q7 *= 3;
  step_Q7 = std::clamp(step_Q7, -kMaxPitchStep_Q7, kMaxPitchStep_Q7);
  // At full speech activity a step of 51 moves the smoother by 2611, about 0.08 octaves; without
  // speech it stays put.
  smoother_Q15 += mulwb(2 * encoder.speech_activity_Q8 * step_Q7, 6554);
}

struct Section {
  std::array<int32_t, 3> b_Q28;
  std::array<int32_t, 2> a_Q28;
};

Section RowOf(int index) {
  Section row;
  std::copy_n(OQTA_Transition_LP_B_Q28[index], 3, row.b_Q28.begin());
  std::copy_n(OQTA_Transition_LP_A_Q28[index], 2, row.a_Q28.begin());
  return row;
}

Section OQTA_LP_interpolate_filter_taps(int index, int32_t factor_Q16) {
  // The last row has no successor to blend with.
  if (index >= 4) return RowOf(4);
  Section section = RowOf(index);
  const Section next = RowOf(index + 1);
  const auto blend = [factor_Q16](int32_t& from, int32_t to) {
    from += static_cast<int32_t>((int64_t{to - from} * factor_Q16) >> 16);
  };
  for (int i = 0; i < 3; ++i) blend(section.b_Q28[i], next.b_Q28[i]);
  for (int i = 0; i < 2; ++i) blend(section.a_Q28[i], next.a_Q28[i]);
  return section;
}

}  // namespace

void OQTA_HP_variable_cutoff_FIX(EncoderState& encoder, const FrameControl& control,
                                 std::span<const int16_t> input, int16_t* output) {
  if (encoder.previous_signal_type == kVoiced) FollowPitch(encoder, control);
  auto& smoothers = encoder.high_pass_smoothers_Q15;
  // Moves 1.5% of the way per call, also in frames that aren't voiced.
  smoothers[1] += mulwb(smoothers[0] - smoothers[1], 983);
  const int32_t pitch_hz = std::clamp(OQTA_log2lin(smoothers[1] >> 8), 80, 150);

  // The cutoff is 0.45 times the pitch, as an angle per sample.
  const int32_t cut_Q19 = 1482 * pitch_hz / encoder.khz;
  const int32_t radius_Q28 = (1 << 28) - 471 * cut_Q19;
  const int32_t radius_Q22 = radius_Q28 >> 6;
  // The double zero at 0 Hz removes any constant offset. The poles have the given radius, and the
  // cosine in a_Q28 is approximated by 2 - cut^2.
  const std::array<int32_t, 3> b_Q28 = {radius_Q28, -2 * radius_Q28, radius_Q28};
  const std::array<int32_t, 2> a_Q28 = {mulww(radius_Q22, mulww(cut_Q19, cut_Q19) - (1 << 23)),
                                        mulww(radius_Q22, radius_Q22)};
  OQTA_biquad_alt(input, b_Q28, a_Q28, encoder.high_pass_state, output);
}

void OQTA_LP_variable_cutoff(TransitionLowPass& transition, std::span<const int16_t> input, int16_t* output) {
  if (transition.frame == 0) {
    std::copy(input.begin(), input.end(), output);
    return;
  }
  Section section;
  if (transition.mode == 0) {
    // Frame 48 gives row 1 and a fraction of 32768, halfway to row 2. The count stays at 128 until
    // the rate is switched.
    const int frame = std::min(transition.frame, 128);
    section = OQTA_LP_interpolate_filter_taps(frame >> 5, (frame << 11) & 0xFFFF);
    transition.frame = std::min(frame + 1, 128);
  } else {
    // Walks the same rows backwards at half the speed: frame 1 starts just short of row 4, and
    // frame 256 ends on row 0.
    const int frame = std::min(transition.frame, 256);
    section = OQTA_LP_interpolate_filter_taps((256 - frame) >> 6, ((256 - frame) << 10) & 0xFFFF);
    transition.frame = std::min(frame + 1, 256);
  }
  OQTA_biquad_alt(input, section.b_Q28, section.a_Q28, transition.state, output);
}

}  // namespace oqta
