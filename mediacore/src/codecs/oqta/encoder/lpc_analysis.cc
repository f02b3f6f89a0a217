/*
 * Finds a frame's long-term and short-term predictors, quantises them and measures what they
 * leave. OQTA_find_pred_coefs_FIX drives this: the signal is levelled by its gains and, if voiced,
 * stripped of its long-term part; a Burg recursion then gives the line spectral frequencies, and
 * the residual is measured with the quantised coefficients. Each stage passes its results on
 * through FrameControl. The frame's frequencies are kept in the encoder as the start of the next
 * frame's interpolation, so they're stored only after their last use here.
 */
#include "codecs/oqta/encoder/lpc_analysis.h"

#include <algorithm>

#include "codecs/oqta/encoder/ltp_analysis.h"
#include "codecs/oqta/format/nlsf_quantiser.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/lpc.h"
#include "codecs/oqta/signal/numeric.h"

namespace oqta {
namespace {

// About 0.000025 of the energy, added to the divisor of each reflection coefficient to keep
// near-perfect prediction in check.
constexpr int64_t kConditioning_Q32 = 107374;
constexpr int32_t kBandwidthExpansion_Q16 = 65533;
constexpr int kMaxBlocksLength = kSubframes * (kMaxSubframeLength + kMaxLpcOrder);

// Summed in 64 bits, because a loud block of 16-bit samples can exceed 32.
int64_t Energy(std::span<const int16_t> samples) {
  return OQTA_inner_prod16_aligned_64(samples.data(), samples.data(), static_cast<int>(samples.size()));
}

// The four inverse gains relative to the quietest, so that loud subframes don't rule the spectrum alone.
struct RelativeGains {
  std::array<int32_t, kSubframes> inverse_Q16;
  std::array<int32_t, kSubframes> weights_Q15;
};
RelativeGains RelativeGainsOf(const FrameControl& control) {
  const int32_t lowest =
      std::max(1, std::min(0x1FFFFFF, *std::min_element(control.gains_Q16.begin(), control.gains_Q16.end())));
  RelativeGains result;
  for (int k = 0; k < kSubframes; ++k) {
    // This is at most 1/4, so that what's scaled with it has headroom.
    const int32_t inverse = std::max(SKP_DIV32_varQ(lowest, std::max(control.gains_Q16[k], 1), 14), 363);
    result.inverse_Q16[k] = inverse;
    result.weights_Q15[k] = mulwb(inverse, inverse) >> 1;
  }
  return result;
}

// Quantises the frequencies, and gives the frame the coefficients that the decoder will have.
void OQTA_process_NLSFs_FIX(EncoderState& encoder, FrameControl& control, std::span<int32_t> nlsf_Q15) {
  const size_t order = nlsf_Q15.size();
  FrameParameters& parameters = control.parameters;
  const int speech_Q8 = encoder.speech_activity_Q8;
  NlsfSearch search;
  if (parameters.signal_type == kVoiced) {
    // More speech activity lowers both weights, so the search cares more for accuracy. At full
    // activity the rate weight here goes from 66 to 33 and the fluctuation weight from 6554 to
    // 3277.
    search.rate_weight_Q15 = 66 + mulwb(-8388, speech_Q8);
    search.fluctuation_weight_Q16 = 6554 + mulwb(-838848, speech_Q8);
  } else {
    search.rate_weight_Q15 = 164 + mulwb(-33554, speech_Q8);
    search.fluctuation_weight_Q16 = 13107 + mulwb(-1677696, speech_Q8 + control.sparseness_Q8);
  }
  search.rate_weight_Q15 = std::max(search.rate_weight_Q15, 1);
  // After a reset the previous frequencies are only zeros, so straying from them mustn't cost
  // anything.
  search.fluctuation_weight_Q16 =
      encoder.first_frame_after_reset ? 0 : std::max(search.fluctuation_weight_Q16, 0);

  std::array<int32_t, kMaxLpcOrder> weights;
  const std::span<int32_t> weights_Q6 = std::span(weights).first(order);
  OQTA_NLSF_VQ_weights_laroia(weights_Q6, nlsf_Q15);
  const std::span<const int32_t> previous = std::span(encoder.previous_nlsf_Q15).first(order);
  std::array<int32_t, kMaxLpcOrder> storage;
  const std::span<int32_t> first_half = std::span(storage).first(order);
  const int factor_Q2 = parameters.nlsf_interpolation_Q2;
  // The first half of the frame uses frequencies factor_Q2 quarters of the way from the last
  // frame's to this one's.
  if (factor_Q2 < 4) {
    OQTA_interpolate(first_half, previous, nlsf_Q15, factor_Q2);
    std::array<int32_t, kMaxLpcOrder> first_weights;
    OQTA_NLSF_VQ_weights_laroia(std::span(first_weights).first(order), first_half);
    for (size_t i = 0; i < order; ++i) {
      // An error in the new frequencies reaches the first half scaled by factor / 4, so its square
      // counts (factor / 4)^2, and each half of the frame has half the say. A factor of 3 gives
      // 9/32 of first_weights, and 0 gives none.
      weights_Q6[i] = (weights_Q6[i] >> 1) + mulwb(first_weights[i], (factor_Q2 * factor_Q2) << 11);
    }
  }
  search.weights_Q6 = weights_Q6;
  search.previous_nlsf_Q15 = previous;
  search.survivors = encoder.settings.nlsf_survivors;
  OQTA_NLSF_MSVQ_encode_FIX(parameters.nlsf, nlsf_Q15, NlsfCodebookOf(parameters.signal_type, encoder.khz),
                            search);

  // Entry 0 serves subframes 0 and 1, entry 1 serves 2 and 3, which is why k / 2 picks the entry
  // in OQTA_residual_energy_FIX.
  const auto half = [&](int i) { return std::span(control.prediction_Q12[i]).first(order); };
  OQTA_NLSF2A_stable(half(1), nlsf_Q15);
  if (factor_Q2 < 4) {
    // Interpolated again, because the coefficients have to follow from the quantised frequencies
    // and not from those that went into the search.
    OQTA_interpolate(first_half, previous, nlsf_Q15, factor_Q2);
    OQTA_NLSF2A_stable(half(0), first_half);
  } else {
    control.prediction_Q12[0] = control.prediction_Q12[1];
  }
}

// Filters each levelled subframe with its half's coefficients and undoes the levelling in the
// energy. The first `order` outputs lack full history and are left out.
void OQTA_residual_energy_FIX(FrameControl& control, std::span<const int16_t> blocks,
                              const std::array<int32_t, kSubframes>& inverse_gains_Q16, int order) {
  const size_t length = blocks.size() / kSubframes;
  std::array<int16_t, kMaxSubframeLength + kMaxLpcOrder> residual;
  for (int k = 0; k < kSubframes; ++k) {
    OQTA_MA_Prediction(residual, blocks.subspan(k * length, length),
                       std::span(control.prediction_Q12[k / 2]).first(order));
    const int64_t energy = Energy(std::span(residual).subspan(order, length - order));
    // An inverse gain of 16384 gives 1024, or 4.0 in Q8, so an energy of 100 becomes 400 * 1024,
    // which is 1600 in Q8. The lower bound of 363 rules out a division by zero.
    const int64_t gain_Q8 = (int64_t{1} << 24) / inverse_gains_Q16[k];
    control.residual_energy_Q8[k] = (energy * gain_Q8 >> 8) * gain_Q8;
  }
}

}  // namespace

PredictionTargets OQTA_find_prediction_targets(EncoderState& encoder, FrameControl& control,
                                               const PitchResidual& residual) {
  const int order = encoder.lpc_order;
  const int subframe_length = encoder.subframe_length;
  const int16_t* frame = encoder.frame();
  const RelativeGains gains = RelativeGainsOf(control);
  PredictionTargets targets;
  targets.inverse_gains_Q16 = gains.inverse_Q16;
  const std::span<int16_t> blocks = std::span(targets.blocks).first(kSubframes * (subframe_length + order));
  if (control.parameters.signal_type == kVoiced) {
    targets.ltp = OQTA_find_LTP_FIX(&residual[encoder.frame_length], control.pitch_lags, gains.weights_Q15,
                                    subframe_length);
    // OQTA_LTP_scale_ctrl_FIX reads this coding gain, so it's stored before that call.
    control.ltp_coding_gain_Q7 = targets.ltp.coding_gain_Q7;
    control.ltp_Q14 = OQTA_quant_LTP_gains_FIX(targets.ltp, control.parameters, encoder.ltp_rate_weight_Q8,
                                               encoder.settings.quick_ltp_search);
    OQTA_LTP_scale_ctrl_FIX(encoder, control);
    // Filters with the quantised coefficients, so that the short-term predictor also makes up for
    // what their quantisation costs.
    OQTA_LTP_analysis_filter_FIX(blocks.data(), frame, control.ltp_Q14, control.pitch_lags, gains.inverse_Q16,
                                 subframe_length, order);
  } else {
    auto out = blocks.begin();
    for (int k = 0; k < kSubframes; ++k) {
      // Each block starts `order` samples early. Neighbouring blocks overlap in the signal, but
      // each is scaled by its own gain throughout.
      const int16_t* x = frame + k * subframe_length - order;
      out = std::transform(x, x + order + subframe_length, out, [&](int16_t sample) {
        return static_cast<int16_t>(mulwb(gains.inverse_Q16[k], sample));
      });
    }
  }
  const std::span<const int32_t> previous = std::span(encoder.previous_nlsf_Q15).first(order);
  const bool interpolate = encoder.settings.interpolate_nlsf && !encoder.first_frame_after_reset;
  control.parameters.nlsf_interpolation_Q2 = OQTA_find_LPC_FIX(
      std::span(targets.nlsf_Q15).first(order), interpolate ? previous : std::span<const int32_t>(), blocks);
  return targets;
}

// Quantisation comes before the energy, which is measured with the coefficients in
// control.prediction_Q12. The previous frequencies are replaced last, as the steps before still
// interpolate from them.
void OQTA_find_pred_coefs_FIX(EncoderState& encoder, FrameControl& control, const PitchResidual& residual) {
  const int order = encoder.lpc_order;
  PredictionTargets targets = OQTA_find_prediction_targets(encoder, control, residual);
  const std::span<int32_t> nlsf_Q15 = std::span(targets.nlsf_Q15).first(order);
  OQTA_process_NLSFs_FIX(encoder, control, nlsf_Q15);
  OQTA_residual_energy_FIX(control,
                           std::span(targets.blocks).first(kSubframes * (encoder.subframe_length + order)),
                           targets.inverse_gains_Q16, order);
  std::copy(nlsf_Q15.begin(), nlsf_Q15.end(), encoder.previous_nlsf_Q15.begin());
}

// Fits one predictor to all four blocks, then tries whether a fit to the last two, with the first
// two interpolated from the previous frame, leaves less. nlsf_Q15 ends up holding the frequencies
// of whichever won.
int OQTA_find_LPC_FIX(std::span<int32_t> nlsf_Q15, std::span<const int32_t> previous_nlsf_Q15,
                      std::span<const int16_t> blocks) {
  const size_t order = nlsf_Q15.size();
  const size_t length = blocks.size() / kSubframes;
  std::array<int32_t, kMaxLpcOrder> storage;
  const std::span<int32_t> a_Q16 = std::span(storage).first(order);
  const int64_t energy = OQTA_burg_modified(a_Q16, blocks, kSubframes);
  OQTA_bwexpander_32(a_Q16, kBandwidthExpansion_Q16);

  int factor_Q2 = 4;
  if (!previous_nlsf_Q15.empty()) {
    std::array<int32_t, kMaxLpcOrder> second_storage;
    const std::span<int32_t> second_a_Q16 = std::span(second_storage).first(order);
    const int64_t second_energy = OQTA_burg_modified(second_a_Q16, blocks.last(2 * length), 2);
    OQTA_bwexpander_32(second_a_Q16, kBandwidthExpansion_Q16);
    OQTA_A2NLSF(nlsf_Q15, second_a_Q16);

    // What the first half may leave before the split stops paying. If the whole frame leaves 1000
    // and the second half alone 300, interpolation has to stay below 700. On a tie the earlier
    // choice stands.
    int64_t lowest = energy - second_energy;
    for (int factor = 3; factor >= 0; --factor) {
      std::array<int32_t, kMaxLpcOrder> between;
      std::array<int16_t, kMaxLpcOrder> a_Q12;
      OQTA_interpolate(std::span(between).first(order), previous_nlsf_Q15, nlsf_Q15, factor);
      OQTA_NLSF2A_stable(std::span(a_Q12).first(order), std::span(between).first(order));
      int64_t first_energy = 0;
      std::array<int16_t, kMaxSubframeLength + kMaxLpcOrder> residual;
      for (int k = 0; k < 2; ++k) {
        OQTA_MA_Prediction(residual, blocks.subspan(k * length, length), std::span(a_Q12).first(order));
        first_energy += Energy(std::span(residual).subspan(order, length - order));
      }
      if (first_energy < lowest) {
        lowest = first_energy;
        factor_Q2 = factor;
      }
    }
  }
  // nlsf_Q15 may still hold the second half's fit, so the whole frame's has to be written over it.
  if (factor_Q2 == 4) OQTA_A2NLSF(nlsf_Q15, a_Q16);
  return factor_Q2;
}

// Works as a lattice: each step correlates forward errors with backward errors one sample behind,
// takes a reflection coefficient from that and updates both signals. Blocks are handled
// separately, so no product spans the seam between two of them.
int64_t OQTA_burg_modified(std::span<int32_t> a_Q16, std::span<const int16_t> blocks, int block_count) {
  const int order = static_cast<int>(a_Q16.size());
  const int length = static_cast<int>(blocks.size()) / block_count;
  // The signal is scaled so that sums of squares just fit in 32 bits. The errors' energy only falls from
  // there.
  const int64_t input_energy = Energy(blocks);
  const int excess = static_cast<int>(std::bit_width(static_cast<uint64_t>(input_energy))) - 30;
  // Halved, since shifting samples by one shifts their energy by two. An energy of 2^35 has 36
  // bits, so samples move down by 3 and the energy to 2^29. Quiet input moves up by at most 8.
  const int shift = excess > 0 ? (excess + 1) / 2 : std::max(excess / 2, -8);
  std::array<int16_t, kMaxBlocksLength> forward;
  std::array<int16_t, kMaxBlocksLength> backward;
  std::transform(blocks.begin(), blocks.end(), forward.begin(), [shift](int32_t x) {
    return static_cast<int16_t>(shift > 0 ? rshift_round(x, shift) : x << -shift);
  });
  std::copy_n(forward.begin(), blocks.size(), backward.begin());

  // Mean energy of the two errors wherever both see x[n - m] to x[n]. A step of the recursion leaves 1 - k^2
  // of it, less what the wider view loses at the blocks' ends.
  int64_t energy = Energy(std::span(forward).first(blocks.size()));
  // The 1 keeps the divisor above zero for silent input.
  const int64_t floor = (energy * kConditioning_Q32 >> 32) + 1;
  std::array<int16_t, kMaxLpcOrder> reflection_Q15{};
  for (int m = 0; m < order; ++m) {
    int32_t cross = 0;
    for (int block = 0; block < block_count; ++block) {
      const int16_t* f = &forward[block * length];
      const int16_t* b = &backward[block * length];
      // Each step needs one more sample of history, so the first forward and the last backward
      // error of each block drop out. They count half because the energy is the mean of both
      // directions.
      energy -= (f[m] * f[m] + b[length - 1] * b[length - 1]) / 2;
      for (int n = m + 1; n < length; ++n) cross += f[n] * b[n - 1];
    }
    energy = std::max<int64_t>(energy, 0);
    const int64_t k_Q15 = std::clamp<int64_t>(-int64_t{cross} * 32768 / (energy + floor), -32767, 32767);
    reflection_Q15[m] = static_cast<int16_t>(k_Q15);
    // Written out in full rather than as 1 - k^2, so it also holds when the floor or the clamp has
    // changed k. An energy of 1000 and a cross sum of -500 give k near 0.5 and leave about 750.
    energy += (2 * cross * k_Q15 >> 15) + (energy * k_Q15 >> 15) * k_Q15 / 32768;
    for (int block = 0; block < block_count; ++block) {
      int16_t* f = &forward[block * length];
      int16_t* b = &backward[block * length];
      // The backward errors move on by a sample as they change, so they're read from a copy.
      std::array<int16_t, kMaxSubframeLength + kMaxLpcOrder> behind;
      std::copy_n(b + m, length - 1 - m, behind.begin() + m + 1);
      for (int n = m + 1; n < length; ++n) {
        const int32_t ahead = f[n];
        f[n] = static_cast<int16_t>(ahead + ((behind[n] * static_cast<int32_t>(k_Q15) + 16384) >> 15));
        b[n] = static_cast<int16_t>(behind[n] + ((ahead * static_cast<int32_t>(k_Q15) + 16384) >> 15));
      }
    }
  }

  std::array<int32_t, kMaxLpcOrder> a_Q24;
  OQTA_k2a(a_Q24, std::span<const int16_t>(reflection_Q15).first(order));
  std::transform(a_Q24.begin(), a_Q24.begin() + order, a_Q16.begin(),
                 [](int32_t a) { return rshift_round(a, 8); });
  // Measured on the forward errors that had full history in their block.
  int64_t left = 0;
  for (int block = 0; block < block_count; ++block) {
    left += Energy(std::span(forward).subspan(block * length + order, length - order));
  }
  // Energy scales with the square of the samples, so twice the shift is undone.
  return shift > 0 ? left << (2 * shift) : left >> (-2 * shift);
}

}  // namespace oqta
