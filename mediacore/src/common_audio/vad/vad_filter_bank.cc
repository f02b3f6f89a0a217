#include <algorithm>
#include <bit>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/vad/vad_core.h"

using spl::WrapAdd;
using spl::WrapShl;
using spl::WrapSub;
using vad::kMinEnergy;

namespace {

constexpr int kMaxFrame = 240;

// One all-pass section over every second sample. Halves the signal.
void AllPassFilter(const int16_t* in, int length, int16_t coefficient, int16_t* state, int16_t* out) {
  int32_t memory = *state * (1 << 16);
  for (int i = 0; i < length; ++i) {
    const int16_t x = in[2 * i];
    out[i] = static_cast<int16_t>(WrapAdd(memory, coefficient * x) >> 16);
    memory = WrapShl(WrapSub(x * (1 << 14), coefficient * out[i]), 1);
  }
  *state = static_cast<int16_t>(memory >> 16);
}

// Splits a signal into two bands at half the rate. The upper one comes out upside down.
void SplitFilter(const int16_t* in, int length, int16_t* upper_state, int16_t* lower_state, int16_t* high,
                 int16_t* low) {
  constexpr int16_t kUpper = 20972;  // Q15
  constexpr int16_t kLower = 5571;
  const int half = length / 2;
  AllPassFilter(in, half, kUpper, upper_state, high);
  AllPassFilter(in + 1, half, kLower, lower_state, low);
  for (int i = 0; i < half; ++i) {
    const int upper = high[i];
    const int lower = low[i];
    high[i] = static_cast<int16_t>(upper - lower);
    low[i] = static_cast<int16_t>(upper + lower);
  }
}

// Removes what is below 80 Hz, at a rate of 500 Hz.
void HighPassFilter(const int16_t* in, int length, std::array<int16_t, 4>& state, int16_t* out) {
  constexpr int16_t kZeros[] = {6631, -13262, 6631};  // Q14
  constexpr int16_t kPoles[] = {16384, -7756, 5620};
  auto& [x1, x2, y1, y2] = state;
  for (int i = 0; i < length; ++i) {
    const int32_t sum = kZeros[0] * in[i] + kZeros[1] * x1 + kZeros[2] * x2 - kPoles[1] * y1 - kPoles[2] * y2;
    x2 = x1;
    x1 = in[i];
    y2 = y1;
    y1 = out[i] = static_cast<int16_t>(sum >> 14);
  }
}

// 10 log10 of the band's energy in Q4, plus `offset`. Adds to the total as long as that may still be silence.
int16_t LogOfEnergy(const int16_t* band, int length, int16_t offset, int16_t* total_energy) {
  constexpr int32_t kLogConst = 24660;      // 160 log10(2) in Q9
  constexpr int32_t kLogEnergyInt = 14336;  // 14 in Q10
  int shifts = 0;
  auto energy = static_cast<uint32_t>(VrtcSpl_Energy(band, length, &shifts));
  if (energy == 0) return offset;

  // Normalised to 15 bits, the highest of which is the integer part of log2; the rest approximates the
  // fraction.
  const int normalising = 17 - std::countl_zero(energy);
  energy = normalising < 0 ? energy << -normalising : energy >> normalising;
  shifts += normalising;
  const int32_t log2_energy = kLogEnergyInt + static_cast<int32_t>((energy & 0x3FFF) >> 4);
  const int32_t log_energy = ((kLogConst * log2_energy) >> 19) + ((shifts * kLogConst) >> 9);

  if (*total_energy <= kMinEnergy) {
    *total_energy = static_cast<int16_t>(*total_energy + (shifts >= 0 ? kMinEnergy + 1 : energy >> -shifts));
  }
  return static_cast<int16_t>(std::max(log_energy, 0) + offset);
}

}  // namespace

void VrtcVad_Downsampling(const int16_t* in, int16_t* out, int32_t* state, int length) {
  constexpr int16_t kCoefficients[] = {5243, 1392};  // Q13
  for (int i = 0; i < length / 2; ++i) {
    int sum = 0;
    for (int phase = 0; phase < 2; ++phase) {
      const int16_t x = in[2 * i + phase];
      const auto y = static_cast<int16_t>((state[phase] >> 1) + ((kCoefficients[phase] * x) >> 14));
      state[phase] = x - ((kCoefficients[phase] * y) >> 12);
      sum += y;
    }
    out[i] = static_cast<int16_t>(sum);
  }
}

int16_t VrtcVad_CalculateFeatures(VrtcVadInst* self, const int16_t* frame, int length,
                                  vad::PerBand* features) {
  constexpr vad::PerBand kOffsets = {368, 368, 272, 176, 176, 176};  // Q4
  int16_t total_energy = 0;
  int16_t high[kMaxFrame / 2];
  int16_t low[kMaxFrame / 2];
  int16_t upper[kMaxFrame / 4];
  int16_t lower[kMaxFrame / 4];
  const auto split = [&](int stage, const int16_t* in, int in_length, int16_t* high_out, int16_t* low_out) {
    SplitFilter(in, in_length, &self->upper_state[stage], &self->lower_state[stage], high_out, low_out);
  };
  const auto measure = [&](int band, const int16_t* samples, int count) {
    (*features)[band] = LogOfEnergy(samples, count, kOffsets[band], &total_energy);
  };

  split(0, frame, length, high, low);  // at 2000 Hz
  split(1, high, length / 2, upper, lower);
  measure(5, lower, length / 4);  // 4000 to 3000 Hz: the band is upside down
  measure(4, upper, length / 4);
  split(2, low, length / 2, upper, lower);
  measure(3, upper, length / 4);
  split(3, lower, length / 4, high, low);
  measure(2, high, length / 8);
  split(4, low, length / 8, upper, lower);
  measure(1, upper, length / 16);
  HighPassFilter(lower, length / 16, self->high_pass_state, upper);
  measure(0, upper, length / 16);
  return total_energy;
}
