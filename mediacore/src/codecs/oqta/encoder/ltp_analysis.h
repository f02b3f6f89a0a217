#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/oqta/encoder/encoder.h"

namespace oqta {

// How much an error in each pair of taps adds to the residual, relative to it (Q18). Symmetric.
using LtpWeights = std::array<std::array<int32_t, kLtpOrder>, kLtpOrder>;

using LtpTaps = std::array<std::array<int16_t, kLtpOrder>, kSubframes>;

struct LtpFit {
  LtpTaps taps_Q14{};
  std::array<LtpWeights, kSubframes> weights_Q18{};
  int coding_gain_Q7 = 0;
};

// The taps that predict each subframe of `frame` best from around its lag. `subframe_weights_Q15` says how
// much the subframes matter.
LtpFit OQTA_find_LTP_FIX(const int16_t* frame, std::span<const int, kSubframes> lags,
                         std::span<const int32_t, kSubframes> subframe_weights_Q15, int subframe_length);

// Chooses a codebook for the frame and a vector for each subframe, by error and bits; returns the vectors.
LtpTaps OQTA_quant_LTP_gains_FIX(const LtpFit& fit, FrameParameters& parameters, int rate_weight_Q8,
                                 bool quick);

// What long-term prediction leaves of each subframe and of the `history` samples before it, times its inverse
// gain. `output` has one block of history + subframe_length samples for each subframe.
void OQTA_LTP_analysis_filter_FIX(int16_t* output, const int16_t* frame, const LtpTaps& taps_Q14,
                                  std::span<const int, kSubframes> lags,
                                  std::span<const int32_t, kSubframes> inverse_gains_Q16, int subframe_length,
                                  int history);

}  // namespace oqta
