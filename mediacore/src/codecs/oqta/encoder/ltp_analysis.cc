/*
 * Fits a five-tap predictor to each subframe from the samples around its pitch lag, quantises it
 * and filters the signal with the result. The fit builds correlations, scales them down together,
 * regularises and solves them, then turns the same matrix into weights for tap errors. Once all
 * subframes are fitted, their taps are drawn towards a common strength. The quantiser measures
 * codebook vectors against these taps and weights and writes its choice into the frame parameters;
 * the filter works with the vectors it returns. Samples from before the frame are read, back to
 * the lag plus two and, in the filter, `history` further.
 */
#include "codecs/oqta/encoder/ltp_analysis.h"

#include <algorithm>
#include <numeric>

#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/numeric.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

constexpr int64_t kRegularisation_Q16 = 218;
constexpr int32_t kWeightFloor_Q18 = 262;
constexpr int32_t kTapFloor_Q14 = 1638;
constexpr int32_t kMinTap_Q14 = -16000;
constexpr int32_t kMaxTap_Q14 = 28000;

using Matrix = std::array<std::array<int64_t, kLtpOrder>, kLtpOrder>;
using Vector = std::array<int64_t, kLtpOrder>;

// Energies and products of the five signals that start at first, first - 1, ...
void OQTA_corrMatrix_FIX(Matrix& matrix, const int16_t* first, int length) {
  // The first row takes full inner products; the rest follows down each diagonal. Moving both
  // signals back by one sample adds a product at the front and drops the one at the end. This
  // reads four samples before `first`.
  for (int distance = 0; distance < kLtpOrder; ++distance) {
    int64_t sum = OQTA_inner_prod16_aligned_64(first, first - distance, length);
    matrix[0][distance] = matrix[distance][0] = sum;
    for (int i = 1; i + distance < kLtpOrder; ++i) {
      sum += int32_t{first[-i]} * first[-i - distance] -
             int32_t{first[length - i]} * first[length - i - distance];
      matrix[i][i + distance] = matrix[i + distance][i] = sum;
    }
  }
}

void OQTA_corrVector_FIX(Vector& vector, const int16_t* first, const int16_t* target, int length) {
  for (int i = 0; i < kLtpOrder; ++i) vector[i] = OQTA_inner_prod16_aligned_64(first - i, target, length);
}

// Solves matrix * solution = vector by L * D * L'. Everything is at most 2^30.
void OQTA_solve_LDL_FIX(const Matrix& matrix, const Vector& vector, Vector& solution_Q16) {
  // About 0.000005 of the two outer energies: a sum of 2^31 gives 10737. Pivots below the floor
  // are raised to it, so nearly dependent signals cause neither a division by zero nor huge taps.
  const int64_t floor = std::max<int64_t>((matrix[0][0] + matrix[4][4]) * 21475 >> 32, 512);
  Matrix lower_Q16{};
  Vector diagonal{};
  for (int j = 0; j < kLtpOrder; ++j) {
    int64_t d = matrix[j][j];
    // Takes off what earlier columns already explain. Columns must be finished from left to right,
    // since this reads their pivots and factors.
    for (int k = 0; k < j; ++k) d -= ((lower_Q16[j][k] * diagonal[k]) >> 16) * lower_Q16[j][k] >> 16;
    diagonal[j] = std::max(d, floor);
    for (int i = j + 1; i < kLtpOrder; ++i) {
      int64_t sum = matrix[i][j];
      for (int k = 0; k < j; ++k) sum -= ((lower_Q16[i][k] * diagonal[k]) >> 16) * lower_Q16[j][k] >> 16;
      lower_Q16[i][j] = sum * 65536 / diagonal[j];
    }
  }
  Vector forward;
  for (int i = 0; i < kLtpOrder; ++i) {
    forward[i] = vector[i];
    for (int k = 0; k < i; ++k) forward[i] -= lower_Q16[i][k] * forward[k] >> 16;
  }
  // Back substitution starts at the last tap because each one needs those after it. The division
  // by the diagonal is folded in here and brings the result to Q16.
  for (int i = kLtpOrder - 1; i >= 0; --i) {
    solution_Q16[i] = forward[i] * 65536 / diagonal[i];
    for (int k = i + 1; k < kLtpOrder; ++k) solution_Q16[i] -= lower_Q16[k][i] * solution_Q16[k] >> 16;
  }
}

