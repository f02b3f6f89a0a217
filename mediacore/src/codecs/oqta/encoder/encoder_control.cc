/*
 * Sets up the encoder for each new payload and picks the sampling rate it codes at.
 * OQTA_control_encoder_FIX chooses a rate, converts the buffered signal to it, resets the state
 * that depends on it, and then derives complexity, SNR target and redundancy. The order matters,
 * as later steps read what earlier ones set. A rate switch spans many calls: the bandwidth control
 * starts and ends a transition, while the low-pass filter sharing the TransitionLowPass state
 * counts its frames.
 */
#include <algorithm>

#include "codecs/oqta/encoder/encoder.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/numeric.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

constexpr int kWarpingPerKhz_Q16 = 983;
// Neither count may exceed the one where OQTA_LP_variable_cutoff stops, 128 and 256, or a
// transition would never end.
constexpr int kDownTransitionFrames = 128;
constexpr int kUpTransitionFrames = 256;
// Missing bits per second times milliseconds: a bitrate 5000 bit/s too low gets here after 6000
// ms.
constexpr int64_t kMaxBitrateDeficit = 30'000'000;
constexpr int32_t kInitialPitchSmoother_Q15 = 200844;  // log2 of 70 Hz

// Indexed by the caller's complexity, so 0 to 2 are valid.
constexpr ComplexitySettings kComplexities[] = {
    {0, 0, 52429, 6, 8, 3, 1, false, true, 2},
    {1, 1, 49152, 12, 12, 5, 2, false, false, 4},
    {2, 2, 45875, 16, 16, 5, 4, true, false, 16},
};

struct RateSettings {
  int khz;
  int ltp_rate_weight_Q8;
  int switch_up_rate;
  int switch_down_rate;
  int lowest_lbrr_rate;
  const int32_t (&target_rates)[8];
};
// The switching rates leave a gap against toggling: 8 kHz goes up from 14000 bit/s, while 12 kHz
// goes down only after a lasting shortfall below 10000.
constexpr RateSettings kRates[] = {
    {8, 8, 14000, 0, 9000, OQTA_TargetRate_table_NB},
    {12, 6, 18000, 10000, 12000, OQTA_TargetRate_table_MB},
    {16, 5, 30000, 14000, 15000, OQTA_TargetRate_table_WB},
    {24, 4, kInt32Max, 25000, 18000, OQTA_TargetRate_table_SWB},
};

// The search ends before the last row, so a rate that matches no other row gets the 24 kHz one and
// the result can always be dereferenced.
const RateSettings& SettingsOf(int khz) {
  return *std::find_if(std::begin(kRates), std::end(kRates) - 1,
                       [=](const RateSettings& r) { return r.khz == khz; });
}

int StepDown(int khz) { return khz == 24 ? 16 : khz == 16 ? 12 : 8; }
int StepUp(int khz) { return khz == 8 ? 12 : khz == 12 ? 16 : 24; }

// Interpolates linearly between table points. A rate halfway between two entries gives a fraction
// of 32, and Q1 times 64 makes the result Q7. Rates outside the table extend its first or last
// segment rather than being clamped.
int SnrOfRate(const RateSettings& settings, int rate) {
  const auto& rates = settings.target_rates;
  int k = 1;
  while (k < 7 && rate > rates[k]) ++k;
  const int fraction_Q6 = (rate - rates[k - 1]) * 64 / (rates[k] - rates[k - 1]);
  return OQTA_SNR_table_Q1[k - 1] * 64 + fraction_Q6 * (OQTA_SNR_table_Q1[k] - OQTA_SNR_table_Q1[k - 1]);
}

