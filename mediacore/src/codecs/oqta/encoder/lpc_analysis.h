#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/encoder/ltp_analysis.h"
#include "codecs/oqta/encoder/pitch_analysis.h"

namespace oqta {

// The best predictors of a frame before quantisation.
struct PredictionTargets {
  LtpFit ltp;  // of voiced frames
  std::array<int32_t, kMaxLpcOrder> nlsf_Q15{};
  // What long-term prediction leaves, each subframe with its history and at the same level.
  std::array<int16_t, kSubframes*(kMaxSubframeLength + kMaxLpcOrder)> blocks;
  std::array<int32_t, kSubframes> inverse_gains_Q16{};
};
// The short-term predictor works on what the quantised long-term one leaves, which is therefore already in
// `control`.
PredictionTargets OQTA_find_prediction_targets(EncoderState& encoder, FrameControl& control,
                                               const PitchResidual& residual);

// Long-term and short-term prediction of the frame, quantised, and what they leave of it.
void OQTA_find_pred_coefs_FIX(EncoderState& encoder, FrameControl& control, const PitchResidual& residual);

// Line spectral frequencies of a signal in four blocks, each with nlsf_Q15.size() samples of history in
// front. Returns the interpolation factor (Q2) that suits the first half, given the last frame's frequencies;
// 4 without those.
int OQTA_find_LPC_FIX(std::span<int32_t> nlsf_Q15, std::span<const int32_t> previous_nlsf_Q15,
                      std::span<const int16_t> blocks);

// Prediction coefficients that leave least energy in both directions of time. Returns the energy of the
// residual, the blocks' histories left out.
int64_t OQTA_burg_modified(std::span<int32_t> a_Q16, std::span<const int16_t> blocks, int block_count);

}  // namespace oqta
