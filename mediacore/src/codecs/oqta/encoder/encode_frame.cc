/*
 * Encodes frames into range-coded packets that can hold several of them. OQTA_encode_frame_FIX
 * analyses the input, fits predictors and gains, may code a coarser copy for a later packet, then
 * quantises and codes the frame itself. EndFrame either marks that more frames follow or has
 * WritePacket close the packet and append stored redundancy. A frames_in_payload of zero starts
 * the range coders, and reaching packet_ms ends the packet. The redundant pass must run before the
 * main quantiser, whose state it copies.
 */
#include <algorithm>

#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/encoder/lpc_analysis.h"
#include "codecs/oqta/encoder/noise_shaping.h"
#include "codecs/oqta/encoder/pitch_analysis.h"
#include "codecs/oqta/encoder/quantiser.h"
#include "codecs/oqta/format/gains.h"
#include "codecs/oqta/format/synthesis.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/numeric.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

constexpr int kSpeechThreshold_Q8 = 25;
constexpr int kSilentFramesSent = 5;
constexpr int kFramesWithoutRefresh = 20;
constexpr int kMaxBufferedMs = 100;

void OQTA_LBRR_ctrl_FIX(const EncoderState& encoder, FrameControl& control) {
  control.lbrr_usage =
      encoder.lbrr_enabled && encoder.speech_activity_Q8 > 128 && encoder.loss_percentage > 1;
}

// At or below these rates the redundant copy carries parameters but no pulses. At 16 kHz a target
// of 17500 is too low and 17501 is enough, unless complexity is 0.
bool RateAllowsRedundantPulses(const EncoderState& encoder) {
  const int lowest = encoder.khz == 8 ? 13500 : encoder.khz == 12 ? 15500 : encoder.khz == 16 ? 17500 : 19500;
  return encoder.settings.complexity > 0 && encoder.target_rate > lowest;
}

// Codes the frame once more, coarser, to travel with a later packet. Works on a copy of what the main path
// needs.
void OQTA_LBRR_encode_FIX(EncoderState& encoder, FrameControl control, RedundantPayload& redundant,
                          const int16_t* prefiltered) {
  // Stays 0 until the packet's last frame completes the copy, so an unfinished or failed one adds
  // no bytes to a packet.
  redundant.bytes = 0;
  if (!encoder.lbrr_enabled) return;
  const bool first_frame = encoder.frames_in_payload == 0;
  const std::span<int8_t> pulses = std::span(encoder.lbrr_pulses).first(encoder.frame_length);
  FrameParameters& parameters = control.parameters;
  if (RateAllowsRedundantPulses(encoder)) {
    if (first_frame) {
      // The copy takes over the main quantiser's state once per packet and then follows its own,
      // since its coarser pulses build a different signal.
      encoder.lbrr_quantiser = encoder.quantiser;
      encoder.lbrr_previous_gain_index = encoder.noise_shape.last_gain_index;
      parameters.gains[0] = std::clamp(parameters.gains[0] + encoder.lbrr_gain_increases, 0, kGainLevels - 1);
    }
    OQTA_gains_dequant(control.gains_Q16, parameters.gains, encoder.lbrr_previous_gain_index, !first_frame);
    if (encoder.settings.quantiser_states > 1 || encoder.warping_Q16 > 0) {
      OQTA_NSQ_del_dec(encoder, control, encoder.lbrr_quantiser, prefiltered, pulses);
    } else {
      OQTA_NSQ(encoder, control, encoder.lbrr_quantiser, prefiltered, pulses);
    }
  } else {
    std::fill(pulses.begin(), pulses.end(), int8_t{0});
    parameters.ltp_scale = 0;
  }

  RangeCoder& coder = encoder.lbrr_range_encoder;
  if (first_frame) {
    OQTA_range_enc_init(coder);
    encoder.lbrr_packet = {encoder.khz, true, 0};
  }
  OQTA_encode_parameters(coder, encoder.lbrr_packet, parameters, pulses);
  // EndFrame counts this frame only later, hence the + 1. In a packet of two frames, the second
  // finds frames_in_payload at 1 and completes it.
  const bool complete = (encoder.frames_in_payload + 1) * kFrameMs >= encoder.packet_ms;
  OQTA_range_encoder(coder, complete ? kLastFrame : kMoreFrames, OQTA_FrameTermination_CDF);
  if (!complete) return;
  OQTA_range_enc_wrap_up(coder);
  if (coder.error) return;
  OQTA_range_coder_get_length(coder, &redundant.bytes);
  std::copy_n(coder.buffer.begin(), redundant.bytes, redundant.payload.begin());
}

