/*
 * Filters a frame subframe by subframe: a warped short-term filter leaves a residual, a two-tap
 * filter with tilt and low-frequency feedback shapes it, and a three-tap filter around the pitch
 * lag takes off part of the previous period. Filter states, delay line and lag stay in
 * `encoder.prefilter` from one frame to the next, so frames have to come in order.
 */
#include "codecs/oqta/encoder/noise_shaping.h"

namespace oqta {
namespace {

constexpr int kDelayMask = kDelayLineLength - 1;

// `coefficients` in Q13; the signal is what the shorter one of two similar filters leaves.
void OQTA_warped_LPC_analysis_filter_FIX(std::array<int32_t, kMaxShapingOrder + 1>& state_Q14,
                                         int16_t* residual, const int16_t* coefficients, const int16_t* input,
                                         int warping_Q16, int length, int order) {
  for (int n = 0; n < length; ++n) {
    const int32_t predicted_Q11 = StepWarpedFilter(state_Q14, coefficients, warping_Q16, order);
    // Stored after the filter step, so that each prediction rests on inputs up to n - 1.
    state_Q14[0] = input[n] * 16384;
    residual[n] = saturate16(int64_t{input[n]} - rshift_round(predicted_Q11, 11));
  }
}

}  // namespace

void OQTA_prefilter_FIX(EncoderState& encoder, const FrameControl& control, int16_t* output) {
  PrefilterState& state = encoder.prefilter;
  const int length = encoder.subframe_length;
  const int16_t* input = encoder.frame();
  int lag = state.previous_lag;
  for (int k = 0; k < kSubframes; ++k) {
    // An unvoiced frame goes on with the lag that the state holds.
    if (control.parameters.signal_type == kVoiced) lag = control.pitch_lags[k];
    const int boost_Q14 = control.harmonic_boost_Q14[k];
    const int harmonic_Q12 = mulwb(control.harmonic_shaping_gain_Q14[k], 16384 - boost_Q14);
    const int32_t gain_Q14 = control.prefilter_gains_Q14[k];
    const int32_t b0_Q12 = rshift_round(gain_Q14, 2);
    // The sum is in Q26 and the gain in Q14, so `mulwb` gives Q24 and the shift by 12 ends in Q12.
    const int32_t b1_Q12 = saturate16(rshift_round(
        mulwb(3355443 + boost_Q14 * harmonic_Q12 + 410 * control.coding_quality_Q14, -gain_Q14), 12));

    std::array<int16_t, kMaxSubframeLength> residual;
    OQTA_warped_LPC_analysis_filter_FIX(state.warped_Q14, residual.data(),
                                        control.analysis_shaping_Q13[k].data(), input, encoder.warping_Q16,
                                        length, encoder.settings.shaping_order);
    const LowFrequencyShaping low = control.low_frequency_shaping[k];
    for (int n = 0; n < length; ++n) {
      int32_t harmonic_part_Q12 = 0;
      if (lag > 0) {
        // The line fills downwards, so `delayed(0)` is the previous sample. With a lag of 100,
        // offsets 98 to 100 are the samples 99 to 101 back. The mask needs a length that is a
        // power of two.
        const auto delayed = [&](int by) { return state.delay_line[(state.delay_index + by) & kDelayMask]; };
        harmonic_part_Q12 =
            (harmonic_Q12 >> 2) * (delayed(lag - 2) + delayed(lag)) + (harmonic_Q12 >> 1) * delayed(lag - 1);
      }
      const int32_t x_Q12 = wrap_add(residual[n] * b0_Q12, state.previous_residual * b1_Q12);
      state.previous_residual = residual[n];
      const int32_t ar_Q12 =
          wrap_sub(x_Q12, wrap_lshift(mulwb(state.low_frequency_ar_Q12, control.tilt_Q14[k]), 2));
      // Reads both states as the previous sample left them, so they are updated only afterwards.
      const int32_t low_Q10 = wrap_add(mulwb(state.low_frequency_ar_Q12, low.ar_Q14),
                                       mulwb(state.low_frequency_ma_Q12, low.ma_Q14));
      const int32_t ma_Q12 = wrap_sub(ar_Q12, wrap_lshift(low_Q10, 2));
      state.low_frequency_ar_Q12 = ar_Q12;
      state.low_frequency_ma_Q12 = ma_Q12;
      state.delay_index = (state.delay_index - 1) & kDelayMask;
      // Stored before the harmonic part comes off, so that filter never feeds on its own output.
      state.delay_line[state.delay_index] = saturate16(rshift_round(ma_Q12, 12));
      output[n] = saturate16(rshift_round(wrap_sub(ma_Q12, harmonic_part_Q12), 12));
    }
    input += length;
    output += length;
  }
  state.previous_lag = lag;
}

}  // namespace oqta
