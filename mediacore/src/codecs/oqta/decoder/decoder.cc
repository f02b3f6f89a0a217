/*
 * Turns range-coded frames into 16-bit sound and fills in for those that are lost or unreadable.
 * OQTA_decode_frame reads the symbols, has Dequantise turn them into gains, lags and filters, and
 * lets OQTA_decode_core run the pulses through both predictors. Concealment, comfort noise and a
 * high-pass filter follow. DecoderState carries filter histories, gain index and spectrum from
 * frame to frame, so OQTA_init_decoder must come first and frames must be decoded in order.
 */
#include "codecs/oqta/decoder/decoder.h"

#include <algorithm>

#include "codecs/oqta/decoder/concealment.h"
#include "codecs/oqta/format/gains.h"
#include "codecs/oqta/format/nlsf_quantiser.h"
#include "codecs/oqta/format/synthesis.h"
#include "codecs/oqta/signal/lpc.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

struct HighPass {
  const int16_t (&b_Q13)[3];
  const int16_t (&a_Q13)[2];
};

HighPass HighPassOf(int khz) {
  switch (khz) {
    case 8:
      return {OQTA_Dec_B_HP_8, OQTA_Dec_A_HP_8};
    case 12:
      return {OQTA_Dec_B_HP_12, OQTA_Dec_A_HP_12};
    case 16:
      return {OQTA_Dec_B_HP_16, OQTA_Dec_A_HP_16};
    default:
      return {OQTA_Dec_B_HP_24, OQTA_Dec_A_HP_24};
  }
}

// Reads the frame's symbols and what follows it. Returns false when they make no sense.
bool ReadFrame(DecoderState& decoder, std::span<const uint8_t> payload,
               std::span<int16_t, kMaxFrameLength> pulses) {
  RangeCoder& coder = decoder.range_decoder;
  // One range coder runs through the whole packet, so it's set up only for the first frame. Later
  // frames go on where the last one stopped.
  if (decoder.frames_decoded == 0) {
    OQTA_range_dec_init(coder, payload);
    decoder.packet = {};
  }
  OQTA_decode_parameters(coder, decoder.packet, decoder.parameters, pulses);
  decoder.frame_termination = OQTA_range_decoder(coder, OQTA_FrameTermination_CDF);
  if (decoder.frame_termination != kMoreFrames) OQTA_range_coder_check_after_decoding(coder);
  int bytes_read = 0;
  OQTA_range_coder_get_length(coder, &bytes_read);
  decoder.bytes_left = coder.buffer_length - bytes_read;
  return coder.error == kRangeCoderOk && decoder.bytes_left >= 0;
}

void DecodeSpectrum(DecoderState& decoder, DecoderControl& control) {
  const FrameParameters& parameters = decoder.parameters;
  const size_t order = decoder.lpc_order;
  std::array<int32_t, kMaxLpcOrder> storage;
  const std::span<int32_t> nlsf = std::span(storage).first(order);
  const std::span<int32_t> previous = std::span(decoder.previous_nlsf_Q15).first(order);
  const auto half = [&](int i) { return std::span(control.prediction_Q12[i]).first(order); };

  OQTA_NLSF_MSVQ_decode(nlsf, NlsfCodebookOf(parameters.signal_type, decoder.khz), parameters.nlsf);
  OQTA_NLSF2A_stable(half(1), nlsf);
  // A factor of 4 means that both halves share one filter; below that, the first half lies between
  // the previous spectrum and this one. After a reset the previous spectrum is zeros and no use
  // for that.
  if (parameters.nlsf_interpolation_Q2 < 4 && !decoder.first_frame_after_reset) {
    std::array<int32_t, kMaxLpcOrder> between;
    OQTA_interpolate(std::span(between).first(order), previous, nlsf, parameters.nlsf_interpolation_Q2);
    OQTA_NLSF2A_stable(half(0), std::span(between).first(order));
  } else {
    control.prediction_Q12[0] = control.prediction_Q12[1];
  }
  std::copy(nlsf.begin(), nlsf.end(), previous.begin());
}

DecoderControl Dequantise(DecoderState& decoder) {
  const FrameParameters& parameters = decoder.parameters;
  DecoderControl control;
  // OQTA_decode_frame counts the frame only after this, so the flag is false just for a packet's
  // first frame.
  OQTA_gains_dequant(control.gains_Q16, parameters.gains, decoder.last_gain_index,
                     decoder.frames_decoded > 0);
  DecodeSpectrum(decoder, control);
  if (parameters.signal_type == kVoiced) {
    OQTA_decode_pitch(parameters.pitch_lag, parameters.pitch_contour, control.pitch_lags, decoder.khz);
    for (int k = 0; k < kSubframes; ++k) {
      std::copy_n(&OQTA_LTP_vq_ptrs_Q14[parameters.periodicity][parameters.ltp[k] * kLtpOrder], kLtpOrder,
                  control.ltp_Q14[k].begin());
    }
    control.ltp_scale_Q14 = OQTA_LTPScales_table_Q14[parameters.ltp_scale];
  }
  return control;
}

