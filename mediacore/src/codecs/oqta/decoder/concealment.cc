/*
 * Fills in for lost frames and smooths the return to good ones. After a good frame OQTA_PLC stores
 * its pitch, filter and gains, and for a lost one it continues the signal from them, fading as it
 * goes. OQTA_CNG learns the background from good frames without voice and adds it to concealed
 * ones, and OQTA_PLC_glue_frames ramps up the first good frame after a loss. They share the
 * decoder's loss_count, which OQTA_PLC raises, so on a lost frame it has to run before the other
 * two. The count must be zero again when a good frame reaches them.
 */
#include "codecs/oqta/decoder/concealment.h"

#include <algorithm>
#include <numeric>

#include "codecs/oqta/format/synthesis.h"
#include "codecs/oqta/signal/lpc.h"
#include "codecs/oqta/signal/numeric.h"

namespace oqta {
namespace {

// About 0.99 in Q16.
constexpr int32_t kBandwidthExpansion_Q16 = 64880;
// How much each subframe is attenuated, first in the first lost frame, then in those after it.
constexpr int32_t kHarmonicAttenuation_Q15[] = {32440, 31130};
constexpr int32_t kRandomAttenuation_Q15[2][2] = {{31130, 26214}, {32440, 29491}};  // by signal type
// Has to be a power of two, because the random index is cut to size with a mask.
constexpr int kRandomBuffer = 128;
constexpr int32_t kMinRandomScale_Q14 = 3277;
// The pitch period grows by 1% a subframe.
constexpr int32_t kPitchDrift_Q16 = 655;
constexpr int32_t kMinLtpGain_Q14 = 11469;
constexpr int32_t kMaxLtpGain_Q14 = 15565;

constexpr int32_t kNoiseNlsfSmoothing_Q16 = 16348;
constexpr int32_t kNoiseGainSmoothing_Q16 = 4634;
constexpr int kNoiseBufferMask = 255;
constexpr int32_t kNoiseSeed = 3176576;

// Where the quieter one of the last two subframes leaves noise to draw from.
const int32_t* RandomSource(const DecoderState& decoder) {
  const int length = decoder.subframe_length;
  const auto energy = [&](int k) {
    int64_t sum = 0;
    for (int i = 0; i < length; ++i) {
      const int64_t sample =
          ApplyGain(decoder.excitation_Q10[k * length + i], decoder.concealment.gains_Q16[k]);
      sum += sample * sample;
    }
    return sum;
  };
  // With subframes of 80 samples the 128 values start at 240 - 128 = 112 or at 320 - 128 = 192.
  // With 40 the first case would start at -8, hence the limit at 0.
  const int end = (energy(2) < energy(3) ? 3 : 4) * length;
  return &decoder.excitation_Q10[std::max(end - kRandomBuffer, 0)];
}

void StartConcealment(const DecoderState& decoder, PacketLossConcealment& plc,
                      int32_t& random_attenuation_Q15) {
  if (decoder.previous_signal_type == kVoiced) {
    const int32_t periodic = std::accumulate(plc.ltp_Q14.begin(), plc.ltp_Q14.end(), 0);
    // Noise gets what the periodic part leaves of 1.0, but at least 0.2. A tap sum of 12288 (0.75)
    // leaves 4096 (0.25), and above 13107 (0.8) the minimum applies.
    plc.random_scale_Q14 = (std::max(16384 - periodic, kMinRandomScale_Q14) * plc.ltp_scale_Q14) >> 14;
    return;
  }
  plc.random_scale_Q14 = 16384;
  // Strong resonances would ring on noise, so the noise starts lower.
  const int32_t inverse_Q30 =
      OQTA_LPC_inverse_pred_gain(std::span<const int16_t>(plc.prediction_Q12).first(decoder.lpc_order));
  // Limited to between 1/256 and 1/8 in Q30 and then multiplied by 8, so the attenuation is scaled
  // by 1/32 to 1. An inverse gain of 1/16 halves it, and 1/8 or more leaves it alone.
  const int32_t limited = std::clamp(inverse_Q30, 1 << 22, 1 << 27) << 3;
  random_attenuation_Q15 = mulwb(limited, random_attenuation_Q15) >> 14;
}

template <int order>
void ConcealedSynthesis(DecoderState& decoder, const int32_t* excitation_Q10, std::span<int16_t> signal) {
  const PacketLossConcealment& plc = decoder.concealment;
  std::array<int32_t, order + kMaxFrameLength> lpc_Q14;
  // The filter's past is the last values of the stored state, kept before the gain is applied. The
  // newest ones are put back at the end, so the next frame carries on without a break.
  std::copy_n(decoder.lpc_state_Q14.end() - order, order, lpc_Q14.begin());
  for (size_t i = 0; i < signal.size(); ++i) {
    const int32_t value_Q10 = wrap_add(
        excitation_Q10[i], ShortTermPrediction<order>(&lpc_Q14[order + i], plc.prediction_Q12.data()));
    lpc_Q14[order + i] = wrap_lshift(value_Q10, 4);
    signal[i] = ApplyGain(value_Q10, plc.gains_Q16[kSubframes - 1]);
  }
  std::copy_n(lpc_Q14.begin() + signal.size(), order, decoder.lpc_state_Q14.end() - order);
}

void OQTA_PLC_conceal(DecoderState& decoder, std::span<int16_t> signal) {
  PacketLossConcealment& plc = decoder.concealment;
  const int frame_length = decoder.frame_length;
  // Changes the stored filter itself, so its resonances flatten further with each lost frame until
  // a good one replaces it.
  OQTA_bwexpander(std::span(plc.prediction_Q12).first(decoder.lpc_order), kBandwidthExpansion_Q16);
  const int32_t* random_source = RandomSource(decoder);

  // The count is raised after concealment, so 0 means the first lost frame, and later ones share
  // the second column.
  const int loss = std::min(decoder.loss_count, 1);
  int32_t random_attenuation_Q15 = kRandomAttenuation_Q15[decoder.previous_signal_type][loss];
  if (decoder.loss_count == 0) StartConcealment(decoder, plc, random_attenuation_Q15);

  std::array<int32_t, kMaxFrameLength> excitation_Q10;
  int lag = rshift_round(plc.pitch_lag_Q8, 8);
  for (int k = 0; k < kSubframes; ++k) {
    for (int i = k * decoder.subframe_length; i < (k + 1) * decoder.subframe_length; ++i) {
      int32_t* ltp_Q16 = &decoder.ltp_state_Q16[frame_length + i];
      plc.random_seed = next_random(plc.random_seed);
      // The top seven bits of the seed give an index from 0 to 127. The mask also removes the sign
      // that the shift leaves.
      const int noise = (plc.random_seed >> 25) & (kRandomBuffer - 1);
      const int32_t ltp_Q14 = LongTermPrediction(ltp_Q16 - lag, plc.ltp_Q14.data());
      excitation_Q10[i] = wrap_add(wrap_lshift(mulwb(random_source[noise], plc.random_scale_Q14), 2),
                                   rshift_round(ltp_Q14, 4));
      *ltp_Q16 = wrap_lshift(excitation_Q10[i], 6);
    }
    // Per frame this leaves 0.99^4 = 0.96 of the periodic part in the first loss and 0.95^4 = 0.81
    // in later ones.
    for (int16_t& tap : plc.ltp_Q14) tap = static_cast<int16_t>((tap * kHarmonicAttenuation_Q15[loss]) >> 15);
    plc.random_scale_Q14 = (plc.random_scale_Q14 * random_attenuation_Q15) >> 15;
    // A lag of 100 samples, 25600 in Q8, becomes 25855, or 101 when rounded. The limit keeps the
    // reads within the stored history.
    plc.pitch_lag_Q8 = std::min(plc.pitch_lag_Q8 + mulwb(plc.pitch_lag_Q8, kPitchDrift_Q16),
                                (kMaxPitchLagMs * decoder.khz) << 8);
    lag = rshift_round(plc.pitch_lag_Q8, 8);
  }
  // The frame just made becomes the past from which the next one is predicted.
  std::copy_n(&decoder.ltp_state_Q16[frame_length], frame_length, decoder.ltp_state_Q16.begin());

  if (decoder.lpc_order == kMaxLpcOrder) {
    ConcealedSynthesis<kMaxLpcOrder>(decoder, excitation_Q10.data(), signal);
  } else {
    ConcealedSynthesis<kMinLpcOrder>(decoder, excitation_Q10.data(), signal);
  }
}

void OQTA_PLC_update(DecoderState& decoder, const DecoderControl& control) {
  PacketLossConcealment& plc = decoder.concealment;
  plc.ltp_Q14.fill(0);
  plc.pitch_lag_Q8 = (kMaxPitchLagMs * decoder.khz) << 8;
  if (decoder.parameters.signal_type == kVoiced) {
    // The strongest predictor within the last pitch period, kept as a single tap.
    const int last_lag = control.pitch_lags[kSubframes - 1];
    int32_t gain_Q14 = 0;
    // With a lag of 100 and subframes of 80, the last two subframes compete, as their distances
    // from the end are 0 and 80. The last is accepted whatever its sum, so the lag is set in any
    // case, and on a tie the later one stays.
    for (int k = kSubframes - 1; k >= 0 && (kSubframes - 1 - k) * decoder.subframe_length < last_lag; --k) {
      const int32_t sum = std::accumulate(control.ltp_Q14[k].begin(), control.ltp_Q14[k].end(), 0);
      if (k == kSubframes - 1 || sum > gain_Q14) {
        gain_Q14 = sum;
        plc.pitch_lag_Q8 = control.pitch_lags[k] << 8;
      }
    }
    // Held between 0.7 and 0.95: strong enough to carry the pitch on, but below 1 so that it dies
    // away.
    plc.ltp_Q14[kLtpOrder / 2] = static_cast<int16_t>(std::clamp(gain_Q14, kMinLtpGain_Q14, kMaxLtpGain_Q14));
  }
  plc.prediction_Q12 = control.prediction_Q12[1];
  plc.ltp_scale_Q14 = control.ltp_scale_Q14;
  plc.gains_Q16 = control.gains_Q16;
}

// Adds the learnt excitation, filtered like the background was.
void AddComfortNoise(ComfortNoise& noise, int lpc_order, std::span<int16_t> signal) {
  // Halved until it is no larger than the frame, so that draws stay within the excitation learnt:
  // 160 samples give 127, and 320 keep 255.
  int mask = kNoiseBufferMask;
  while (mask > static_cast<int>(signal.size())) mask >>= 1;

  // Taps beyond the actual order stay zero, so the filter of the highest order serves lower ones
  // too.
  std::array<int16_t, kMaxLpcOrder> a_Q12{};
  OQTA_NLSF2A_stable(std::span(a_Q12).first(lpc_order),
                     std::span<const int32_t>(noise.smoothed_nlsf_Q15).first(lpc_order));
  std::array<int32_t, kMaxLpcOrder + kMaxFrameLength> state;
  std::copy(noise.synthesis_state_Q14.begin(), noise.synthesis_state_Q14.end(), state.begin());
  for (size_t i = 0; i < signal.size(); ++i) {
    noise.random_seed = next_random(noise.random_seed);
    const int32_t excitation_Q10 = noise.excitation_Q10[(noise.random_seed >> 24) & mask];
    const int32_t value_Q10 =
        wrap_add(excitation_Q10, ShortTermPrediction<kMaxLpcOrder>(&state[kMaxLpcOrder + i], a_Q12.data()));
    state[kMaxLpcOrder + i] = wrap_lshift(value_Q10, 4);
    // Added on top of the concealed signal. After a reset the gain is zero, so nothing is heard
    // until some background has been learnt.
    signal[i] = saturate16(signal[i] + ApplyGain(value_Q10, noise.smoothed_gain_Q16));
  }
  std::copy_n(state.begin() + signal.size(), kMaxLpcOrder, noise.synthesis_state_Q14.begin());
}

void LearnNoise(const DecoderState& decoder, const DecoderControl& control, ComfortNoise& noise) {
  for (int i = 0; i < decoder.lpc_order; ++i) {
    int32_t& smoothed = noise.smoothed_nlsf_Q15[i];
    // Goes about a quarter of the way to the new value: from 1000 towards 2000 it reaches 1249.
    smoothed += mulwb(decoder.previous_nlsf_Q15[i] - smoothed, kNoiseNlsfSmoothing_Q16);
  }
  const auto& gains = control.gains_Q16;
  const auto loudest = std::max_element(gains.begin(), gains.end()) - gains.begin();
  const int length = decoder.subframe_length;
  // Moves the stored subframes back by one and drops the oldest. The ranges overlap, so the copy
  // has to run from the end.
  std::copy_backward(noise.excitation_Q10.begin(), noise.excitation_Q10.begin() + (kSubframes - 1) * length,
                     noise.excitation_Q10.begin() + kSubframes * length);
  std::copy_n(&decoder.excitation_Q10[loudest * length], length, noise.excitation_Q10.begin());
  for (const int32_t gain : gains) {
    // One step of 7% per subframe, which adds up to about a quarter in a frame.
    noise.smoothed_gain_Q16 += mulwb(gain - noise.smoothed_gain_Q16, kNoiseGainSmoothing_Q16);
  }
}

}  // namespace

// Half a frame in Q8: 320 samples give a lag of 160.
void OQTA_PLC_Reset(DecoderState& decoder) { decoder.concealment.pitch_lag_Q8 = decoder.frame_length << 7; }

void OQTA_PLC(DecoderState& decoder, const DecoderControl& control, std::span<int16_t> signal, bool lost) {
  // Lags are counted in samples at the internal rate, so an old one means nothing after the rate
  // changes.
  if (decoder.concealment.khz != decoder.khz) {
    OQTA_PLC_Reset(decoder);
    decoder.concealment.khz = decoder.khz;
  }
  if (lost) {
    OQTA_PLC_conceal(decoder, signal);
    ++decoder.loss_count;
  } else {
    OQTA_PLC_update(decoder, control);
  }
}

void OQTA_PLC_glue_frames(DecoderState& decoder, std::span<int16_t> signal) {
  PacketLossConcealment& plc = decoder.concealment;
  const ShiftedEnergy energy = OQTA_sum_sqr_shift(signal);
  if (decoder.loss_count > 0) {
    plc.concealed_energy = energy.energy;
    plc.concealed_energy_shift = energy.shift;
    plc.last_frame_lost = true;
    return;
  }
  if (!plc.last_frame_lost) return;
  plc.last_frame_lost = false;

  const int64_t fresh = int64_t{energy.energy} << energy.shift;
  const int64_t concealed = int64_t{plc.concealed_energy} << plc.concealed_energy_shift;
  if (fresh <= concealed) return;
  // Fresh is above concealed here, so it isn't zero and the ratio is below 1. If concealed has a
  // quarter of the energy, the gain starts at 32768 (0.5), and over 320 samples it rises by 102
  // each, to nearly 1.
  const auto ratio_Q24 = static_cast<int32_t>((concealed << 20) / fresh << 4);
  int32_t gain_Q16 = OQTA_SQRT_APPROX(ratio_Q24) << 4;
  const int32_t slope_Q16 = (65536 - gain_Q16) / static_cast<int32_t>(signal.size());
  for (int16_t& sample : signal) {
    sample = static_cast<int16_t>((int64_t{gain_Q16} * sample) >> 16);
    gain_Q16 = std::min(gain_Q16 + slope_Q16, 65536);
  }
}

void OQTA_CNG_Reset(DecoderState& decoder) {
  ComfortNoise& noise = decoder.comfort_noise;
  // Evenly spaced values describe a flat spectrum. For an order of 10 the step is 2978.
  const int32_t step = 32767 / (decoder.lpc_order + 1);
  for (int i = 0; i < decoder.lpc_order; ++i) noise.smoothed_nlsf_Q15[i] = (i + 1) * step;
  noise.smoothed_gain_Q16 = 0;
  noise.random_seed = kNoiseSeed;
}

void OQTA_CNG(DecoderState& decoder, const DecoderControl& control, std::span<int16_t> signal) {
  ComfortNoise& noise = decoder.comfort_noise;
  if (noise.khz != decoder.khz) {
    OQTA_CNG_Reset(decoder);
    noise.khz = decoder.khz;
  }
  if (decoder.loss_count > 0) {
    AddComfortNoise(noise, decoder.lpc_order, signal);
    return;
  }
  // A good frame clears the noise filter's memory, so the noise of the next loss doesn't continue
  // from that of an earlier one.
  noise.synthesis_state_Q14.fill(0);
  if (!decoder.parameters.voice_active) LearnNoise(decoder, control, noise);
}

}  // namespace oqta
