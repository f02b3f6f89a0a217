/*
 * Runs a second-order recursive high-pass filter over the samples, with its state carried from
 * call to call in HighPassMemory.
 */
#include "codecs/ilbc/high_pass.h"

#include "codecs/ilbc/tables.h"

namespace ilbc {
namespace {

void HighPass(const int16_t (&coefficients)[5], int output_shift, Samples samples, HighPassMemory& memory) {
  const auto [b0, b1, b2, a1, a2] = coefficients;
  auto [x, y] = memory;
  for (int16_t& sample : samples) {
    // y holds the last two outputs, each as a high and a low part; the low products are scaled
    // down by 15 bits to match.
    const int32_t feedback = a1 * y[0] + a2 * y[2] + ((a1 * y[1] + a2 * y[3]) >> 15);
    const int32_t sum = b0 * sample + b1 * x[0] + b2 * x[1] + 2 * feedback;  // Q12
    const auto kept = spl::HiLow::Split(spl::Sat32(int64_t{sum} * 8));
    x = {sample, x[0]};
    y = {kept.hi, kept.low, y[0], y[1]};
    // As the sum is in Q12, shifting by 13 halves the level and by 11 doubles it.
    sample = spl::Sat16((sum + (1 << (output_shift - 1))) >> output_shift);
  }
  memory = {x, y};
}

}  // namespace

void VrtcIlbcfix_HpInput(Samples samples, HighPassMemory& memory) {
  HighPass(VrtcIlbcfix_kHpInCoefs, 13, samples, memory);
}

void VrtcIlbcfix_HpOutput(Samples samples, HighPassMemory& memory) {
  HighPass(VrtcIlbcfix_kHpOutCoefs, 11, samples, memory);
}

}  // namespace ilbc
