/*
 * Adjusts a frame's gains and derives from them how the quantiser weighs rate against distortion,
 * and separately decides how far long-term prediction is scaled down against packet loss. The
 * scaling is chosen while the predictors are being found, from the coding gain just measured. The
 * gain step reads that same coding gain, together with the residual energies, so it has to run
 * after prediction.
 */
#include <algorithm>

#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/format/gains.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/numeric.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

// How strong the long-term prediction must be for its errors to be worth limiting, by the packets that a loss
// costs.
constexpr int32_t kScaleThresholds_Q15[] = {31129, 26214, 16384, 13107, 9830, 6554,
                                            4915,  3276,  2621,  2458,  0};

// Square root of a value with 32 fraction bits, in Q16.
int32_t Root_Q16(int64_t value_Q32) {
  const int excess = std::max(0, static_cast<int>(std::bit_width(static_cast<uint64_t>(value_Q32))) - 30);
  const int shift = (excess + 1) & ~1;
  return saturate32(int64_t{OQTA_SQRT_APPROX(static_cast<int32_t>(value_Q32 >> shift))} << (shift / 2));
}

}  // namespace

void OQTA_LTP_scale_ctrl_FIX(EncoderState& encoder, FrameControl& control) {
  const int gain_Q7 = control.ltp_coding_gain_Q7;
  // Keeps rises of the gain and halves them each time: a jump from 0 to 256 gives 256, then 128 if
  // the gain stays.
  encoder.high_passed_ltp_coding_gain_Q7 = std::max(gain_Q7 - encoder.previous_ltp_coding_gain_Q7, 0) +
                                           rshift_round(encoder.high_passed_ltp_coding_gain_Q7, 1);
  encoder.previous_ltp_coding_gain_Q7 = gain_Q7;
  const int gain_Q5 = rshift_round((gain_Q7 >> 1) + (encoder.high_passed_ltp_coding_gain_Q7 >> 1), 3);
  // The sigmoid's midpoint is where gain and rise add up to 1536, as half of that shifted by 3 is
  // 96.
  const int32_t strength_Q15 = OQTA_sigm_Q15(gain_Q5 - 96);

  int scale = 0;
  // Only a payload's first frame is scaled. One frame per packet without loss makes a risk of 1,
  // with limits 31129 and 26214; from 11 on, both limits are 0.
  if (encoder.frames_in_payload == 0) {
    const int risk = std::clamp(encoder.loss_percentage, 0, 100) + encoder.packet_ms / kFrameMs;
    if (strength_Q15 > kScaleThresholds_Q15[std::min(risk - 1, 10)]) {
      scale = 2;
    } else if (strength_Q15 > kScaleThresholds_Q15[std::min(risk, 10)]) {
      scale = 1;
    }
  }
  control.parameters.ltp_scale = scale;
  control.ltp_scale_Q14 = OQTA_LTPScales_table_Q14[scale];
}

void OQTA_process_gains_FIX(EncoderState& encoder, FrameControl& control) {
  FrameParameters& parameters = control.parameters;
  if (parameters.signal_type == kVoiced) {
    // A Q15 value read as Q16 cuts by at most half; a coding gain of 1536 cuts a quarter.
    const int32_t cut_Q16 = -OQTA_sigm_Q15(rshift_round(control.ltp_coding_gain_Q7 - 1536, 4));
    for (int32_t& gain_Q16 : control.gains_Q16) gain_Q16 += mulwb(gain_Q16, cut_Q16);
  }

  // A gain is never so low that the residual would need too many pulses.
  const int32_t inverse_max_Q16 =
      OQTA_log2lin(mulwb(8960 - control.current_snr_Q7, 21627)) / encoder.subframe_length;
  for (int k = 0; k < kSubframes; ++k) {
    // Each square is capped at 2^61, so their sum fits in 64 signed bits.
    constexpr int64_t kMaxSquare_Q32 = int64_t{1} << 61;
    const int64_t part_Q24 =
        std::min(control.residual_energy_Q8[k], kMaxSquare_Q32 / inverse_max_Q16) * inverse_max_Q16;
    const int64_t square_Q32 = int64_t{control.gains_Q16[k]} * control.gains_Q16[k];
    control.gains_Q16[k] =
        Root_Q16((std::min(part_Q24, kMaxSquare_Q32 >> 8) << 8) + std::min(square_Q32, kMaxSquare_Q32));
  }
  OQTA_gains_quant(parameters.gains, control.gains_Q16, encoder.noise_shape.last_gain_index,
                   encoder.frames_in_payload > 0);

  if (parameters.signal_type == kVoiced) {
    parameters.offset_type = control.ltp_coding_gain_Q7 + (control.input_tilt_Q15 >> 8) > 128 ? 0 : 1;
  }
  const int offset_Q10 = OQTA_Quantization_Offsets_Q10[parameters.signal_type][parameters.offset_type];
  // Speech activity, input quality and coding quality lower this by up to about 0.3, 0.2 and 0.1;
  // the quantisation offset raises it by 1.5 times its size.
  control.lambda_Q10 = 1229 - 50 * encoder.settings.quantiser_states +
                       mulwb(-78642, encoder.speech_activity_Q8) + mulwb(-818, control.input_quality_Q14) +
                       mulwb(-409, control.coding_quality_Q14) + mulwb(98304, offset_Q10);
}

}  // namespace oqta
