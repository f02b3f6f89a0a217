#pragma once

#include <cstdint>
#include <span>

#include "codecs/oqta/format/range_coder.h"
#include "codecs/oqta/limits.h"

// Every codebook, probability table and filter of the codec. tables.cc is written by `make tables`:
// change that, never the file. Both ends of a call need the same tables.
//
// Names that end in _CDF hold cumulative probabilities (see Cdf), those with BITS code lengths.
namespace oqta {

// --- Symbols of a frame ---

extern const uint16_t OQTA_SamplingRates_CDF[4 + 1];         // 8, 12, 16, 24 kHz
extern const uint16_t OQTA_type_offset_CDF[4 + 1];           // 2 * signal type + offset type
extern const uint16_t OQTA_type_offset_joint_CDF[4][4 + 1];  // the same, by the previous frame's value
extern const uint16_t OQTA_gain_CDF[2][64 + 1];              // by signal type
extern const uint16_t OQTA_delta_gain_CDF[45 + 1];           // -4 to 40
extern const uint16_t OQTA_NLSF_interpolation_factor_CDF[5 + 1];
extern const uint16_t OQTA_pitch_lag_NB_CDF[8 * 16 + 1 + 1];  // 2 to 18 ms, a step for each sample
extern const uint16_t OQTA_pitch_lag_MB_CDF[12 * 16 + 1 + 1];
extern const uint16_t OQTA_pitch_lag_WB_CDF[16 * 16 + 1 + 1];
extern const uint16_t OQTA_pitch_lag_SWB_CDF[24 * 16 + 1 + 1];
extern const uint16_t OQTA_pitch_contour_NB_CDF[11 + 1];
extern const uint16_t OQTA_pitch_contour_CDF[34 + 1];
extern const uint16_t OQTA_LTP_per_index_CDF[3 + 1];
extern const std::span<const uint16_t> OQTA_LTP_gain_CDF_ptrs[3];  // by periodicity index
extern const uint16_t OQTA_LTPscale_CDF[3 + 1];
extern const uint16_t OQTA_Seed_CDF[4 + 1];
extern const uint16_t OQTA_vadflag_CDF[2 + 1];
extern const uint16_t OQTA_FrameTermination_CDF[4 + 1];

// --- Pulses ---

inline constexpr int kShellBlock = 16;  // pulses coded together
inline constexpr int kRateLevels = 9;   // levels that a frame may choose; escapes use one more
inline constexpr int kMaxBlockPulses = 18;
inline constexpr int kPulsesEscape = kMaxBlockPulses + 1;

// Largest sum of 2, 4, 8 and 16 magnitudes that the shell coder takes.
extern const uint8_t OQTA_max_pulses_table[4];
extern const uint16_t OQTA_rate_levels_CDF[2][kRateLevels + 1];  // by signal type
extern const int16_t OQTA_rate_levels_BITS_Q6[2][kRateLevels];
extern const uint16_t OQTA_pulses_per_block_CDF[kRateLevels + 1][kPulsesEscape + 2];
extern const int16_t OQTA_pulses_per_block_BITS_Q6[kRateLevels][kPulsesEscape + 1];

// How a sum n splits into a left and a right half, for sums of 2 (table 0), 4, 8 and 16 magnitudes. The row
// of n has n + 1 symbols and starts at shell_row_offset(n); splits that break a limit above have no width.
constexpr int shell_row_offset(int n) { return (n - 1) * (n + 4) / 2; }
extern const uint16_t OQTA_shell_code_table0[shell_row_offset(6 + 1)];
extern const uint16_t OQTA_shell_code_table1[shell_row_offset(8 + 1)];
extern const uint16_t OQTA_shell_code_table2[shell_row_offset(12 + 1)];
extern const uint16_t OQTA_shell_code_table3[shell_row_offset(18 + 1)];

extern const uint16_t OQTA_lsb_CDF[2 + 1];
// Probability of a negative pulse, at 9 * (2 * signal type + offset type) + rate level.
extern const uint16_t OQTA_sign_CDF[4 * kRateLevels];
extern const int16_t OQTA_Quantization_Offsets_Q10[2][2];  // by signal type and offset type

// --- Line spectral frequencies ---

struct NlsfStage {
  std::span<const int16_t> vectors_Q15;  // one after the other, `order` values each
  std::span<const int16_t> rates_Q5;     // code length of each vector
  Cdf cdf;

