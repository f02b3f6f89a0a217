#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/oqta/encoder.h"
#include "codecs/oqta/pitch_analysis.h"

namespace oqta {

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