// energy - 2 b'r + b'Wb.
int64_t OQTA_residual_energy16_covar_FIX(const std::array<int16_t, kLtpOrder>& taps_Q14, const Matrix& matrix,
                                         const Vector& vector, int64_t energy) {
  // The taps have been rounded and saturated, so the full quadratic form is needed; the shorter
  // energy - b'r holds just for the exact solution. Rounding could push the difference below zero,
  // hence the lower limit of 1.
  int64_t saved_Q14 = 0;
  for (int i = 0; i < kLtpOrder; ++i) {
    int64_t row = 0;
    for (int j = 0; j < kLtpOrder; ++j) row += matrix[i][j] * taps_Q14[j];
    saved_Q14 += taps_Q14[i] * (2 * vector[i] - (row >> 14));
  }
  return std::max<int64_t>(energy - (saved_Q14 >> 14), 1);
}

int32_t SumOfTaps(const std::array<int16_t, kLtpOrder>& taps) {
  return std::accumulate(taps.begin(), taps.end(), 0);
}

// Draws the strength of subframes whose fit is loose towards the mean of all.
void SmoothGains(LtpFit& fit) {
  std::array<int64_t, kSubframes> weights_Q18;
  int64_t weighted_sum = 0;
  int64_t total = 0;
  for (int k = 0; k < kSubframes; ++k) {
    // The weight of the middle tap is high where little residual is left, so it tells how tight
    // the fit is. The floor, about 0.001, keeps `total` above zero for the division below.
    weights_Q18[k] = std::max(fit.weights_Q18[k][2][2], kWeightFloor_Q18);
    weighted_sum += weights_Q18[k] * SumOfTaps(fit.taps_Q14[k]);
    total += weights_Q18[k];
  }
  const auto mean_Q14 = static_cast<int32_t>(weighted_sum / total);
  for (int k = 0; k < kSubframes; ++k) {
    auto& taps = fit.taps_Q14[k];
    // This is 0.1 / (0.1 + weight) in Q10. A weight of 1.0 (262144) gives 93, a pull of about 9 %;
    // the floor of 262 gives 1014, almost all the way to the mean.
    const int64_t pull_Q10 = 6710887 / (6553 + (weights_Q18[k] >> 2));
    const int64_t change_Q14 = pull_Q10 * (mean_Q14 - SumOfTaps(taps)) >> 10;
    // The change is split in proportion to the taps, with small and negative ones counted as 0.1,
    // so the divisor is at least 8190. It is summed before any tap changes, so that the shares add
    // up to the whole.
    int64_t shares = 0;
    for (const int32_t tap : taps) shares += std::max(tap, kTapFloor_Q14);
    for (int16_t& tap : taps) {
      const int64_t share = std::max<int32_t>(tap, kTapFloor_Q14);
      tap = static_cast<int16_t>(
          std::clamp<int64_t>(tap + change_Q14 * share / shares, kMinTap_Q14, kMaxTap_Q14));
    }
  }
}

struct Choice {
  int index = 0;
  int32_t cost_Q14 = 0;
};