// What the high band is coded relative to: the level of the excitation that the decoder will have.
void OQTA_get_exc_rms_FIX(const FrameControl& control, EncoderState& encoder) {
  const FrameParameters& parameters = control.parameters;
  const int length = encoder.subframe_length;
  const int32_t inverse_length_Q16 = SKP_INVERSE32_varQ(length, 16);
  DitheredPulse dither{parameters.seed,
                       OQTA_Quantization_Offsets_Q10[parameters.signal_type][parameters.offset_type]};
  for (int k = 0; k < kSubframes; ++k) {
    int64_t energy = 0;
    for (int i = 0; i < length; ++i) {
      const auto excitation = static_cast<int16_t>(dither.Next(encoder.pulses[k * length + i]));
      energy += int32_t{excitation} * excitation;
    }
    // Q10 squared is Q20; less 6 bits and times a Q16 inverse it is Q30, whose root is Q15. With
    // zero energy the added constant still leaves a level of about 3276, or 0.1.
    encoder.high_band.excitation_rms_Q15[k] =
        IntegerSquareRoot((energy >> 6) * inverse_length_Q16 + 10737418);
  }
}

// Counts frames without speech. After the first few nothing is sent but now and then a frame that refreshes
// the noise.
void UpdateDtx(EncoderState& encoder, bool* dtx_refresh) {
  encoder.voice_active = encoder.speech_activity_Q8 > kSpeechThreshold_Q8;
  if (encoder.voice_active) {
    encoder.no_speech_frames = 0;
    encoder.in_dtx = false;
    return;
  }
  // Frames 1 to 5 leave in_dtx off and 6 to 25 set it. At 26 the count falls back to 5 and a
  // refresh is asked for, so twenty quiet frames follow before the next.
  ++encoder.no_speech_frames;
  encoder.in_dtx = encoder.no_speech_frames > kSilentFramesSent;
  if (encoder.no_speech_frames > kSilentFramesSent + kFramesWithoutRefresh) {
    encoder.no_speech_frames = kSilentFramesSent;
    encoder.in_dtx = false;
    *dtx_refresh = true;
  }
}

// Closes the packet and writes it, with the redundant copy of an earlier one when that's due and fits.
int WritePacket(EncoderState& encoder, const RedundantPayload& fresh, uint8_t* payload, int* bytes) {
  const int capacity = *bytes;
  // Two slots take turns: oldest_lbrr holds the packet before last, the other slot the last one. A
  // copy due two packets later wins over one due after a single packet.
  int chosen = 1 - encoder.oldest_lbrr;
  int termination = kLastFrame;
  if (encoder.lbrr[chosen].usage == 1) termination = kRedundancyOfPrevious;
  if (encoder.lbrr[encoder.oldest_lbrr].usage == 2) {
    termination = kRedundancyOfSecondPrevious;
    chosen = encoder.oldest_lbrr;
  }
  RangeCoder& coder = encoder.range_encoder;
  OQTA_range_encoder(coder, termination, OQTA_FrameTermination_CDF);
  OQTA_range_enc_wrap_up(coder);
  // Reset ahead of the error returns, so that the next frame opens a new packet whatever happens
  // here.
  encoder.frames_in_payload = 0;
  encoder.primary_bytes = 0;
  *bytes = 0;
  if (coder.error) return kEncoderInternalError;
  int length = 0;
  OQTA_range_coder_get_length(coder, &length);
  if (capacity < length) return kEncoderPayloadBufferTooShort;

  std::copy_n(coder.buffer.begin(), length, payload);
  encoder.primary_bytes = *bytes = length;
  const RedundantPayload& redundant = encoder.lbrr[chosen];
  if (termination > kMoreFrames && length + redundant.bytes <= capacity) {
    std::copy_n(redundant.payload.begin(), redundant.bytes, payload + length);
    *bytes += redundant.bytes;
  }
  encoder.lbrr[encoder.oldest_lbrr] = fresh;
  encoder.oldest_lbrr = 1 - encoder.oldest_lbrr;
  return 0;
}

// Bytes that are sent faster than the target rate wait in the channel; the quality gives way until they're
// gone.
void TrackChannel(EncoderState& encoder, int payload_bytes) {
  // payload_bytes counts from the packet's start, so the difference is this frame's share. At
  // 16000 bit/s, 60 new bytes take 60 * 8000 / 16000 = 30 ms, less the frame's own duration. The
  // clamp at 0 keeps unused time from being saved up.
  const int new_bytes = payload_bytes - encoder.bytes_in_payload;
  const int sending_ms = new_bytes * 8000 / std::max(encoder.target_rate, 1);
  encoder.buffered_ms = std::clamp(encoder.buffered_ms + sending_ms - kFrameMs, 0, kMaxBufferedMs);
  encoder.bytes_in_payload = payload_bytes;
}

