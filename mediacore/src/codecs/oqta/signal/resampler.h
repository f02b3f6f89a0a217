#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace oqta {

// Converts a signal between two rates from 8 to 192 kHz, 10 ms or a multiple at a time. OQTA_resampler_init
// zeroes it and chooses the stages.
struct Resampler {
  using Stage = void (*)(Resampler&, int16_t* output, const int16_t* input, int length);
  using HalvingStage = void (*)(std::array<int32_t, 2>& state, int16_t* output, const int16_t* input,
                                int length);

  std::array<int32_t, 6> iir_state{};
  std::array<int32_t, 16> fir_state{};
  std::array<int32_t, 2> input_halving_state{};
  std::array<int32_t, 2> pre_down_state{};
  std::array<int32_t, 2> post_up_state{};

  Stage core = nullptr;
  HalvingStage pre_down = nullptr;
  HalvingStage post_up = nullptr;
  void (*doubler)(std::array<int32_t, 6>& state, int16_t* output, const int16_t* input, int length) = nullptr;

  int batch_size = 0;  // input samples of the core stage at a time
  int32_t inverse_ratio_Q16 = 0;
  int fir_fractions = 0;
  bool halves_input = false;
  const int16_t* coefficients = nullptr;

  int pre_down_shift = 0;  // how often the input is halved before the core stage, the output doubled after it
  int post_up_shift = 0;
  int outer_batch_size = 0;
  int32_t outer_ratio_Q16 = 0;

  int32_t marker = 0;  // tells an initialised state
};

// Returns -1 for a rate outside 8000 to 192000 Hz; the state then refuses to convert.
int OQTA_resampler_init(Resampler& resampler, int input_rate, int output_rate);
// Writes input.size() * output rate / input rate samples. On a state that isn't initialised it returns -1 and
// writes nothing.
int OQTA_resampler(Resampler& resampler, int16_t* output, std::span<const int16_t> input);
// Forgets the signal, not the rates.
int OQTA_resampler_clear(Resampler& resampler);

// Converters of one ratio. The output may lie over the input of those that lower the rate.
void OQTA_resampler_down2(std::array<int32_t, 2>& state, int16_t* output, const int16_t* input, int length);
void OQTA_resampler_up2(std::array<int32_t, 2>& state, int16_t* output, const int16_t* input, int length);
void OQTA_resampler_down2_3(std::array<int32_t, 6>& state, int16_t* output, const int16_t* input, int length);
void OQTA_resampler_down3(std::array<int32_t, 8>& state, int16_t* output, const int16_t* input, int length);

// Second-order filter, coefficients in Q28. `a` may be as large as 2, so it's multiplied in two parts.
void OQTA_biquad_alt(std::span<const int16_t> input, std::span<const int32_t, 3> b_Q28,
                     std::span<const int32_t, 2> a_Q28, std::array<int32_t, 2>& state_Q12, int16_t* output);
// Second-order filter with coefficients in Q13.
void OQTA_biquad(std::span<const int16_t> input, std::span<const int16_t, 3> b_Q13,
                 std::span<const int16_t, 2> a_Q13, std::array<int32_t, 2>& state, int16_t* output);

}  // namespace oqta
