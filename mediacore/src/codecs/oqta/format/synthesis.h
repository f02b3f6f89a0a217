#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/oqta/limits.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/lpc.h"

// The arithmetic that rebuilds the signal from its excitation. The encoder's quantisers run it too, sample by
// sample: one bit of difference and the two ends drift apart. Signals are divided by the subframe's gain, so
// that a pulse is 1.
namespace oqta {

inline int32_t MultiplyAdd(int32_t sum, int32_t a, int32_t b) { return wrap_add(sum, mulwb(a, b)); }

// Predicts a sample (Q10) from the last `order` outputs before `end_Q14`.
template <int order>
inline int32_t ShortTermPrediction(const int32_t* end_Q14, const int16_t* a_Q12) {
  int32_t sum_Q10 = 0;
  for (int k = 0; k < order; ++k) sum_Q10 = MultiplyAdd(sum_Q10, end_Q14[-1 - k], a_Q12[k]);
  return sum_Q10;
}

// Predicts a sample's excitation (Q14) from the five values around the one that lies a pitch lag before it.
inline int32_t LongTermPrediction(const int32_t* lagged_Q16, const int16_t* b_Q14) {
  int32_t sum_Q14 = 0;
  for (int k = 0; k < kLtpOrder; ++k) sum_Q14 = MultiplyAdd(sum_Q14, lagged_Q16[2 - k], b_Q14[k]);
  return sum_Q14;
}

inline int16_t ApplyGain(int32_t value_Q10, int32_t gain_Q16) {
  return saturate16(rshift_round(mulww(value_Q10, gain_Q16), 10));
}

// Returns 1 / gain in Q16, limited to 16 bits.
inline int32_t InverseGain(int32_t gain_Q16) {
  return std::min(SKP_INVERSE32_varQ(std::max(gain_Q16, 1), 32), 32767);
}

// The excitation of a pulse: moved off zero, and its sign turned by a generator that both ends run.
struct DitheredPulse {
  int32_t seed;
  int32_t offset_Q10;

  int32_t Next(int pulse) {
    seed = next_random(seed);
    const int32_t value_Q10 = pulse * 1024 + offset_Q10;
    const int32_t excitation_Q10 = seed < 0 ? -value_Q10 : value_Q10;
    seed = wrap_add(seed, pulse);
    return excitation_Q10;
  }
};

inline void Rescale(std::span<int32_t> state, int32_t factor_Q16) {
  for (int32_t& value : state) value = mulww(value, factor_Q16);
}

// Excitation of the last lag + 2 samples before `output_end` as the new coefficients see it, written before
// `ltp_end`. `scale_Q14` below 1 makes the frame depend less on the one before, which may be lost.
inline void Rewhiten(int32_t* ltp_end_Q16, const int16_t* output_end, int lag, std::span<const int16_t> a_Q12,
                     int32_t inverse_gain_Q16, int32_t scale_Q14) {
  std::array<int16_t, kMaxFrameLength> residual;
  const int start_up = static_cast<int>(a_Q12.size());
  const int length = lag + kLtpOrder / 2;
  OQTA_MA_Prediction(residual, {output_end - length - start_up, output_end}, a_Q12);
  for (int i = 0; i < length; ++i) {
    const int64_t value_Q16 = residual[start_up + i] * inverse_gain_Q16;
    ltp_end_Q16[i - length] = static_cast<int32_t>((value_Q16 * scale_Q14) >> 14);
  }
}

}  // namespace oqta
