/*
 * Derives the gains, the two noise shaping filters and the tilt, low-frequency and harmonic
 * shaping of a frame. A target SNR and quality measures come first, because the later steps read
 * them. Each subframe is then windowed and modelled by linear prediction; the model is widened
 * into a synthesis and an analysis filter, and its residual energy gives the raw gain. After that
 * the gains are scaled by the target, and tilt and harmonics glide towards new values kept in the
 * encoder state. Signal type, prediction gain and, for voiced frames, pitch lags must be set
 * beforehand.
 */
#include <algorithm>
#include <cstdlib>

#include "codecs/oqta/encoder/noise_shaping.h"
#include "codecs/oqta/signal/lpc.h"
#include "codecs/oqta/signal/numeric.h"

namespace oqta {
namespace {

// Just under 4.0. Shifted down by 11 bits it rounds to 32760, which still fits 16 bits in Q13.
constexpr int32_t kMaxCoefficient_Q24 = 67092087;
constexpr int32_t kSmoothing_Q16 = 26214;
constexpr int kMaxShapingWindow = 15 * 24;

using Coefficients = std::array<int32_t, kMaxShapingOrder>;

int32_t SaturatingAdd(int32_t a, int32_t b) { return saturate32(int64_t{a} + b); }

// Returns the target for the gains with all adjustments, while `current_snr_Q7` keeps the value
// from before those for silence, voicing and input quality.
int ControlSnr(EncoderState& encoder, FrameControl& control) {
  const int speech_Q8 = encoder.speech_activity_Q8;
  // Takes off 0.05 for each buffered millisecond: 20 ms cost 128, which is 1.0 in Q7.
  control.current_snr_Q7 = encoder.snr_Q7 - mulwb(encoder.buffered_ms << 7, 3277);
  // The shift turns Q8 into Q7; the compensation is not halved.
  if (speech_Q8 > 128) control.current_snr_Q7 -= encoder.inband_fec_snr_compensation_Q8 >> 1;
  // Both the mean of two values and the step from Q15 to Q14 are in this shift by 2.
  control.input_quality_Q14 = (control.band_quality_Q15[0] + control.band_quality_Q15[1]) >> 2;
  // The sigmoid is centred on 2304, an SNR of 18.0 in Q7.
  control.coding_quality_Q14 = OQTA_sigm_Q15(rshift_round(control.current_snr_Q7 - 2304, 4)) >> 1;

  // The squared share of silence, 256 when there is no speech at all. With both qualities at 1.0
  // the next line then lowers the target by 512, or 4.0.
  const int silence_Q16 = mulwb((256 - speech_Q8) << 8, 256 - speech_Q8);
  int snr_Q7 = control.current_snr_Q7 +
               mulwb(-16 * silence_Q16, mulwb(16384 + control.input_quality_Q14, control.coding_quality_Q14));
  if (control.parameters.signal_type == kVoiced) {
    // A correlation of 1.0 adds just under 2.0.
    snr_Q7 += encoder.ltp_correlation_Q15 >> 7;
  } else {
    // Works out as (6.0 - 0.4 * SNR) * (1 - input quality), so it raises targets below 15.0 and
    // lowers those above. An SNR of 20.0 with input quality 0 loses about 2.0.
    snr_Q7 += mulwb(3072 + mulwb(-104858, control.current_snr_Q7), 16384 - control.input_quality_Q14);
  }
  return snr_Q7;
}

// How much the energy of 2 ms blocks varies: a frame of few strong pulses needs another offset than steady
// noise.
void MeasureSparseness(const EncoderState& encoder, FrameControl& control, const int16_t* residual) {
  const int block = 2 * encoder.khz;
  int variation_Q7 = 0;
  int previous_Q7 = 0;
  for (int k = 0; k < kFrameMs / 2; ++k) {
    const ShiftedEnergy energy = OQTA_sum_sqr_shift({residual + k * block, static_cast<size_t>(block)});
    // One unit of energy per sample is added, so that near silence does not count as strong
    // variation. The shift goes back in as 128 per power of two.
    const int log_Q7 =
        OQTA_lin2log(std::max(energy.energy + (block >> energy.shift), 1)) + 128 * energy.shift;
    if (k > 0) variation_Q7 += std::abs(log_Q7 - previous_Q7);
    previous_Q7 = log_Q7;
  }
  // A total variation of 640, five doublings over the frame, lands in the middle at 128.
  control.sparseness_Q8 = OQTA_sigm_Q15(mulwb(variation_Q7 - 640, 6554)) >> 7;
  control.parameters.offset_type = control.sparseness_Q8 > 192 ? 0 : 1;
}

// The correlations times 2 to the returned power are the true values. The first one is brought to
// 30 bits.
int OQTA_warped_autocorrelation_FIX(std::span<int32_t> correlations, std::span<const int16_t> input,
                                    int warping_Q16) {
  const int order = static_cast<int>(correlations.size()) - 1;
  std::array<int32_t, kMaxShapingOrder + 1> state_Q10{};
  std::array<int64_t, kMaxShapingOrder + 1> sums_Q10{};
  for (const int16_t x : input) {
    int32_t section = x * 1024;
    for (int i = 0; i < order; ++i) {
      // One all-pass section. `state_Q10[i]` still holds its previous input and `state_Q10[i + 1]`
      // its previous output, so both must be read before they are overwritten.
      const int32_t next = state_Q10[i] + mulwb(state_Q10[i + 1] - section, warping_Q16);
      state_Q10[i] = section;
      sums_Q10[i] += int64_t{section} * x;
      section = next;
    }
    state_Q10[order] = section;
    sums_Q10[order] += int64_t{section} * x;
  }
  // The `| 1` gives silence a defined width. A single sample of 1000 sums to 1024000000, which has
  // 30 bits and needs no shift.
  const int shift = static_cast<int>(std::bit_width(static_cast<uint64_t>(sums_Q10[0]) | 1)) - 30;
  for (int i = 0; i <= order; ++i) {
    correlations[i] =
        static_cast<int32_t>(shift >= 0 ? sums_Q10[i] >> shift : sums_Q10[i] * (int64_t{1} << -shift));
  }
  // The sums carry the factor 1024 of the input once. In the example the result is -10, and
  // 1024000000 / 1024 is 1000 squared.
  return shift - 10;
}

// The constant that the all-passes' undelayed paths add to the filter, less 1 and divided by the warping.
int32_t UndelayedPart(std::span<const int32_t> a_Q24, int warping_Q16) {
  // Horner's scheme for the sum of a[i] * (-w)^i: without delay, each section passes its input on
  // times -w.
  int32_t part = a_Q24.back();
  for (int i = static_cast<int>(a_Q24.size()) - 2; i >= 0; --i) part = a_Q24[i] + mulwb(part, -warping_Q16);
  return part;
}

// The same filter over sections that are all delayed, and with a leading 1, as StepWarpedFilter takes it.
void MakeMonic(std::span<int32_t> monic_Q24, std::span<const int32_t> a_Q24, int warping_Q16) {
  std::copy(a_Q24.begin(), a_Q24.end(), monic_Q24.begin());
  if (warping_Q16 == 0) return;
  // Runs downwards because each coefficient needs its already converted successor.
  for (int i = static_cast<int>(a_Q24.size()) - 2; i >= 0; --i)
    monic_Q24[i] -= mulwb(monic_Q24[i + 1], warping_Q16);
  const int32_t square_Q16 = mulwb(warping_Q16, warping_Q16);
  // The scale is (1 - w^2) / (1 + w * c[0]). The lower limit of 2^14 on the divisor, about 0.001,
  // rules out a zero or negative one.
  const int64_t scale_Q16 =
      (int64_t{65536 - square_Q16} << 24) / std::max((1 << 24) + mulwb(monic_Q24[0], warping_Q16), 1 << 14);
  for (int32_t& c : monic_Q24) c = saturate32((c * scale_Q16) >> 16);
}

// Stores both filters in 16 bits, their bandwidth expanded where a coefficient is too large for that.
void StoreFilters(FrameControl& control, int k, std::span<int32_t> synthesis_Q24,
                  std::span<int32_t> analysis_Q24, int warping_Q16) {
  const size_t order = synthesis_Q24.size();
  Coefficients monic[2];
  const std::span<int32_t> filters[2] = {synthesis_Q24, analysis_Q24};
  // Each round converts afresh from the warped filters, since the expansion applies to those and
  // not to the monic form. Both get the same chirp, which keeps their relation. After ten
  // expansions the loop gives up, and the conversion to Q13 saturates what is still too large.
  for (int round = 0;; ++round) {
    int64_t largest = 0;
    int index = 0;
    for (int f = 0; f < 2; ++f) {
      MakeMonic(std::span(monic[f]).first(order), filters[f], warping_Q16);
      for (size_t i = 0; i < order; ++i) {
        if (std::abs(int64_t{monic[f][i]}) <= largest) continue;
        largest = std::abs(int64_t{monic[f][i]});
        index = static_cast<int>(i);
      }
    }
    if (largest <= kMaxCoefficient_Q24 || round == 10) break;
    const int32_t chirp_Q16 = LimitingChirp_Q16(largest, kMaxCoefficient_Q24, index, round);
    for (const auto& filter : filters) OQTA_bwexpander_32(filter, chirp_Q16);
  }
  const auto to_Q13 = [](int32_t c) { return saturate16(rshift_round(c, 11)); };
  std::transform(monic[0].begin(), monic[0].begin() + order, control.synthesis_shaping_Q13[k].begin(),
                 to_Q13);
  std::transform(monic[1].begin(), monic[1].begin() + order, control.analysis_shaping_Q13[k].begin(), to_Q13);
}

// Square root of energy * 2^shift in Q16.
int32_t GainOfEnergy(int32_t energy, int shift) {
  // The root needs an even exponent and as many bits as there are.
  const int raise = std::max(leading_zeros(energy) - 1, 0);
  // Energy 100 with shift 0 is raised by 24 bits, so the exponent is -24 and the root about 40960.
  // Half the exponent plus 16 is 4, and 40960 << 4 is 655360, or 10.0 in Q16. An odd exponent is
  // made even by halving the energy.
  const int exponent = shift - raise;
  const int odd = exponent & 1;
  const int64_t root = OQTA_SQRT_APPROX((energy << raise) >> odd);
  const int half = (exponent + odd) / 2 + 16;
  return half >= 0 ? saturate32(root << std::min(half, 40)) : static_cast<int32_t>(root >> -half);
}

void ShapeSubframe(const EncoderState& encoder, FrameControl& control, int k) {
  const int order = encoder.settings.shaping_order;
  const size_t ramp = encoder.shaping_look_ahead;
  const size_t window_length = encoder.shaping_window;
  // The window opens `ramp` samples before the subframe, rises over that stretch and falls over
  // its last `ramp` samples.
  const int16_t* start = encoder.input.data() + encoder.frame_length + k * encoder.subframe_length - ramp;
  const std::span<const int16_t> input(start, window_length);
  std::array<int16_t, kMaxShapingWindow> storage;
  const std::span<int16_t> window(storage.data(), window_length);
  OQTA_apply_sine_window_new(window.first(ramp), input.first(ramp), WindowSide::kRising);
  std::copy(input.begin() + ramp, input.end() - ramp, window.begin() + ramp);
  OQTA_apply_sine_window_new(window.last(ramp), input.last(ramp), WindowSide::kFalling);

  std::array<int32_t, kMaxShapingOrder + 1> storage_c;
  const std::span<int32_t> correlations = std::span(storage_c).first(order + 1);
  // Zero switches warping off. Otherwise full coding quality raises it by 655, about 0.01.
  const int warping_Q16 =
      encoder.warping_Q16 == 0 ? 0 : encoder.warping_Q16 + mulwb(control.coding_quality_Q14, 2621);
  const int shift = warping_Q16 == 0 ? OQTA_autocorr(correlations, window)
                                     : OQTA_warped_autocorrelation_FIX(correlations, window, warping_Q16);
  // A noise floor of about 0.00001 of the energy. The minimum of 1 keeps the first correlation
  // above zero in silence.
  correlations[0] += std::max(mulwb(correlations[0] >> 4, 10), 1);

  std::array<int32_t, kMaxShapingOrder> reflection_Q16;
  const int32_t left = OQTA_schur64(std::span(reflection_Q16).first(order), correlations);
  Coefficients synthesis_storage;
  const std::span<int32_t> synthesis_Q24 = std::span(synthesis_storage).first(order);
  OQTA_k2a_Q16(synthesis_Q24, std::span<const int32_t>(reflection_Q16).first(order));

  int32_t gain_Q16 = GainOfEnergy(std::max(left, 1), shift);
  if (warping_Q16 > 0) {
    // The warped filter does not start with 1, so the gain is divided by its undelayed part: 1.25
    // there gives 0.8 times the gain.
    const int32_t undelayed_Q24 = (1 << 24) + mulwb(UndelayedPart(synthesis_Q24, warping_Q16), warping_Q16);
    gain_Q16 = mulww(gain_Q16, SKP_INVERSE32_varQ(std::max(undelayed_Q24, 1), 40));
    // Both factors are positive, so a negative product has overflowed.
    if (gain_Q16 < 0) gain_Q16 = kInt32Max;
  }
  control.gains_Q16[k] = gain_Q16;

  // Formants are sharper in the filter that shapes the noise than in the one that prepares the input.
  const int32_t strength_Q16 = mulwb(control.prediction_gain_Q16, 66);
  // 0.95 / (1 + strength^2), with strength near 0.001 of the prediction gain. A gain of 100 gives
  // about 0.94 and one of 1000 about 0.47, so strongly peaked spectra are flattened more.
  const int32_t base_Q16 = SKP_DIV32_varQ(62259, SaturatingAdd(65536, mulww(strength_Q16, strength_Q16)), 16);
  const int32_t delta_Q16 =
      encoder.settings.complexity == 0 ? 0 : mulwb(65536 - 3 * control.coding_quality_Q14, 655);
  // The ratio of the two expansions. The analysis filter is copied after the first expansion and
  // multiplied by this one, which leaves it at base - delta in total. With base 0.95 and delta
  // 0.01 the filters end at 0.96 and 0.94.
  const int32_t expansion1_Q16 =
      static_cast<int32_t>((int64_t{base_Q16 - delta_Q16} << 14) / ((base_Q16 + delta_Q16) >> 2));
  OQTA_bwexpander_32(synthesis_Q24, base_Q16 + delta_Q16);
  Coefficients analysis_storage = synthesis_storage;
  const std::span<int32_t> analysis_Q24 = std::span(analysis_storage).first(order);
  OQTA_bwexpander_32(analysis_Q24, std::min(expansion1_Q16, 65536));

  const int32_t synthesis_gain_Q30 = OQTA_LPC_inverse_pred_gain_Q24(synthesis_Q24);
  const int32_t analysis_gain_Q30 = std::max(OQTA_LPC_inverse_pred_gain_Q24(analysis_Q24), 1);
  // 0.3 + 0.7 * the ratio of the inverse gains, so equal filters give 16384, or 1.0. It must be
  // read before StoreFilters, which may expand the filters further.
  control.prefilter_gains_Q14[k] =
      4915 + SKP_DIV32_varQ(2 * mulwb(synthesis_gain_Q30, 22938), analysis_gain_Q30, 14);
  StoreFilters(control, k, synthesis_Q24, analysis_Q24, encoder.warping_Q16);
}

// Turns the target SNR into a factor on the gains and lifts them off zero.
void TweakGains(EncoderState& encoder, FrameControl& control, int snr_Q7) {
  // 2048 is the logarithm of 1.0 in Q16. An SNR of 6.0 takes off 122 of 128 steps per octave, so
  // the gains are roughly halved.
  const int32_t factor_Q16 = OQTA_log2lin(2048 - mulwb(snr_Q7, 10486));
  const int32_t floor_Q16 = OQTA_log2lin(2129);
  const int32_t share_Q16 = OQTA_log2lin(1024);
  for (int32_t& gain_Q16 : control.gains_Q16) {
    gain_Q16 = saturate32((int64_t{gain_Q16} * factor_Q16) >> 16);
    // Adds about 1.55 and 1/256 of the running average, so quiet subframes after loud ones are
    // coded more coarsely.
    gain_Q16 = SaturatingAdd(gain_Q16, SaturatingAdd(floor_Q16, mulww(encoder.average_gain_Q16, share_Q16)));
    // With full speech activity the average moves by about 0.001 of the difference per subframe;
    // without speech it stands still.
    encoder.average_gain_Q16 +=
        mulwb(gain_Q16 - encoder.average_gain_Q16, rshift_round(encoder.speech_activity_Q8, 2));
  }
}

void TweakPrefilterGains(const EncoderState& encoder, FrameControl& control) {
  // From 1.05 at coding quality 0 up to 1.15 at 1.0.
  int32_t factor_Q16 = 65536 + rshift_round(3355443 + 410 * control.coding_quality_Q14, 10);
  if (control.parameters.signal_type == kUnvoiced && control.input_tilt_Q15 <= 0 && encoder.khz >= 16) {
    // Softens sharp s sounds.
    const int32_t strength_Q15 =
        mulww(-control.input_tilt_Q15, encoder.speech_activity_Q8 * (256 - control.sparseness_Q8));
    // At a tilt of -1.0, full activity and no sparseness, the gain falls by about a fifth at 24
    // kHz and a tenth at the other rates.
    factor_Q16 = mulww(factor_Q16, OQTA_log2lin(2048 - mulwb(strength_Q15, encoder.khz == 24 ? 81 : 40)));
  }
  for (int32_t& gain_Q14 : control.prefilter_gains_Q14) gain_Q14 = mulww(gain_Q14, factor_Q16);
}

// Sets how low frequencies, tilt and harmonics are shaped. The last two go over into the new values within a
// frame.
void ShapeTiltAndHarmonics(EncoderState& encoder, FrameControl& control) {
  const bool voiced = control.parameters.signal_type == kVoiced;
  const int coding_Q14 = control.coding_quality_Q14;
  const int input_Q14 = control.input_quality_Q14;
  const int correlation_Q15 = voiced ? encoder.ltp_correlation_Q15 : 0;

  // Between 1.5 and 3.0, growing with the quality of the lowest band.
  const int32_t strength_Q16 = 3 * (65536 + control.band_quality_Q15[0] - 32768);
  for (int k = 0; k < kSubframes; ++k) {
    // Voiced frames divide by the pitch lag, which must not be zero here. An unvoiced frame at 16
    // kHz gets b = 1331 and raised 798; at strength 3.0 the pair becomes 12660 and -15053.
    const int b_Q14 = voiced ? 3277 / encoder.khz + 49152 / control.pitch_lags[k] : 21299 / encoder.khz;
    const int raised_Q14 = voiced ? b_Q14 : mulwb(39322, b_Q14);
    control.low_frequency_shaping[k] = {16384 - b_Q14 - mulwb(strength_Q16, raised_Q14), b_Q14 - 16384};
  }

  int32_t tilt_Q16 = -19661;
  int32_t harmonic_gain_Q16 = 0;
  if (voiced) {
    // Full speech activity takes off about 0.245, for a tilt near -0.545.
    tilt_Q16 -= mulwb(45875, mulwb(5872026, encoder.speech_activity_Q8));
    // This is 1 - (1 - coding quality) * input quality. It moves the harmonic gain between 0.3 and
    // 0.5, which is then multiplied by the root of the correlation.
    const int32_t need_Q16 = 65536 - mulwb(262144 - 16 * coding_Q14, input_Q14);
    harmonic_gain_Q16 = mulwb((19661 + mulwb(need_Q16, 13107)) << 1, OQTA_SQRT_APPROX(correlation_Q15 << 15));
  }
  // Up to 0.1 for poor coding of a strongly periodic frame, and up to 0.1 for poor input quality.
  const int32_t boost_Q16 =
      mulwb(mulwb(131072 - 8 * coding_Q14, correlation_Q15), 6554) + mulwb(65536 - 4 * input_Q14, 6554);

  NoiseShapeState& state = encoder.noise_shape;
  // Covers 0.4 of the remaining distance per subframe, so four steps reach about 87 %. The state
  // keeps Q16 for the next frame, and the caller gets Q14.
  const auto approach = [](int32_t& value, int32_t target) {
    value += mulwb(target - value, kSmoothing_Q16);
    return rshift_round(value, 2);
  };
  for (int k = 0; k < kSubframes; ++k) {
    control.harmonic_boost_Q14[k] = approach(state.harmonic_boost_Q16, boost_Q16);
    control.harmonic_shaping_gain_Q14[k] = approach(state.harmonic_shaping_gain_Q16, harmonic_gain_Q16);
    control.tilt_Q14[k] = approach(state.tilt_Q16, tilt_Q16);
  }
}

}  // namespace

void OQTA_noise_shape_analysis_FIX(EncoderState& encoder, FrameControl& control, const int16_t* residual) {
  int snr_Q7 = ControlSnr(encoder, control);
  if (control.parameters.signal_type == kVoiced) {
    control.parameters.offset_type = 0;
    control.sparseness_Q8 = 0;
  } else {
    MeasureSparseness(encoder, control, residual);
    // Moves the target by up to 1.0 either way: 128 is neutral, and sparse frames are coded more
    // finely.
    snr_Q7 += control.sparseness_Q8 - 128;
  }
  for (int k = 0; k < kSubframes; ++k) ShapeSubframe(encoder, control, k);
  TweakGains(encoder, control, snr_Q7);
  TweakPrefilterGains(encoder, control);
  ShapeTiltAndHarmonics(encoder, control);
}

}  // namespace oqta