// Predicts on signals divided by the gain; only the output gets the gain back. Residuals are Q10,
// the short-term history is Q14 and the long-term history Q16, hence the shifts by 4 and 6. Sums
// wrap on overflow.
template <int order>
void SynthesiseSubframe(DecoderState& decoder, const DecoderControl& control, int k, int16_t* output) {
  const int length = decoder.subframe_length;
  const int16_t* a_Q12 = control.prediction_Q12[k / 2].data();
  const bool voiced = decoder.parameters.signal_type == kVoiced;
  const int32_t* excitation_Q10 = &decoder.excitation_Q10[k * length];
  int32_t* ltp_Q16 = &decoder.ltp_state_Q16[decoder.frame_length + k * length];

  std::array<int32_t, order + kMaxSubframeLength> lpc_Q14;
  std::copy_n(decoder.lpc_state_Q14.end() - order, order, lpc_Q14.begin());
  for (int i = 0; i < length; ++i) {
    int32_t residual_Q10 = excitation_Q10[i];
    if (voiced) {
      const int32_t ltp_Q14 =
          LongTermPrediction(&ltp_Q16[i - control.pitch_lags[k]], control.ltp_Q14[k].data());
      residual_Q10 = wrap_add(residual_Q10, rshift_round(ltp_Q14, 4));
    }
    // Stored before the next sample is predicted, since a lag shorter than the subframe reaches
    // back into values that this loop wrote.
    ltp_Q16[i] = wrap_lshift(residual_Q10, 6);
    const int32_t value_Q10 = wrap_add(residual_Q10, ShortTermPrediction<order>(&lpc_Q14[order + i], a_Q12));
    lpc_Q14[order + i] = wrap_lshift(value_Q10, 4);
    output[i] = ApplyGain(value_Q10, control.gains_Q16[k]);
  }
  std::copy_n(lpc_Q14.begin() + length, order, decoder.lpc_state_Q14.end() - order);
}

}  // namespace

int OQTA_init_decoder(DecoderState& decoder) {
  decoder = {};
  OQTA_decoder_set_fs(decoder, 24);
  decoder.first_frame_after_reset = true;
  // This is 1.0 in Q16. OQTA_decode_core divides by it, so it mustn't start at zero.
  decoder.previous_inverse_gain_Q16 = 65536;
  OQTA_CNG_Reset(decoder);
  OQTA_PLC_Reset(decoder);
  return 0;
}

// A new rate drops the predictors' history, whose samples and filter order belong to the old one;
// the present rate changes nothing. 12 kHz still gets the low filter order, 16 kHz the high one.
void OQTA_decoder_set_fs(DecoderState& decoder, int khz) {
  if (decoder.khz == khz) return;
  decoder.khz = khz;
  decoder.frame_length = kFrameMs * khz;
  decoder.subframe_length = kSubframeMs * khz;
  decoder.lpc_order = khz <= 12 ? kMinLpcOrder : kMaxLpcOrder;
  decoder.lpc_state_Q14.fill(0);
  decoder.ltp_state_Q16.fill(0);
  decoder.output.fill(0);
  decoder.previous_nlsf_Q15.fill(0);
  decoder.last_gain_index = 1;
  decoder.previous_signal_type = kVoiced;
  decoder.first_frame_after_reset = true;
}