// Ends the frame, and with its last one the packet.
int EndFrame(EncoderState& encoder, const RedundantPayload& redundant, uint8_t* payload, int* bytes) {
  RangeCoder& coder = encoder.range_encoder;
  int result = 0;
  int payload_bytes = 0;
  ++encoder.frames_in_payload;
  if (encoder.frames_in_payload * kFrameMs < encoder.packet_ms) {
    *bytes = 0;
    OQTA_range_encoder(coder, kMoreFrames, OQTA_FrameTermination_CDF);
    OQTA_range_coder_get_length(coder, &payload_bytes);
  } else {
    result = WritePacket(encoder, redundant, payload, bytes);
    payload_bytes = *bytes;
  }
  // Back at 0, the next frame initialises the coder again instead of carrying on with a broken
  // stream.
  if (coder.error) {
    encoder.frames_in_payload = 0;
    result = kEncoderInternalError;
  }
  TrackChannel(encoder, payload_bytes);
  return result;
}

}  // namespace

void OQTA_analyse_frame(EncoderState& encoder, FrameControl& control, PitchResidual& residual) {
  const size_t length = encoder.frame_length;
  const std::span<const int16_t> incoming(encoder.incoming.data(), length);
  // Comes first, on the unfiltered input, because the high-pass filter below is handed its results
  // through `encoder` and `control`.
  const VoiceActivity activity = OQTA_VAD_GetSA_Q8(encoder.voice_activity, incoming);
  encoder.speech_activity_Q8 = activity.speech_Q8;
  control.band_quality_Q15 = activity.quality_Q15;
  control.input_tilt_Q15 = activity.tilt_Q15;

  std::array<int16_t, kMaxFrameLength> high_passed;
  OQTA_HP_variable_cutoff_FIX(encoder, control, incoming, high_passed.data());
  // New samples land behind the look-ahead kept from the last call, so the frame being coded lags
  // the input by kLookAheadMs.
  OQTA_LP_variable_cutoff(encoder.transition, {high_passed.data(), length},
                          encoder.frame() + kLookAheadMs * encoder.khz);

  OQTA_find_pitch_lags_FIX(encoder, control, residual);
  OQTA_noise_shape_analysis_FIX(encoder, control, &residual[length]);
}

int OQTA_encode_frame_FIX(EncoderState& encoder, uint8_t* payload, int* bytes, bool* dtx_refresh) {
  const size_t length = encoder.frame_length;
  const int look_ahead = kLookAheadMs * encoder.khz;
  FrameControl control;
  *dtx_refresh = false;
  control.parameters.seed = encoder.frame_counter++ & 3;

  PitchResidual residual;
  OQTA_analyse_frame(encoder, control, residual);
  OQTA_find_pred_coefs_FIX(encoder, control, residual);
  OQTA_process_gains_FIX(encoder, control);

  std::array<int16_t, kMaxFrameLength> prefiltered;
  // Otherwise `prefiltered` stays uninitialised: the redundant pass returns before using it, and
  // OQTA_NSQ_Mode0 reads the frame itself.
  if (encoder.delays_decisions() || encoder.lbrr_enabled)
    OQTA_prefilter_FIX(encoder, control, prefiltered.data());
  // Only sets flags and counters. A frame in DTX is still quantised and coded below, which keeps
  // the states following the input.
  UpdateDtx(encoder, dtx_refresh);
  control.parameters.voice_active = encoder.voice_active;
  OQTA_LBRR_ctrl_FIX(encoder, control);
  RedundantPayload redundant;
  redundant.usage = control.lbrr_usage;
  OQTA_LBRR_encode_FIX(encoder, control, redundant, prefiltered.data());

  const std::span<int8_t> pulses(encoder.pulses.data(), length);
  if (encoder.delays_decisions()) {
    OQTA_NSQ_del_dec(encoder, control, encoder.quantiser, prefiltered.data(), pulses);
  } else {
    OQTA_NSQ_Mode0(encoder, control, encoder.quantiser, encoder.frame(), pulses);
  }
  OQTA_get_exc_rms_FIX(control, encoder);

  RangeCoder& coder = encoder.range_encoder;
  if (encoder.frames_in_payload == 0) {
    OQTA_range_enc_init(coder);
    encoder.packet = {encoder.khz, true, 0};
    encoder.bytes_in_payload = 0;
  }
  OQTA_encode_parameters(coder, encoder.packet, control.parameters, pulses);

  // Makes this frame the history and its look-ahead the start of the next frame. It has to wait
  // until the quantiser has read frame(), which this overwrites.
  std::copy_n(encoder.frame(), length + look_ahead, encoder.input.begin());
  encoder.previous_signal_type = control.parameters.signal_type;
  encoder.previous_lag = control.pitch_lags[kSubframes - 1];
  encoder.first_frame_after_reset = false;

  // 180 of 256 is about 0.7. The sum saturates, so a long call can't overflow it.
  if (encoder.speech_activity_Q8 >= 180) {
    int& active_ms = encoder.bandwidth_detector.active_speech_ms;
    active_ms = saturate32(int64_t{active_ms} + kFrameMs);
  }
  return EndFrame(encoder, redundant, payload, bytes);
}

}  // namespace oqta
