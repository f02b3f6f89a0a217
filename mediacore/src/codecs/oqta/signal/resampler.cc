#include "codecs/oqta/signal/resampler.h"

#include <algorithm>
#include <numeric>

#include "codecs/oqta/signal/all_pass.h"
#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/tables.h"

namespace oqta {
namespace {

constexpr int32_t kInitialised = 123456789;
constexpr int kMaxBatch = 480;
constexpr int kInterpolationTaps = 6;

int16_t FromQ10(int32_t value) { return saturate16(rshift_round(value, 10)); }

// Doubles the rate with two all-pass sections for each output phase, and a zero at the input's Nyquist
// frequency that takes out what would be mirrored about it.
void OQTA_resampler_private_up2_HQ(std::array<int32_t, 6>& state, int16_t* output, const int16_t* input,
                                   int length) {
  const auto phase = [](int32_t* s, int32_t x, const int32_t(&c)[2]) {
    const int32_t shifted = AllPass(s[1], AllPass(s[0], x, c[0]), c[1]);
    // (1 + r) / 2 * (1 + z^-1) / (1 + r z^-1) is the mean of the signal and its all-pass.
    return (shifted + AllPass(s[2], shifted, OQTA_resampler_up2_hq_notch)) >> 1;
  };
  for (int k = 0; k < length; ++k) {
    const int32_t x = input[k] * 1024;
    output[2 * k] = FromQ10(phase(&state[0], x, OQTA_resampler_up2_hq_0));
    output[2 * k + 1] = FromQ10(phase(&state[3], x, OQTA_resampler_up2_hq_1));
  }
}

void OQTA_resampler_private_up2_LQ(std::array<int32_t, 6>& state, int16_t* output, const int16_t* input,
                                   int length) {
  std::array<int32_t, 2> pair = {state[0], state[1]};
  OQTA_resampler_up2(pair, output, input, length);
  std::copy(pair.begin(), pair.end(), state.begin());
}

void OQTA_resampler_private_up2_HQ_wrapper(Resampler& resampler, int16_t* output, const int16_t* input,
                                           int length) {
  OQTA_resampler_private_up2_HQ(resampler.iir_state, output, input, length);
}

void OQTA_resampler_private_copy(Resampler&, int16_t* output, const int16_t* input, int length) {
  std::copy_n(input, length, output);
}

void OQTA_resampler_private_up4(std::array<int32_t, 2>& state, int16_t* output, const int16_t* input,
                                int length) {
  OQTA_resampler_up2(state, output, input, length);
  for (int k = 2 * length - 1; k >= 0; --k) output[2 * k] = output[2 * k + 1] = output[k];
}

void OQTA_resampler_private_down4(std::array<int32_t, 2>& state, int16_t* output, const int16_t* input,
                                  int length) {
  for (int k = 0; k < length / 4; ++k) {
    const int32_t even = AllPass(state[0], (input[4 * k] + input[4 * k + 1]) * 512, OQTA_resampler_down2_1);
    const int32_t odd =
        AllPass(state[1], (input[4 * k + 2] + input[4 * k + 3]) * 512, OQTA_resampler_down2_0);
    output[k] = saturate16(rshift_round(even + odd, 11));
  }
}

// Two poles that shape the band edge for the short FIR that follows. Output in Q8.
void OQTA_resampler_private_AR2(int32_t* state, int32_t* output_Q8, const int16_t* input,
                                const int16_t* a_Q14, int length) {
  for (int k = 0; k < length; ++k) {
    const int32_t y = wrap_add(state[0], input[k] * 256);
    output_Q8[k] = y;
    state[0] = wrap_add(state[1], wrap_lshift(mulwb(y, a_Q14[0]), 2));
    state[1] = wrap_lshift(mulwb(y, a_Q14[1]), 2);
  }
}

// Two second-order sections with zeros on the unit circle: a low-pass far below the input's Nyquist
// frequency.
void OQTA_resampler_private_ARMA4(int32_t* state, int16_t* output, const int16_t* input, const int16_t* c,
                                  int length) {
  const auto section = [](int32_t* s, int32_t x, const int16_t* b1_a1_a2_Q14) {
    const int32_t y = wrap_add(s[0], x);
    s[0] = wrap_add(s[1], wrap_lshift(wrap_add(mulwb(x, b1_a1_a2_Q14[0]), mulwb(y, b1_a1_a2_Q14[1])), 2));
    s[1] = wrap_add(x, wrap_lshift(mulwb(y, b1_a1_a2_Q14[2]), 2));
    return y;
  };
  for (int k = 0; k < length; ++k) {
    const int32_t x = mulwb(input[k] * 8192, c[6]);  // Q12: the gain is in Q15
    output[k] = saturate16(rshift_round(section(state + 2, section(state, x, c), c + 3), 12));
  }
}

// Raises the rate (or, without a doubler, limits the band), then interpolates between the samples around each
// output.
void OQTA_resampler_private_IIR_FIR(Resampler& resampler, int16_t* output, const int16_t* input, int length) {
  std::array<int16_t, 2 * kMaxBatch + kInterpolationTaps> buffer;
  const int doubled = resampler.doubler ? 1 : 0;
  std::copy_n(resampler.fir_state.begin(), kInterpolationTaps, buffer.begin());
  while (length > 0) {
    const int batch = std::min(length, resampler.batch_size);
    const int samples = batch << doubled;
    int16_t* fresh = buffer.data() + kInterpolationTaps;
    if (resampler.doubler) {
      resampler.doubler(resampler.iir_state, fresh, input, batch);
    } else {
      OQTA_resampler_private_ARMA4(resampler.iir_state.data(), fresh, input, resampler.coefficients, batch);
    }
    for (int32_t position = 0; position < samples << 16; position += resampler.inverse_ratio_Q16) {
      const int phase = (position & 0xFFFF) * kInterpolationPhases >> 16;
      const int16_t* x = &buffer[position >> 16];
      const int16_t* left = OQTA_resampler_frac_FIR_144[phase];
      const int16_t* right = OQTA_resampler_frac_FIR_144[kInterpolationPhases - 1 - phase];
      int32_t sum = 0;
      for (int i = 0; i < 3; ++i) sum += x[i] * left[i] + x[5 - i] * right[i];
      *output++ = saturate16(rshift_round(sum, 15));
    }
    std::copy_n(buffer.begin() + samples, kInterpolationTaps, buffer.begin());
    input += batch;
    length -= batch;
  }
  std::copy_n(buffer.begin(), kInterpolationTaps, resampler.fir_state.begin());
}

void OQTA_resampler_private_down_FIR(Resampler& resampler, int16_t* output, const int16_t* input,
                                     int length) {
  std::array<int32_t, kMaxBatch + kDownFirTaps> buffer_Q8;
  std::array<int16_t, kMaxBatch / 2> halved;
  std::copy(resampler.fir_state.begin(), resampler.fir_state.end(), buffer_Q8.begin());
  while (length > 0) {
    const int batch = std::min(length, resampler.batch_size);
    const int16_t* source = input;
    int samples = batch;
    if (resampler.halves_input) {
      OQTA_resampler_down2(resampler.input_halving_state, halved.data(), input, batch);
      source = halved.data();
      samples /= 2;
    }
    OQTA_resampler_private_AR2(resampler.iir_state.data(), &buffer_Q8[kDownFirTaps], source,
                               resampler.coefficients, samples);
    for (int32_t position = 0; position < samples << 16; position += resampler.inverse_ratio_Q16) {
      const int phase = (position & 0xFFFF) * resampler.fir_fractions >> 16;
      const int16_t* taps_Q14 = resampler.coefficients + 2 + phase * kDownFirTaps;
      const int32_t* x = &buffer_Q8[position >> 16];
      int64_t sum = 0;
      for (int i = 0; i < kDownFirTaps; ++i) sum += int64_t{x[i]} * taps_Q14[i];
      *output++ = saturate16(rshift_round64(sum, 14 + 8));
    }
    std::copy_n(buffer_Q8.begin() + samples, kDownFirTaps, buffer_Q8.begin());
    input += batch;
    length -= batch;
  }
  std::copy_n(buffer_Q8.begin(), kDownFirTaps, resampler.fir_state.begin());
}

// Ratios that have a filter of their own.
struct Downsampling {
  int output, input;
  int fractions;  // phases of the FIR; 0: low-pass and interpolation
  bool halves_input;
  const int16_t* coefficients;
};
constexpr Downsampling kDownsampling[] = {
    {3, 4, 3, false, OQTA_Resampler_3_4_COEFS},
    {2, 3, 2, false, OQTA_Resampler_2_3_COEFS},
    {1, 2, 1, false, OQTA_Resampler_1_2_COEFS},
    {3, 8, 3, false, OQTA_Resampler_3_8_COEFS},
    {1, 3, 1, false, OQTA_Resampler_1_3_COEFS},
    {1, 4, 1, true, OQTA_Resampler_1_2_COEFS},
    {1, 6, 1, true, OQTA_Resampler_1_3_COEFS},
    {80, 441, 0, false, OQTA_Resampler_80_441_ARMA4_COEFS},
    {120, 441, 0, false, OQTA_Resampler_120_441_ARMA4_COEFS},
    {160, 441, 0, false, OQTA_Resampler_160_441_ARMA4_COEFS},
    {240, 441, 0, false, OQTA_Resampler_240_441_ARMA4_COEFS},
    {320, 441, 0, false, OQTA_Resampler_320_441_ARMA4_COEFS},
};

void ChooseCore(Resampler& resampler, int input_rate, int output_rate) {
  if (output_rate == input_rate) {
    resampler.core = OQTA_resampler_private_copy;
    return;
  }
  if (output_rate == 2 * input_rate) {
    resampler.core = OQTA_resampler_private_up2_HQ_wrapper;
    return;
  }
  for (const Downsampling& ratio : kDownsampling) {
    if (output_rate * ratio.input != input_rate * ratio.output) continue;
    resampler.core = ratio.fractions ? OQTA_resampler_private_down_FIR : OQTA_resampler_private_IIR_FIR;
    resampler.fir_fractions = ratio.fractions;
    resampler.halves_input = ratio.halves_input;
    resampler.coefficients = ratio.coefficients;
    return;
  }
  resampler.core = OQTA_resampler_private_IIR_FIR;
  resampler.doubler = input_rate <= 24000 ? OQTA_resampler_private_up2_HQ : OQTA_resampler_private_up2_LQ;
}

int BatchSize(int input_rate, int output_rate) {
  if (input_rate % 100 == 0 && output_rate % 100 == 0) return input_rate / 100;
  const int cycle = input_rate / std::gcd(input_rate, output_rate);
  const int whole_cycles = kMaxBatch / cycle * cycle;
  return whole_cycles > 0 ? whole_cycles : kMaxBatch;
}

int Halvings(int rate) { return rate > 96000 ? 2 : rate > 48000 ? 1 : 0; }

}  // namespace

int OQTA_resampler_init(Resampler& resampler, int input_rate, int output_rate) {
  resampler = {};
  const auto supported = [](int rate) { return rate >= 8000 && rate <= 192000; };
  if (!supported(input_rate) || !supported(output_rate)) return -1;

  resampler.pre_down_shift = Halvings(input_rate);
  resampler.post_up_shift = Halvings(output_rate);
  constexpr Resampler::HalvingStage kPreDown[] = {nullptr, OQTA_resampler_down2,
                                                  OQTA_resampler_private_down4};
  constexpr Resampler::HalvingStage kPostUp[] = {nullptr, OQTA_resampler_up2, OQTA_resampler_private_up4};
  resampler.pre_down = kPreDown[resampler.pre_down_shift];
  resampler.post_up = kPostUp[resampler.post_up_shift];
  if (resampler.pre_down || resampler.post_up) {
    resampler.outer_batch_size = input_rate / 100;
    resampler.outer_ratio_Q16 =
        static_cast<int32_t>(((int64_t{output_rate} << 16) + input_rate - 1) / input_rate);
  }

  const int core_input = input_rate >> resampler.pre_down_shift;
  const int core_output = output_rate >> resampler.post_up_shift;
  resampler.batch_size = BatchSize(core_input, core_output);
  ChooseCore(resampler, core_input, core_output);

  // The step is rounded up, so that a batch never yields one sample too many.
  const int64_t fir_input =
      (int64_t{core_input} << (resampler.doubler ? 17 : 16)) >> (resampler.halves_input ? 1 : 0);
  resampler.inverse_ratio_Q16 = static_cast<int32_t>((fir_input + core_output - 1) / core_output);
  resampler.marker = kInitialised;
  return 0;
}

int OQTA_resampler(Resampler& resampler, int16_t* output, std::span<const int16_t> input) {
  if (resampler.marker != kInitialised) return -1;
  if (!resampler.pre_down && !resampler.post_up) {
    resampler.core(resampler, output, input.data(), static_cast<int>(input.size()));
    return 0;
  }
  std::array<int16_t, kMaxBatch> lowered;
  std::array<int16_t, kMaxBatch> converted;
  while (!input.empty()) {
    const int batch = std::min(static_cast<int>(input.size()), resampler.outer_batch_size);
    const int16_t* source = input.data();
    if (resampler.pre_down) {
      resampler.pre_down(resampler.pre_down_state, lowered.data(), source, batch);
      source = lowered.data();
    }
    const int core_length = batch >> resampler.pre_down_shift;
    const int output_length = static_cast<int>((int64_t{batch} * resampler.outer_ratio_Q16) >> 16);
    if (resampler.post_up) {
      resampler.core(resampler, converted.data(), source, core_length);
      resampler.post_up(resampler.post_up_state, output, converted.data(),
                        output_length >> resampler.post_up_shift);
    } else {
      resampler.core(resampler, output, source, core_length);
    }
    input = input.subspan(batch);
    output += output_length;
  }
  return 0;
}

int OQTA_resampler_clear(Resampler& resampler) {
  resampler.iir_state.fill(0);
  resampler.fir_state.fill(0);
  resampler.input_halving_state.fill(0);
  resampler.pre_down_state.fill(0);
  resampler.post_up_state.fill(0);
  return 0;
}

void OQTA_resampler_down2(std::array<int32_t, 2>& state, int16_t* output, const int16_t* input, int length) {
  for (int k = 0; k < length / 2; ++k) {
    const int32_t even = AllPass(state[0], input[2 * k] * 1024, OQTA_resampler_down2_1);
    const int32_t odd = AllPass(state[1], input[2 * k + 1] * 1024, OQTA_resampler_down2_0);
    output[k] = saturate16(rshift_round(even + odd, 11));
  }
}

void OQTA_resampler_up2(std::array<int32_t, 2>& state, int16_t* output, const int16_t* input, int length) {
  for (int k = 0; k < length; ++k) {
    const int32_t x = input[k] * 1024;
    output[2 * k] = FromQ10(AllPass(state[0], x, OQTA_resampler_up2_lq_0));
    output[2 * k + 1] = FromQ10(AllPass(state[1], x, OQTA_resampler_up2_lq_1));
  }
}

namespace {

// What the pitch estimator's two converters share: poles, then `taps` of a FIR at each output, whose phases
// take turns.
template <int taps, int phases, int step, size_t states>
void FilterDown(std::array<int32_t, states>& state, int16_t* output, const int16_t* input, int length,
                const int16_t* coefficients) {
  static_assert(states == taps + 2);
  std::array<int32_t, kMaxBatch + taps> buffer_Q8;
  std::copy_n(state.begin(), taps, buffer_Q8.begin());
  while (length > 0) {
    const int batch = std::min(length, kMaxBatch);
    OQTA_resampler_private_AR2(&state[taps], &buffer_Q8[taps], input, coefficients, batch);
    for (int start = 0; start + step <= batch; start += step) {
      for (int phase = 0; phase < phases; ++phase) {
        const int16_t* taps_Q14 = coefficients + 2 + phase * taps;
        const int32_t* x = &buffer_Q8[start + phase * step / phases];
        int64_t sum = 0;
        for (int i = 0; i < taps; ++i) sum += int64_t{x[i]} * taps_Q14[i];
        *output++ = saturate16(rshift_round64(sum, 14 + 8));
      }
    }
    std::copy_n(buffer_Q8.begin() + batch, taps, buffer_Q8.begin());
    input += batch;
    length -= batch;
  }
  std::copy_n(buffer_Q8.begin(), taps, state.begin());
}

}  // namespace

void OQTA_resampler_down2_3(std::array<int32_t, 6>& state, int16_t* output, const int16_t* input,
                            int length) {
  FilterDown<4, 2, 3>(state, output, input, length, OQTA_Resampler_2_3_COEFS_LQ);
}

void OQTA_resampler_down3(std::array<int32_t, 8>& state, int16_t* output, const int16_t* input, int length) {
  FilterDown<6, 1, 3>(state, output, input, length, OQTA_Resampler_1_3_COEFS_LQ);
}

void OQTA_biquad_alt(std::span<const int16_t> input, std::span<const int32_t, 3> b_Q28,
                     std::span<const int32_t, 2> a_Q28, std::array<int32_t, 2>& state_Q12, int16_t* output) {
  const int32_t a0_low = -a_Q28[0] & 0x3FFF;
  const int32_t a0_high = -a_Q28[0] >> 14;
  const int32_t a1_low = -a_Q28[1] & 0x3FFF;
  const int32_t a1_high = -a_Q28[1] >> 14;
  for (const int16_t x : input) {
    const int32_t y_Q14 = wrap_lshift(wrap_add(state_Q12[0], mulwb(b_Q28[0], x)), 2);
    const auto feedback = [y_Q14](int32_t low, int32_t high) {
      return wrap_add(rshift_round(mulwb(y_Q14, low), 14), mulwb(y_Q14, high));
    };
    state_Q12[0] = wrap_add(wrap_add(state_Q12[1], feedback(a0_low, a0_high)), mulwb(b_Q28[1], x));
    state_Q12[1] = wrap_add(feedback(a1_low, a1_high), mulwb(b_Q28[2], x));
    *output++ = saturate16((int64_t{y_Q14} + 16383) >> 14);
  }
}

void OQTA_biquad(std::span<const int16_t> input, std::span<const int16_t, 3> b_Q13,
                 std::span<const int16_t, 2> a_Q13, std::array<int32_t, 2>& state, int16_t* output) {
  for (const int32_t x : input) {
    const int64_t y_Q13 = int64_t{state[0]} + x * b_Q13[0];
    const int32_t y = static_cast<int32_t>(rshift_round64(y_Q13, 13));
    // The fraction of the output is fed back too: a pole near 1 would otherwise hold a constant offset.
    const auto fed_back = [y_Q13](int32_t a) { return static_cast<int32_t>((y_Q13 * a) >> 13); };
    state[0] = saturate32(int64_t{state[1]} + x * b_Q13[1] - fed_back(a_Q13[0]));
    state[1] = saturate32(int64_t{x} * b_Q13[2] - fed_back(a_Q13[1]));
    *output++ = saturate16(y);
  }
}

}  // namespace oqta