int OQTA_decode_frame(DecoderState& decoder, int16_t* output, std::span<const uint8_t> payload, bool lost,
                      int* used_bytes) {
  DecoderControl control;
  std::array<int16_t, kMaxFrameLength> pulses;
  int result = 0;
  *used_bytes = 0;
  if (!lost && !ReadFrame(decoder, payload, pulses)) {
    // Nothing of the frame counts, its rate included.
    result = decoder.range_decoder.error == kPayloadTooLong ? kDecoderPayloadTooLarge : kDecoderPayloadError;
    decoder.parameters = {};
    decoder.bytes_left = 0;
    *used_bytes = static_cast<int>(payload.size());
    // From here on an unreadable frame takes the path of a lost one, while `result` still reports
    // the error.
    lost = true;
  }

  if (!lost) {
    // Must precede Dequantise, which picks codebooks and filter order by the rate, and the layout
    // of `frame`, which depends on frame_length.
    OQTA_decoder_set_fs(decoder, decoder.packet.khz);
    control = Dequantise(decoder);
    ++decoder.frames_decoded;
    *used_bytes = static_cast<int>(payload.size()) - decoder.bytes_left;
  }
  // The current frame lies behind the last one, where the long-term predictor finds both.
  const std::span<int16_t> frame(&decoder.output[decoder.frame_length], decoder.frame_length);
  if (!lost) OQTA_decode_core(decoder, control, frame.data(), pulses);
  // Runs ahead of the updates below, so it still finds the loss count and signal type from before
  // this frame.
  OQTA_PLC(decoder, control, frame, lost);
  if (!lost) {
    decoder.loss_count = 0;
    decoder.previous_signal_type = decoder.parameters.signal_type;
    decoder.first_frame_after_reset = false;
  }

  const std::span<int16_t> heard(output, frame.size());
  std::copy(frame.begin(), frame.end(), heard.begin());
  // The history gets the synthesis as it is. Gluing, noise and high-pass work on the caller's
  // copy, so they don't leak into the next frame's prediction.
  std::copy(frame.begin(), frame.end(), decoder.output.begin());
  OQTA_PLC_glue_frames(decoder, heard);
  OQTA_CNG(decoder, control, heard);
  const HighPass high_pass = HighPassOf(decoder.khz);
  OQTA_biquad(heard, high_pass.b_Q13, high_pass.a_Q13, decoder.high_pass_state, output);
  return result;
}

// `output` must have the previous frame right before it, as in decoder.output, because Rewhiten
// looks back from there.
void OQTA_decode_core(DecoderState& decoder, const DecoderControl& control, int16_t* output,
                      std::span<const int16_t> pulses) {
  const FrameParameters& parameters = decoder.parameters;
  const int frame_length = decoder.frame_length;
  const int subframe_length = decoder.subframe_length;
  DitheredPulse dither{parameters.seed,
                       OQTA_Quantization_Offsets_Q10[parameters.signal_type][parameters.offset_type]};
  for (int i = 0; i < frame_length; ++i) decoder.excitation_Q10[i] = dither.Next(pulses[i]);

  for (int k = 0; k < kSubframes; ++k) {
    const int start = k * subframe_length;
    int32_t* ltp_end = &decoder.ltp_state_Q16[frame_length + start];
    const int32_t inverse_gain_Q16 = InverseGain(control.gains_Q16[k]);
    // Both histories are kept divided by the gain, so a new gain means rescaling them. If the
    // inverse gain drops from 65536 to 32768, factor_Q16 is 32768, or 0.5, and they halve.
    if (inverse_gain_Q16 != decoder.previous_inverse_gain_Q16) {
      const int32_t factor_Q16 = SKP_DIV32_varQ(inverse_gain_Q16, decoder.previous_inverse_gain_Q16, 16);
      Rescale(decoder.lpc_state_Q14, factor_Q16);
      Rescale({ltp_end - frame_length, ltp_end}, factor_Q16);
      decoder.previous_inverse_gain_Q16 = inverse_gain_Q16;
    }
    // Filters change at the frame's start and, with interpolation, at its middle. The voiced
    // history is then whitened anew from the output with the new coefficients. Only at the start
    // does ltp_scale_Q14 weigh it; 1 << 14 is 1.0.
    const bool new_coefficients = k == 0 || (k == 2 && parameters.nlsf_interpolation_Q2 < 4);
    if (parameters.signal_type == kVoiced && new_coefficients) {
      Rewhiten(ltp_end, output + start, control.pitch_lags[k],
               std::span(control.prediction_Q12[k / 2]).first(decoder.lpc_order), inverse_gain_Q16,
               k == 0 ? control.ltp_scale_Q14 : 1 << 14);
    }
    if (decoder.lpc_order == kMaxLpcOrder) {
      SynthesiseSubframe<kMaxLpcOrder>(decoder, control, k, output + start);
    } else {
      SynthesiseSubframe<kMinLpcOrder>(decoder, control, k, output + start);
    }
  }
  std::copy_n(&decoder.ltp_state_Q16[frame_length], frame_length, decoder.ltp_state_Q16.begin());
}

// The subframes share one base lag, bent by a contour. The clamp acts at the edges: with lag_index
// 0, a bend of -2 would give lowest - 2 and becomes lowest.
void OQTA_decode_pitch(int lag_index, int contour_index, std::span<int, kSubframes> lags, int khz) {
  const int lowest = kMinPitchLagMs * khz;
  const int highest = kMaxPitchLagMs * khz;
  for (int k = 0; k < kSubframes; ++k) {
    const int bend = khz == 8 ? OQTA_CB_lags_stage2[k][contour_index] : OQTA_CB_lags_stage3[k][contour_index];
    lags[k] = std::clamp(lowest + lag_index + bend, lowest, highest);
  }
}

}  // namespace oqta
