/*
 * Holds the range coder's cumulative tables to one set of limits. Plain arrays, rows of
 * two-dimensional tables and codebook stages are gathered as views in one list, and a single loop
 * then checks them. The shell tables aren't in the list: their barred splits have no width and
 * would fail the check on steps.
 */
#include "codecs/oqta/tables.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

namespace oqta {
namespace {

TEST(Tables, CanCodeEverySymbol) {
  std::vector<Cdf> cdfs = {OQTA_SamplingRates_CDF,
                           OQTA_type_offset_CDF,
                           OQTA_delta_gain_CDF,
                           OQTA_pitch_lag_NB_CDF,
                           OQTA_pitch_lag_MB_CDF,
                           OQTA_pitch_lag_WB_CDF,
                           OQTA_pitch_lag_SWB_CDF,
                           OQTA_pitch_contour_CDF,
                           OQTA_pitch_contour_NB_CDF,
                           OQTA_LTP_per_index_CDF,
                           OQTA_LTPscale_CDF,
                           OQTA_NLSF_interpolation_factor_CDF,
                           OQTA_Seed_CDF,
                           OQTA_vadflag_CDF,
                           OQTA_FrameTermination_CDF,
                           OQTA_lsb_CDF};
  cdfs.insert(cdfs.end(), std::begin(OQTA_type_offset_joint_CDF), std::end(OQTA_type_offset_joint_CDF));
  cdfs.insert(cdfs.end(), std::begin(OQTA_gain_CDF), std::end(OQTA_gain_CDF));
  cdfs.insert(cdfs.end(), std::begin(OQTA_LTP_gain_CDF_ptrs), std::end(OQTA_LTP_gain_CDF_ptrs));
  cdfs.insert(cdfs.end(), std::begin(OQTA_rate_levels_CDF), std::end(OQTA_rate_levels_CDF));
  cdfs.insert(cdfs.end(), std::begin(OQTA_pulses_per_block_CDF), std::end(OQTA_pulses_per_block_CDF));
  for (const NlsfCodebook* codebook :
       {&OQTA_NLSF_CB0_10, &OQTA_NLSF_CB1_10, &OQTA_NLSF_CB0_16, &OQTA_NLSF_CB1_16}) {
    for (const NlsfStage& stage : codebook->stages) {
      cdfs.push_back(stage.cdf);
      // NlsfStage::size() counts the rates, so vectors and bounds must agree with them: 16 vectors
      // of order 10 need 160 values and, for n symbols, n + 1 bounds.
      EXPECT_EQ(stage.vectors_Q15.size(), stage.rates_Q5.size() * codebook->order);
      EXPECT_EQ(stage.cdf.size(), stage.rates_Q5.size() + 1);
    }
  }
  for (const Cdf cdf : cdfs) {
    EXPECT_EQ(cdf.front(), 0);
    EXPECT_EQ(cdf.back(), 65535);
    // A symbol of no width couldn't be coded. Even the 385 lags at 24 kHz need just 385 * 32 =
    // 12320 of the 65535.
    for (size_t i = 1; i < cdf.size(); ++i) EXPECT_GE(cdf[i], cdf[i - 1] + 32);
  }
}

}  // namespace
}  // namespace oqta
