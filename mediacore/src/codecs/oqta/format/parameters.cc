/*
 * Turns a frame's parameters into range coder symbols and back. One template fixes the order of
 * the symbols for both directions, and the lambda passed in decides whether a value is written or
 * filled in. Symbols pick the tables of later ones, and the context hands the rate and frame type
 * on to the packet's next frame, so a packet's frames have to be coded in order with one context.
 */
#include "codecs/oqta/format/parameters.h"

#include <algorithm>

#include "codecs/oqta/format/pulses.h"

namespace oqta {
namespace {

struct RateTables {
  const NlsfCodebook* nlsf[2];  // by signal type
  Cdf pitch_lag;
  Cdf pitch_contour;
};

// The rows follow kInternalRatesKhz, and `khz` has to be one of those rates, since the position
// found is the index.
const RateTables& TablesOf(int khz) {
  static const RateTables tables[] = {
      {{&OQTA_NLSF_CB0_10, &OQTA_NLSF_CB1_10}, OQTA_pitch_lag_NB_CDF, OQTA_pitch_contour_NB_CDF},
      {{&OQTA_NLSF_CB0_10, &OQTA_NLSF_CB1_10}, OQTA_pitch_lag_MB_CDF, OQTA_pitch_contour_CDF},
      {{&OQTA_NLSF_CB0_16, &OQTA_NLSF_CB1_16}, OQTA_pitch_lag_WB_CDF, OQTA_pitch_contour_CDF},
      {{&OQTA_NLSF_CB0_16, &OQTA_NLSF_CB1_16}, OQTA_pitch_lag_SWB_CDF, OQTA_pitch_contour_CDF},
  };
  return tables[std::find(kInternalRatesKhz.begin(), kInternalRatesKhz.end(), khz) -
                kInternalRatesKhz.begin()];
}

// The frame's symbols in their order. `code(value, cdf)` writes the value or replaces it by what it reads.
template <class Code, class Parameters>
void CodeParameters(const Code& code, PacketContext& context, Parameters& p) {
  int type_offset = p.type_offset();
  if (context.first_frame) {
    // When reading, the rate may not be known yet; the position found here is then replaced before
    // it is used.
    int rate = static_cast<int>(std::find(kInternalRatesKhz.begin(), kInternalRatesKhz.end(), context.khz) -
                                kInternalRatesKhz.begin());
    code(rate, OQTA_SamplingRates_CDF);
    context.khz = kInternalRatesKhz[rate];
    code(type_offset, OQTA_type_offset_CDF);
  } else {
    code(type_offset, OQTA_type_offset_joint_CDF[context.previous_type_offset]);
  }
  context.previous_type_offset = type_offset;
  const int signal_type = type_offset >> 1;
  // A const Parameters means writing; only a reader stores the type, 3 becoming signal type 1 and
  // offset type 1.
  if constexpr (!std::is_const_v<Parameters>) {
    p.signal_type = signal_type;
    p.offset_type = type_offset & 1;
  }

  for (int k = 0; k < kSubframes; ++k) {
    code(p.gains[k],
         k == 0 && context.first_frame ? Cdf(OQTA_gain_CDF[signal_type]) : Cdf(OQTA_delta_gain_CDF));
  }
  const RateTables& tables = TablesOf(context.khz);
  const auto& stages = tables.nlsf[signal_type]->stages;
  for (size_t s = 0; s < stages.size(); ++s) code(p.nlsf[s], stages[s].cdf);
  code(p.nlsf_interpolation_Q2, OQTA_NLSF_interpolation_factor_CDF);

  if (signal_type == kVoiced) {
    code(p.pitch_lag, tables.pitch_lag);
    code(p.pitch_contour, tables.pitch_contour);
    // Has to precede the filters, whose table it selects.
    code(p.periodicity, OQTA_LTP_per_index_CDF);
    for (auto& filter : p.ltp) code(filter, OQTA_LTP_gain_CDF_ptrs[p.periodicity]);
    code(p.ltp_scale, OQTA_LTPscale_CDF);
  }
  code(p.seed, OQTA_Seed_CDF);
}

}  // namespace

const NlsfCodebook& NlsfCodebookOf(int signal_type, int khz) { return *TablesOf(khz).nlsf[signal_type]; }

void OQTA_encode_parameters(RangeCoder& coder, PacketContext& context, const FrameParameters& parameters,
                            std::span<const int8_t> pulses) {
  const auto write = [&coder](int value, Cdf cdf) { OQTA_range_encoder(coder, value, cdf); };
  CodeParameters(write, context, parameters);
  OQTA_encode_pulses(coder, parameters.signal_type, parameters.offset_type, pulses);
  write(parameters.voice_active, OQTA_vadflag_CDF);
  // Cleared last, as the choice of symbols and tables above depends on it.
  context.first_frame = false;
}

void OQTA_decode_parameters(RangeCoder& coder, PacketContext& context, FrameParameters& parameters,
                            std::span<int16_t, kMaxFrameLength> pulses) {
  const auto read = [&coder](int& value, Cdf cdf) { value = OQTA_range_decoder(coder, cdf); };
  CodeParameters(read, context, parameters);
  // The rate may have just been read: at 16 kHz this takes 20 * 16 = 320 pulses.
  OQTA_decode_pulses(coder, parameters.signal_type, parameters.offset_type,
                     pulses.first(kFrameMs * context.khz));
  read(parameters.voice_active, OQTA_vadflag_CDF);
  context.first_frame = false;
}

}  // namespace oqta
