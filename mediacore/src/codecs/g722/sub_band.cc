/*
 * Predicts each band of the signal and adapts its step size, from coded differences alone.
 * `SubBand::Update` turns a difference into a new step size, moves the two pole and six zero
 * coefficients and works out the next prediction; the band structs pick its tables and limits.
 * `MirrorFilter` serves both directions: it splits pairs for the encoder and joins bands for the
 * decoder. Callers must use `prediction`, `step` and `Difference` before they call `Update`, which
 * replaces what these rest on.
 */
#include "codecs/g722/sub_band.h"

#include <algorithm>

namespace g722 {
namespace {

// Quantised differences for 4-bit and 2-bit codes, in Q15 of the step size, and how far each of them moves
// the logarithm of the step size.
constexpr int kLowDifference[16] = {0,     -20456, -12896, -8968, -6288, -4240, -2584, -1200,
                                    20456, 12896,  8968,   6288,  4240,  2584,  1200,  0};
// The low band's codes may have one or two bits more, on which no prediction builds.
constexpr int kFinerLowDifference[32] = {-280,  -280,  -23352, -17560, -14120, -11664, -9752, -8184,
                                         -6864, -5712, -4696,  -3784,  -2960,  -2208,  -1520, -880,
                                         23352, 17560, 14120,  11664,  9752,   8184,   6864,  5712,
                                         4696,  3784,  2960,   2208,   1520,   880,    280,   -280};
constexpr int kFinestLowDifference[64] = {
    -136,  -136,  -136,  -136,  -24808, -21904, -19008, -16704, -14984, -13512, -12280, -11192, -10232,
    -9360, -8576, -7856, -7192, -6576,  -6000,  -5456,  -4944,  -4464,  -4008,  -3576,  -3168,  -2776,
    -2400, -2032, -1688, -1360, -1040,  -728,   24808,  21904,  19008,  16704,  14984,  13512,  12280,
    11192, 10232, 9360,  8576,  7856,   7192,   6576,   6000,   5456,   4944,   4464,   4008,   3576,
    3168,  2776,  2400,  2032,  1688,   1360,   1040,   728,    432,    136,    -432,   -136};
// The indices match kLowDifference: large differences raise the step size, the smallest lower it a
// little.
constexpr int kLowStepChange[16] = {-60,  3042, 1198, 538, 334, 172, 58,  -30,
                                    3042, 1198, 538,  334, 172, 58,  -30, -60};
constexpr int kHighDifference[4] = {-7408, -1616, 7408, 1616};
constexpr int kHighStepChange[4] = {798, -214, 798, -214};

// 2048 * 2^(i / 32)
constexpr int kPowers[32] = {2048, 2093, 2139, 2186, 2233, 2282, 2332, 2383, 2435, 2489, 2543,
                             2599, 2656, 2714, 2774, 2834, 2896, 2960, 3025, 3091, 3158, 3228,
                             3298, 3371, 3444, 3520, 3597, 3676, 3756, 3838, 3922, 4008};

// A unit of `log_step` is 1/2048 octave: bits 6 to 10 pick the fraction, the bits above them
// shift. For the low band 0 gives 2048 >> 8 << 2 = 32, its first step size, and the limit 18432
// gives 2048 << 1 << 2 = 16384.
int ExpandLogStep(int log_step, int log_of_one) {
  const int power = kPowers[log_step >> 6 & 31];
  const int shift = log_of_one - (log_step >> 11);
  return (shift < 0 ? power << -shift : power >> shift) << 2;
}

bool SameSign(int a, int b) { return (a < 0) == (b < 0); }

template <size_t kSize>
void PushFront(std::array<int, kSize>& values, int value) {
  std::shift_right(values.begin(), values.end(), 1);
  values[0] = value;
}

}  // namespace

void SubBand::Update(int value, int step_change, int most_log_step, int log_of_one) {
  const int difference = (step_ * value) >> 15;
  // Losing 1/128 each time lets a mismatch between the two sides fade after a damaged code.
  log_step_ = std::clamp(((log_step_ * 127) >> 7) + step_change, 0, most_log_step);
  step_ = ExpandLogStep(log_step_, log_of_one);

  const int partial = Saturate(zero_part_ + difference);
  // Both adapting functions compare the new value with the ones before it, so they run before the
  // pushes below.
  AdaptPoles(partial);
  AdaptZeros(difference);
  PushFront(reconstructed_, Saturate(prediction_ + difference));
  PushFront(partial_, partial);
  PushFront(differences_, difference);

  int pole_part = 0;
  for (int i = 0; i < 2; ++i) pole_part += (poles_[i] * Saturate(2 * reconstructed_[i])) >> 15;
  zero_part_ = 0;
  for (int i = 0; i < 6; ++i) zero_part_ += (zeros_[i] * Saturate(2 * differences_[i])) >> 15;
  zero_part_ = Saturate(zero_part_);
  prediction_ = Saturate(Saturate(pole_part) + zero_part_);
}

void SubBand::AdaptPoles(int partial) {
  const bool like_last = SameSign(partial, partial_[0]);
  const int push = Saturate(poles_[0] * 4);
  // Rests on the old first coefficient, so it comes before that one's update. The minimum catches
  // -push when push is -32768. The factor 32512 / 32768 takes 1/128 off the old value.
  const int second = (std::min(like_last ? -push : push, 32767) >> 7) +
                     (SameSign(partial, partial_[1]) ? 128 : -128) + ((poles_[1] * 32512) >> 15);
  poles_[1] = std::clamp(second, -12288, 12288);
  const int limit = 15360 - poles_[1];  // keeps the filter stable
  // The second coefficient has to be settled first: at 12288 it leaves the first a limit of 3072,
  // at -12288 one of 27648.
  poles_[0] = std::clamp((like_last ? 192 : -192) + ((poles_[0] * 32640) >> 15), -limit, limit);
}

void SubBand::AdaptZeros(int difference) {
  // After a difference of zero the coefficients get no push and just lose about 1/256.
  const int push = difference == 0 ? 0 : 128;
  for (int i = 0; i < 6; ++i) {
    const int towards = SameSign(differences_[i], difference) ? push : -push;
    zeros_[i] = Saturate(towards + ((zeros_[i] * 32640) >> 15));
  }
}

int LowBand::Difference(int code, int bits) const {
  const int* const differences = bits == 4   ? kLowDifference
                                 : bits == 5 ? kFinerLowDifference
                                             : kFinestLowDifference;
  return (step() * differences[code]) >> 15;
}

void LowBand::Update(int code) { SubBand::Update(kLowDifference[code], kLowStepChange[code], 18432, 8); }

int HighBand::Difference(int code) const { return (step() * kHighDifference[code]) >> 15; }

void HighBand::Update(int code) { SubBand::Update(kHighDifference[code], kHighStepChange[code], 22528, 10); }

MirrorFilter::Sums MirrorFilter::Filter(int first, int second) {
  constexpr int kTaps[12] = {3, -11, 12, 32, -210, 951, 3876, -805, 362, -156, 53, -11};
  // The delay moves by two, so the first value of each pair stays at even places and the second at
  // odd ones. Each sum reads one of these halves, with the taps in opposite orders.
  std::shift_left(delay_.begin(), delay_.end(), 2);
  delay_[22] = first;
  delay_[23] = second;
  Sums sums = {0, 0};
  for (int i = 0; i < 12; ++i) {
    sums.first += delay_[2 * i + 1] * kTaps[11 - i];
    sums.second += delay_[2 * i] * kTaps[i];
  }
  return sums;
}

}  // namespace g722