// Leaves the input buffer alone, because OQTA_setup_resamplers_FIX has already converted it to the
// new rate.
void ResetForRate(EncoderState& encoder, int khz) {
  encoder.noise_shape = {};
  encoder.noise_shape.last_gain_index = 1;
  encoder.prefilter = {};
  encoder.prefilter.previous_lag = 100;
  encoder.quantiser = {};
  encoder.quantiser.previous_lag = 100;
  encoder.quantiser.previous_inverse_gain_Q16 = 65536;
  encoder.lbrr_quantiser.output.fill(0);
  encoder.lbrr_quantiser.previous_inverse_gain_Q16 = 65536;
  encoder.lbrr = {};
  encoder.oldest_lbrr = 0;
  encoder.transition.state.fill(0);
  // After a step up the low-pass opens gradually from its first frame. After a step down it's off,
  // as its work was done before the switch.
  encoder.transition.frame = encoder.transition.mode == 1 ? 1 : 0;
  encoder.input_fill = 0;
  encoder.frames_in_payload = 0;
  encoder.bytes_in_payload = 0;
  // Zero makes the caller see a changed bitrate, so it looks up the SNR in the new rate's table.
  encoder.target_rate = 0;
  encoder.previous_nlsf_Q15.fill(0);
  // FollowPitch divides by this lag, so it can't start at 0.
  encoder.previous_lag = 100;
  encoder.previous_signal_type = kUnvoiced;
  encoder.first_frame_after_reset = true;
  encoder.ltp_correlation_Q15 = 0;

  const RateSettings& settings = SettingsOf(khz);
  encoder.khz = khz;
  encoder.frame_length = kFrameMs * khz;
  encoder.subframe_length = kSubframeMs * khz;
  encoder.lpc_order = khz <= 12 ? kMinLpcOrder : kMaxLpcOrder;
  encoder.ltp_rate_weight_Q8 = settings.ltp_rate_weight_Q8;
  encoder.switch_up_rate = settings.switch_up_rate;
  encoder.switch_down_rate = settings.switch_down_rate;
}

// Needs the khz and lpc_order that ResetForRate sets. An invalid complexity keeps the earlier
// settings, but the window sizes are still derived again, since khz may have changed.
int SetComplexity(EncoderState& encoder, int complexity, bool low_complexity_warping) {
  const bool valid = complexity >= 0 && complexity < static_cast<int>(std::size(kComplexities));
  if (valid) {
    encoder.settings = kComplexities[complexity];
    encoder.warping_Q16 = complexity > 0 || low_complexity_warping ? kWarpingPerKhz_Q16 * encoder.khz : 0;
  }
  encoder.settings.pitch_lpc_order = std::min(encoder.settings.pitch_lpc_order, encoder.lpc_order);
  encoder.shaping_look_ahead = encoder.settings.shaping_look_ahead_ms * encoder.khz;
  encoder.shaping_window = kSubframeMs * encoder.khz + 2 * encoder.shaping_look_ahead;
  return valid ? 0 : kEncoderInvalidComplexity;
}

// Higher loss means smaller gain increases and more compensation: 10% gives 8 - 5 = 3 and 1536 -
// 384 = 1152, which is 4.5 in Q8. From 16% on, the increase is 0 and the compensation 6.0. A loss
// of 1% or less, or too low a bitrate, turns redundancy off.
void SetRedundancy(EncoderState& encoder) {
  encoder.lbrr_enabled = encoder.inband_fec != 0;
  encoder.inband_fec_snr_compensation_Q8 = 0;
  if (encoder.target_rate < SettingsOf(encoder.khz).lowest_lbrr_rate) {
    encoder.lbrr_enabled = false;
    return;
  }
  encoder.lbrr_gain_increases = std::max(8 - encoder.loss_percentage / 2, 0);
  if (encoder.lbrr_enabled && encoder.loss_percentage > 1) {
    encoder.inband_fec_snr_compensation_Q8 = 1536 - 128 * encoder.lbrr_gain_increases;
  } else {
    encoder.lbrr_enabled = false;
  }
}

}  // namespace

void OQTA_init_encoder_FIX(EncoderState& encoder) {
  encoder = {};
  encoder.high_pass_smoothers_Q15.fill(kInitialPitchSmoother_Q15);
  encoder.first_frame_after_reset = true;
  OQTA_VAD_Init(encoder.voice_activity);
  encoder.quantiser.previous_inverse_gain_Q16 = 65536;
  encoder.lbrr_quantiser.previous_inverse_gain_Q16 = 65536;
}

// Only marks the payloads as unused; their other fields stay as they are.
void OQTA_LBRR_reset(EncoderState& encoder) {
  for (RedundantPayload& payload : encoder.lbrr) payload.usage = 0;
}

