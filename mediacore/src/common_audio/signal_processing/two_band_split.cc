/*
 * Splits a frame of 320 samples of 16 bits into two bands of 160 at half the rate, and joins two
 * such bands again. Both ways run two half-rate signals through two different all-pass cascades
 * and take sums and differences. The cascades carry their memory from frame to frame in the
 * caller's state arrays of six words, so the frames of one stream must come in order, with
 * separate arrays for splitting and joining.
 */
#include "common_audio/signal_processing/all_pass.h"
#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using spl::Sat16;

namespace {

constexpr int kBandLength = 160;

// The product is taken in 64 bits, as a 32-bit difference times a 16-bit coefficient needs up to
// 48. The shift rounds down: with c = 32768, a difference of 1 gives 0 and one of -1 gives -1.
constexpr int64_t MultiplyQ16(int /*section*/, int64_t difference, uint16_t c) {
  return (int64_t{spl::Sat32(difference)} * c) >> 16;
}

}  // namespace

// Each section's last input and output stand in the state, two words for each.
void VrtcSpl_AllPassQMF(const int32_t* in, int length, int32_t* out, const uint16_t* coefficients,
                        int32_t* state) {
  // One section's output is the next one's input, so words 2 and 4 repeat words 1 and 3 and
  // needn't be read.
  spl::AllPassCascade<MultiplyQ16, std::array<uint16_t, 3>> cascade(
      {coefficients[0], coefficients[1], coefficients[2]}, {state[0], state[1], state[3], state[5]});
  // An input is read before its output is stored, so `in` and `out` may be the same array, as they
  // are in both callers.
  for (int i = 0; i < length; ++i) out[i] = spl::Sat32(cascade.Next(in[i]));
  for (int section = 0; section < 3; ++section) {
    state[2 * section] = cascade.memory(section);
    state[2 * section + 1] = cascade.memory(section + 1);
  }
}

void VrtcSpl_AnalysisQMF(const int16_t* in, int16_t* low, int16_t* high, int32_t* state1, int32_t* state2) {
  int32_t odd[kBandLength];
  int32_t even[kBandLength];
  for (int i = 0; i < kBandLength; ++i) {
    // Ten more fractional bits keep the filters' rounding small; a sample then takes at most 26
    // bits with its sign.
    even[i] = in[2 * i] * (1 << 10);
    odd[i] = in[2 * i + 1] * (1 << 10);
  }
  VrtcSpl_AllPassQMF(odd, kBandLength, odd, VrtcSpl_kAllPassFilter1, state1);
  VrtcSpl_AllPassQMF(even, kBandLength, even, VrtcSpl_kAllPassFilter2, state2);
  for (int i = 0; i < kBandLength; ++i) {
    // The shift takes away the ten bits and halves the sum, with 1 << 10 for rounding. If odd and
    // even are both 102400, or 100 in samples, low is (204800 + 1024) >> 11 = 100 and high is 0.
    low[i] = Sat16((odd[i] + even[i] + (1 << 10)) >> 11);
    high[i] = Sat16((odd[i] - even[i] + (1 << 10)) >> 11);
  }
}

void VrtcSpl_SynthesisQMF(const int16_t* low, const int16_t* high, int16_t* out, int32_t* state1,
                          int32_t* state2) {
  int32_t sum[kBandLength];
  int32_t difference[kBandLength];
  for (int i = 0; i < kBandLength; ++i) {
    sum[i] = (low[i] + high[i]) * (1 << 10);
    difference[i] = (low[i] - high[i]) * (1 << 10);
  }
  // The sum brings back the odd samples' branch and the difference the even samples' one. The
  // filters are swapped against the analysis, so that both branches have gone through both
  // cascades and their delays match.
  VrtcSpl_AllPassQMF(sum, kBandLength, sum, VrtcSpl_kAllPassFilter2, state1);
  VrtcSpl_AllPassQMF(difference, kBandLength, difference, VrtcSpl_kAllPassFilter1, state2);
  for (int i = 0; i < kBandLength; ++i) {
    out[2 * i] = Sat16((difference[i] + (1 << 9)) >> 10);
    out[2 * i + 1] = Sat16((sum[i] + (1 << 9)) >> 10);
  }
}