  int size() const { return static_cast<int>(rates_Q5.size()); }
};

// The first stage's vectors are frequencies, those of the others corrections; all are added.
struct NlsfCodebook {
  int order;
  std::span<const NlsfStage> stages;
  std::span<const int32_t> min_distance_Q15;  // order + 1: from 0, between neighbours, to 32768
};

extern const NlsfCodebook OQTA_NLSF_CB0_10;  // voiced, 8 and 12 kHz
extern const NlsfCodebook OQTA_NLSF_CB1_10;  // unvoiced
extern const NlsfCodebook OQTA_NLSF_CB0_16;  // voiced, 16 and 24 kHz
extern const NlsfCodebook OQTA_NLSF_CB1_16;

extern const int32_t OQTA_LSFCosTab_FIX_Q12[128 + 1];  // 2 * cos over half a turn

// --- Pitch and long-term prediction ---

inline constexpr int kContoursStage2 = 11;
inline constexpr int kContoursStage3 = 34;
inline constexpr int kContoursStage2Low = 3;  // all that are searched above 8 kHz or at complexity 0

// Offset of each subframe's lag from the frame's: at 8 kHz (stage 2) and above it (stage 3). In stage 3 the
// contour in the middle is flat and the others bend more the further they are from it.
extern const int16_t OQTA_CB_lags_stage2[kSubframes][kContoursStage2];
extern const int16_t OQTA_CB_lags_stage3[kSubframes][kContoursStage3];
// By complexity: the contours searched, and the first and last lag offset that they need in each subframe
// (with the two lags on either side).
extern const int16_t OQTA_cbk_sizes_stage3[3];
extern const int16_t OQTA_cbk_offsets_stage3[3];
extern const int16_t OQTA_Lag_range_stage3[3][kSubframes][2];

// Long-term prediction filters, a codebook for each periodicity index.
extern const std::span<const int16_t> OQTA_LTP_vq_ptrs_Q14[3];  // kLtpOrder taps each
extern const std::span<const int16_t> OQTA_LTP_gain_BITS_Q6_ptrs[3];
// In place of the bits of a filter that amplifies: decoders know it, but the encoder doesn't use it.
inline constexpr int16_t kBarredFilter = 32767;
extern const int OQTA_LTP_vq_sizes[3];
extern const int32_t OQTA_LTP_gain_middle_avg_RD_Q14;
extern const int16_t OQTA_LTPScales_table_Q14[3];

// --- Rate control ---

extern const int32_t OQTA_TargetRate_table_NB[8];  // bit/s
extern const int32_t OQTA_TargetRate_table_MB[8];
extern const int32_t OQTA_TargetRate_table_WB[8];
extern const int32_t OQTA_TargetRate_table_SWB[8];
extern const int32_t OQTA_SNR_table_Q1[8];  // dB that each of those rates gives

// --- Filters ---

// Output high-pass of the decoder by rate in kHz, for OQTA_biquad.
extern const int16_t OQTA_Dec_B_HP_8[3];
extern const int16_t OQTA_Dec_A_HP_8[2];
extern const int16_t OQTA_Dec_B_HP_12[3];
extern const int16_t OQTA_Dec_A_HP_12[2];
extern const int16_t OQTA_Dec_B_HP_16[3];
extern const int16_t OQTA_Dec_A_HP_16[2];
extern const int16_t OQTA_Dec_B_HP_24[3];
extern const int16_t OQTA_Dec_A_HP_24[2];
// Three sections that keep what lies above 8 kHz of a 24 kHz input, for OQTA_biquad.
extern const int16_t OQTA_SWB_detect_B_HP_Q13[3][3];
extern const int16_t OQTA_SWB_detect_A_HP_Q13[3][2];
// Low-pass filters from wide open (row 0) to the next lower rate's band (row 4), for OQTA_biquad_alt.
extern const int32_t OQTA_Transition_LP_B_Q28[5][3];
extern const int32_t OQTA_Transition_LP_A_Q28[5][2];

extern const int32_t freq_table_Q16[27];  // 65536 * pi / (length + 1) for lengths 16, 20, ... 120
extern const int32_t sigm_value_Q15[6];   // sigmoid at 0, 1, ... 5 and its rise to the next
extern const int32_t sigm_slope_Q10[6];

// --- Resampler: see resampler.cc for what each coefficient does ---

inline constexpr int kDownFirTaps = 16;           // of each phase
inline constexpr int kInterpolationPhases = 144;  // of a sample

// All-pass coefficients, Q16.
extern const int32_t OQTA_resampler_down2_0;
extern const int32_t OQTA_resampler_down2_1;
extern const int32_t OQTA_resampler_up2_lq_0;
extern const int32_t OQTA_resampler_up2_lq_1;
extern const int32_t OQTA_resampler_up2_hq_0[2];
extern const int32_t OQTA_resampler_up2_hq_1[2];
extern const int32_t OQTA_resampler_up2_hq_notch;
// Two coefficients of the AR2 section and the taps of each phase, Q14.
extern const int16_t OQTA_Resampler_3_4_COEFS[2 + 3 * kDownFirTaps];
extern const int16_t OQTA_Resampler_2_3_COEFS[2 + 2 * kDownFirTaps];
extern const int16_t OQTA_Resampler_1_2_COEFS[2 + kDownFirTaps];
extern const int16_t OQTA_Resampler_3_8_COEFS[2 + 3 * kDownFirTaps];
extern const int16_t OQTA_Resampler_1_3_COEFS[2 + kDownFirTaps];
extern const int16_t OQTA_Resampler_2_3_COEFS_LQ[2 + 2 * 4];
extern const int16_t OQTA_Resampler_1_3_COEFS_LQ[2 + 6];
// Two second-order sections {b1, a1, a2} (Q14) and their common gain (Q15).
extern const int16_t OQTA_Resampler_320_441_ARMA4_COEFS[7];
extern const int16_t OQTA_Resampler_240_441_ARMA4_COEFS[7];
extern const int16_t OQTA_Resampler_160_441_ARMA4_COEFS[7];
extern const int16_t OQTA_Resampler_120_441_ARMA4_COEFS[7];
extern const int16_t OQTA_Resampler_80_441_ARMA4_COEFS[7];
extern const int16_t OQTA_resampler_frac_FIR_144[kInterpolationPhases][3];

// --- Band above the core's ---

extern const int16_t h0[64];  // prototype of the filters that split and join the bands, Q15
extern const int32_t highband_lsp_cdbk1_fix[256][8];  // Q15
extern const int32_t highband_lsp_cdbk2_fix[16][8];
extern const int32_t highband_gain_cdbk_fix[32];  // Q25

}  // namespace oqta