int OQTA_control_encoder_FIX(EncoderState& encoder, int packet_ms, int target_rate, int loss_percentage,
                             int dtx, int complexity, int low_complexity_warping) {
  // Within a payload only a new API rate is acted on, and the other arguments are ignored, so the
  // frames of one payload share their settings.
  if (encoder.controlled_since_last_payload) {
    const bool changed = encoder.api_rate != encoder.previous_api_rate && encoder.khz > 0;
    return changed ? OQTA_setup_resamplers_FIX(encoder, encoder.khz) : 0;
  }

  const int khz = OQTA_control_audio_bandwidth(encoder, target_rate);
  // Has to run before ResetForRate, since it takes the amount of buffered signal from the old khz
  // and frame_length.
  int result = OQTA_setup_resamplers_FIX(encoder, khz);
  // An unsupported size is reported, but the encoder carries on with the packet length it had.
  if (packet_ms % kFrameMs != 0 || packet_ms <= 0 || packet_ms > kMaxFramesPerPacket * kFrameMs) {
    result += kEncoderPacketSizeNotSupported;
  } else if (packet_ms != encoder.packet_ms) {
    encoder.packet_ms = packet_ms;
    OQTA_LBRR_reset(encoder);
  }
  if (khz != encoder.khz) ResetForRate(encoder, khz);
  result += SetComplexity(encoder, complexity, low_complexity_warping != 0);
  if (target_rate != encoder.target_rate) {
    encoder.target_rate = target_rate;
    encoder.snr_Q7 = SnrOfRate(SettingsOf(khz), target_rate);
  }

  encoder.loss_percentage = loss_percentage;
  if (loss_percentage < 0 || loss_percentage > 100) result = kEncoderInvalidLossRate;
  SetRedundancy(encoder);
  if (encoder.inband_fec != 0 && encoder.inband_fec != 1) result += kEncoderInvalidInbandFec;
  encoder.dtx = dtx;
  if (dtx != 0 && dtx != 1) result = kEncoderInvalidDtx;
  encoder.controlled_since_last_payload = true;
  return result;
}

// Returns the rate to code at without storing it. Once running, it judges by the bitrate and
// packet length kept from the previous call; the argument counts only for the first choice.
int OQTA_control_audio_bandwidth(EncoderState& encoder, int target_rate) {
  const int highest = std::min(encoder.api_rate / 1000, encoder.max_khz);
  if (encoder.min_khz > 0) return encoder.min_khz;
  if (encoder.khz == 0) {
    const int wanted = target_rate >= 25000 ? 24 : target_rate >= 14000 ? 16 : target_rate >= 10000 ? 12 : 8;
    return std::min(wanted, highest);
  }
  const int current = encoder.khz;
  // The present rate is no longer allowed, so it changes at once, without a transition.
  if (current * 1000 > encoder.api_rate || current > encoder.max_khz) return highest;
  if (encoder.api_rate <= 8000) return current;

  int khz = current;
  TransitionLowPass& transition = encoder.transition;
  const bool wideband = encoder.bandwidth_detector.wideband_detected;
  // Shortfalls add up and surpluses pay them back, but the cap at 0 keeps a surplus from being
  // saved up. At 8 kHz the switch-down rate is 0, so no shortfall builds up there.
  encoder.bitrate_difference += int64_t{encoder.target_rate - encoder.switch_down_rate} * encoder.packet_ms;
  encoder.bitrate_difference = std::min<int64_t>(encoder.bitrate_difference, 0);
  if (!encoder.voice_active) {
    // Going down, the filter narrows the signal first and the rate follows. If speech is active
    // when frame 128 is reached, the switch waits for a pause.
    if (transition.frame == 0 &&
        (encoder.bitrate_difference <= -kMaxBitrateDeficit || (wideband && current == 24))) {
      transition.frame = 1;
      transition.mode = 0;
    } else if (transition.frame >= kDownTransitionFrames && transition.mode == 0) {
      transition.frame = 0;
      encoder.bitrate_difference = 0;
      khz = StepDown(current);
    }
    const bool room = current * 1000 < encoder.api_rate && StepUp(current) <= encoder.max_khz;
    // Going up, the rate changes first and ResetForRate starts the filter at frame 1. At 24 kHz
    // StepUp returns 24 again, but kInt32Max as the switch-up rate rules that step out.
    if (room && encoder.target_rate >= encoder.switch_up_rate && !(wideband && current >= 16) &&
        transition.frame == 0) {
      transition.mode = 1;
      encoder.bitrate_difference = 0;
      khz = StepUp(current);
    }
    if (transition.mode == 1 && transition.frame >= kUpTransitionFrames) {
      transition.frame = 0;
      transition.state.fill(0);
    }
  }
  return khz;
}