// Error of a codebook vector, weighted by the matrix, plus its bits.
Choice OQTA_VQ_WMat_EC_FIX(const std::array<int16_t, kLtpOrder>& target_Q14, const LtpWeights& weights_Q18,
                           int codebook, int rate_weight_Q8) {
  const int16_t* vector = OQTA_LTP_vq_ptrs_Q14[codebook].data();
  // Index 0 remains valid even if no vector costs less than the maximum. On equal costs the
  // earlier vector stays.
  Choice best{0, kInt32Max};
  for (int i = 0; i < OQTA_LTP_vq_sizes[codebook]; ++i, vector += kLtpOrder) {
    const int bits_Q6 = OQTA_LTP_gain_BITS_Q6_ptrs[codebook][i];
    if (bits_Q6 == kBarredFilter) continue;
    std::array<int32_t, kLtpOrder> difference;
    for (int j = 0; j < kLtpOrder; ++j) difference[j] = target_Q14[j] - vector[j];
    int64_t error_Q14 = 0;
    for (int j = 0; j < kLtpOrder; ++j) {
      // The matrix is symmetric, so the upper half counts twice. For one tap that is off by 1638
      // (0.1) at weight 262144 (1.0), the row is 6552 after the shift and the error 163, about
      // 0.01 in Q14.
      int64_t row_Q32 = int64_t{weights_Q18[j][j]} * difference[j];
      for (int k = j + 1; k < kLtpOrder; ++k) row_Q32 += 2 * int64_t{weights_Q18[j][k]} * difference[k];
      error_Q14 += (row_Q32 >> 16) * difference[j] >> 16;
    }
    // Q8 times Q6 gives Q14, the scale of the error.
    const int32_t cost = saturate32(error_Q14 + rate_weight_Q8 * bits_Q6);
    if (cost < best.cost_Q14) best = {i, cost};
  }
  return best;
}

}  // namespace

LtpFit OQTA_find_LTP_FIX(const int16_t* frame, std::span<const int, kSubframes> lags,
                         std::span<const int32_t, kSubframes> subframe_weights_Q15, int subframe_length) {
  LtpFit fit;
  int64_t energy_before = 0;
  int64_t energy_after = 0;
  for (int k = 0; k < kSubframes; ++k) {
    const int16_t* target = frame + k * subframe_length;
    // Tap 0 then reads at lag - 2 and tap 4 at lag + 2, which puts the middle tap on the lag
    // itself.
    const int16_t* lagged = target - lags[k] + kLtpOrder / 2;
    Matrix matrix;
    Vector vector;
    OQTA_corrMatrix_FIX(matrix, lagged, subframe_length);
    OQTA_corrVector_FIX(vector, lagged, target, subframe_length);
    int64_t energy = OQTA_inner_prod16_aligned_64(target, target, subframe_length);

    // One scale for all, with two bits of headroom.
    int64_t largest = energy;
    // Cross products cannot exceed the largest energy in size, so the energies alone set the
    // shift. An energy of 2^33 has 34 bits, is shifted by 5 and becomes 2^28.
    for (int i = 0; i < kLtpOrder; ++i) largest = std::max(largest, matrix[i][i]);
    const int shift = std::max(0, static_cast<int>(std::bit_width(static_cast<uint64_t>(largest))) - 29);
    for (auto& row : matrix) {
      for (int64_t& value : row) value >>= shift;
    }
    for (int64_t& value : vector) value >>= shift;
    energy >>= shift;
    // Acts like white noise of about 0.0033 of the energies mixed into target and basis alike,
    // which holds the taps down where the matrix is close to singular. The 1 keeps a silent
    // subframe from having zero energy.
    const int64_t noise = 1 + ((energy + matrix[0][0] + matrix[4][4]) * kRegularisation_Q16 >> 16);
    for (int i = 0; i < kLtpOrder; ++i) matrix[i][i] += noise;
    energy += noise;

    Vector solution_Q16;
    OQTA_solve_LDL_FIX(matrix, vector, solution_Q16);
    auto& taps = fit.taps_Q14[k];
    // Q16 becomes Q14, where 16 bits limit a tap to just under 2.0.
    std::transform(solution_Q16.begin(), solution_Q16.end(), taps.begin(),
                   [](int64_t b) { return saturate16(rshift_round64(b, 2)); });
    const int64_t left = OQTA_residual_energy16_covar_FIX(taps, matrix, vector, energy);

    const int64_t weight = subframe_weights_Q15[k];
    // Each subframe has its own shift, so it is undone before the sums; otherwise loud subframes
    // would count too little.
    energy_before += (energy * weight) << shift >> 15;
    energy_after += (left * weight) << shift >> 15;
    // The residual, about 0.01 per sample and 1 more: the divisor below stays above zero, and the
    // weights fade out where the subframe hardly matters.
    const int64_t reference = left * weight / 32768 + (mulwb(subframe_length, 655) >> shift) + 1;
    for (int i = 0; i < kLtpOrder; ++i) {
      for (int j = 0; j < kLtpOrder; ++j) {
        const int64_t relative_Q18 = (matrix[i][j] * weight / 32768) * (1 << 18) / reference;
        fit.weights_Q18[k][i][j] =
            static_cast<int32_t>(std::clamp<int64_t>(relative_Q18, -(1 << 28), 1 << 28));
      }
    }
  }
  // Without any gain the ratio is 65536, whose logarithm of 16 * 128 is taken off to give 0.
  // Halving the energy gives 17 * 128 and so 384, which is 3.0 in Q7: 3 per doubling is close to
  // decibels.
  const int64_t ratio_Q16 = energy_before * 65536 / std::max<int64_t>(energy_after, 1);
  fit.coding_gain_Q7 = 3 * (OQTA_lin2log(std::max(saturate32(ratio_Q16), 1)) - 16 * 128);
  // Needs the taps of all subframes for their mean. The coding gain above describes the taps
  // before this smoothing.
  SmoothGains(fit);
  return fit;
}

