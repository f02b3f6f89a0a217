#pragma once

#include <cstdint>
#include <span>

// Short-term prediction: its coefficients (what the past predicts is the sum of A[k] * x[n - 1 - k]), their
// line spectral frequencies (NLSF: 0 to half the sampling rate is 0 to 32768) and the ways between them. The
// order is the size of the coefficients' span, even and at most 16.
namespace oqta {

void OQTA_NLSF2A(std::span<int16_t> a_Q12, std::span<const int32_t> nlsf_Q15);
// Does the same, and expands the filter's bandwidth until it is stable; gives zeros where that fails.
void OQTA_NLSF2A_stable(std::span<int16_t> a_Q12, std::span<const int32_t> nlsf_Q15);
// Finds the frequencies of a stable filter. Where rounding hid some of them, the filter's bandwidth is
// expanded, in place.
void OQTA_A2NLSF(std::span<int32_t> nlsf_Q15, std::span<int32_t> a_Q16);

// Moves frequencies that are closer than min_distance_Q15 (one for each gap, the two ends included) apart.
void OQTA_NLSF_stabilize(std::span<int32_t> nlsf_Q15, std::span<const int32_t> min_distance_Q15);
// Inverse harmonic mean weights: a frequency counts the more the closer its neighbours are.
void OQTA_NLSF_VQ_weights_laroia(std::span<int32_t> weights_Q6, std::span<const int32_t> nlsf_Q15);
// from + factor / 4 * (to - from).
void OQTA_interpolate(std::span<int32_t> out, std::span<const int32_t> from, std::span<const int32_t> to,
                      int factor_Q2);

// Multiplies coefficient k by chirp^(k + 1).
void OQTA_bwexpander(std::span<int16_t> a, int32_t chirp_Q16);
void OQTA_bwexpander_32(std::span<int32_t> a, int32_t chirp_Q16);
// The chirp that brings coefficient `index`, the largest, towards `limit`. Further rounds draw harder.
int32_t LimitingChirp_Q16(int64_t largest, int64_t limit, int index, int round);

// Energy of the residual of the synthesis filter's own output: 1 without prediction, 0 for an unstable
// filter.
int32_t OQTA_LPC_inverse_pred_gain(std::span<const int16_t> a_Q12);
int32_t OQTA_LPC_inverse_pred_gain_Q24(std::span<const int32_t> a_Q24);

// The longest signal that is filtered at once: two frames and the look-ahead at 32 kHz.
inline constexpr int kMaxSignalLength = 1440;

// What prediction leaves of `input`. The first a_Q12.size() samples only start the filter; their output is 0.
void OQTA_MA_Prediction(std::span<int16_t> output, std::span<const int16_t> input,
                        std::span<const int16_t> a_Q12);

}  // namespace oqta