int OQTA_setup_resamplers_FIX(EncoderState& encoder, int khz) {
  if (khz == encoder.khz && encoder.api_rate == encoder.previous_api_rate) return 0;
  encoder.previous_api_rate = encoder.api_rate;
  // On first use there's no earlier signal to convert.
  if (encoder.khz == 0) return OQTA_resampler_init(encoder.resampler, encoder.api_rate, khz * 1000);

  // The signal so far goes on at the new rate, through the API's rate, so that the filters know what came
  // before.
  int result = 0;
  const int buffered = 2 * encoder.frame_length + kLookAheadMs * encoder.khz;
  // The largest growth is from 8 to 48 kHz, six times the samples.
  std::array<int16_t, 6 * kMaxInputBuffer> at_api_rate;
  std::span<const int16_t> source(encoder.input.data(), buffered);
  if (encoder.khz * 1000 != encoder.api_rate) {
    Resampler temporary;
    result += OQTA_resampler_init(temporary, encoder.khz * 1000, encoder.api_rate);
    result += OQTA_resampler(temporary, at_api_rate.data(), source);
    const int converted = static_cast<int>(int64_t{buffered} * encoder.api_rate / (encoder.khz * 1000));
    source = {at_api_rate.data(), static_cast<size_t>(converted)};
  }
  result += OQTA_resampler_init(encoder.resampler, encoder.api_rate, khz * 1000);
  if (khz * 1000 != encoder.api_rate) {
    // The lasting resampler does this conversion itself, so its filter memory already fits the
    // samples that come next.
    result += OQTA_resampler(encoder.resampler, encoder.input.data(), source);
  } else {
    std::copy(source.begin(), source.end(), encoder.input.begin());
  }
  return result;
}

// Three high-pass sections run in place, one after another, and the energy left is compared with a
// mean square of 10 per sample. Louder blocks add their length to a counter, quieter ones take it
// off again, and more than 7200 samples, 0.3 s at 24 kHz, settle the matter.
void OQTA_detect_SWB_input(SuperWidebandDetector& detector, std::span<const int16_t> samples) {
  const int count = static_cast<int>(samples.size());
  const auto heard = samples.first(std::min(count, kMaxFrameLength));
  std::array<int16_t, kMaxFrameLength> storage;
  const std::span<int16_t> above_8khz(storage.data(), heard.size());
  std::copy(heard.begin(), heard.end(), above_8khz.begin());
  for (int i = 0; i < 3; ++i) {
    OQTA_biquad(above_8khz, OQTA_SWB_detect_B_HP_Q13[i], OQTA_SWB_detect_A_HP_Q13[i],
                detector.filter_states[i], above_8khz.data());
  }
  const ShiftedEnergy energy = OQTA_sum_sqr_shift(above_8khz);
  // The limit is shifted like the energy: 480 samples allow 4800, or 1200 with a shift of 2.
  if (energy.energy > (10 * static_cast<int>(heard.size())) >> energy.shift) {
    detector.consecutive_samples += count;
    detector.super_wideband_detected |= detector.consecutive_samples > 7200;
  } else {
    detector.consecutive_samples = std::max(detector.consecutive_samples - count, 0);
  }
  // Narrower input is concluded only after more than 15 s of active speech without a find. Nothing
  // here takes either finding back.
  if (detector.active_speech_ms > 15000 && !detector.super_wideband_detected)
    detector.wideband_detected = true;
}

}  // namespace oqta