LtpTaps OQTA_quant_LTP_gains_FIX(const LtpFit& fit, FrameParameters& parameters, int rate_weight_Q8,
                                 bool quick) {
  int64_t lowest = kInt32Max;
  for (int codebook = 0; codebook < 3; ++codebook) {
    std::array<int, kSubframes> indices;
    int64_t cost = 0;
    for (int k = 0; k < kSubframes; ++k) {
      const Choice choice =
          OQTA_VQ_WMat_EC_FIX(fit.taps_Q14[k], fit.weights_Q18[k], codebook, rate_weight_Q8);
      indices[k] = choice.index;
      cost += choice.cost_Q14;
    }
    // The cap lies one below the starting value of `lowest`, so the first codebook is accepted at
    // any cost and the parameters are sure to be set.
    cost = std::min<int64_t>(cost, kInt32Max - 1);
    if (cost < lowest) {
      lowest = cost;
      parameters.periodicity = codebook;
      parameters.ltp = indices;
    }
    // The quick mode settles for the first codebook that costs less than the limit.
    if (quick && cost < OQTA_LTP_gain_middle_avg_RD_Q14) break;
  }
  LtpTaps taps_Q14;
  for (int k = 0; k < kSubframes; ++k) {
    std::copy_n(&OQTA_LTP_vq_ptrs_Q14[parameters.periodicity][parameters.ltp[k] * kLtpOrder], kLtpOrder,
                taps_Q14[k].begin());
  }
  return taps_Q14;
}

void OQTA_LTP_analysis_filter_FIX(int16_t* output, const int16_t* frame, const LtpTaps& taps_Q14,
                                  std::span<const int, kSubframes> lags,
                                  std::span<const int32_t, kSubframes> inverse_gains_Q16, int subframe_length,
                                  int history) {
  for (int k = 0; k < kSubframes; ++k) {
    // Input blocks overlap: the history samples are filtered again for each subframe, with its own
    // lag and taps.
    const int16_t* x = frame + k * subframe_length - history;
    const int16_t* lagged = x - lags[k] + kLtpOrder / 2;
    for (int n = 0; n < subframe_length + history; ++n) {
      int64_t predicted_Q14 = 0;
      for (int j = 0; j < kLtpOrder; ++j) predicted_Q14 += taps_Q14[k][j] * lagged[n - j];
      const int16_t left = saturate16(x[n] - rshift_round64(predicted_Q14, 14));
      *output++ = static_cast<int16_t>(mulwb(inverse_gains_Q16[k], left));
    }
  }
}

}  // namespace oqta
