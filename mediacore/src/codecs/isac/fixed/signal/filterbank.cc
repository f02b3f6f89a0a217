/*
 * Splits a frame into a low and a high half-band, joins two bands into a frame, and halves the
 * rate of a signal. The split runs a high-pass, deals the samples into odd and even phases, sends
 * both through all-pass chains, and takes half their sum and half their difference. Joining
 * filters the two channels, interleaves them and applies two high-passes in series. The filter
 * memories live in the caller's state structs, so frames must come in order, with one state for
 * each stream.
 */
#include "codecs/isac/fixed/signal/filterbank.h"

#include "codecs/isac/fixed/arithmetic.h"

namespace isacfix {
namespace {

using spl::Sat16;

// Two backward coefficients in Q30 and two forward ones in Q35, each as its low and its high half.
using HighPassCoefficients = std::array<int16_t, 8>;
constexpr HighPassCoefficients VrtcIsacfix_kHpStCoeffInQ30 = {16189,  -31932, 17243,  15562,
                                                              -17186, -26748, -27476, 26296};
constexpr HighPassCoefficients VrtcIsacfix_kHPStCoeffOut1Q30 = {-1306, -32719, 11486, 16337,
                                                                26078, 8918,   3956,  -8935};
constexpr HighPassCoefficients VrtcIsacfix_kHPStCoeffOut2Q30 = {-2953, -32546, 32233, 16166,
                                                                13217, 3383,   -4597, -3473};

// A recursive second-order section whose state is the two latest inner values. The forward
// coefficients already contain the effect of the backward ones, so the output starts from x itself
// and needs just the old state.
[[gnu::always_inline]] inline int16_t VrtcIsacfix_HighpassFilterFixDec32(int16_t x,
                                                                         const HighPassCoefficients& c,
                                                                         HighPassState& state) {
  const auto [newer, older] = state;
  const int32_t back = Mul32x32(c[1], c[0], newer) + Mul32x32(c[3], c[2], older);
  const int32_t forward = Mul32x32(c[5], c[4], newer) + Mul32x32(c[7], c[6], older);
  // The input and `back` are in Q2 and the state in Q4. The limits of 2^29 keep the multiplication
  // by 4 inside 32 bits.
  state = {std::clamp(x * 4 - back, -536870912, 536870911) * 4, newer};
  return Sat16(x + (forward >> 7));
}

// Two first-order all-passes in series, each with one Q16 state: y = factor * x + state, then
// state = x - factor * y. The product of Q15 and Q0 is doubled to reach Q16.
int16_t AllpassFilterForDec32(int16_t x, const AllPassFactors& factors, AllPassState& state) {
  for (size_t i = 0; i < factors.size(); ++i) {
    const auto y = static_cast<int16_t>(AddSat32(factors[i] * x * 2, state[i]) >> 16);
    state[i] = AddSat32(-factors[i] * y * 2, x * 65536);
    x = y;
  }
  return x;
}

// Puts the samples of one phase behind those that waited. The last of them wait in turn.
HalfBandAhead Delayed(const int16_t* phase, std::array<int16_t, kLookahead>& waiting) {
  // The result holds the 24 waiting samples and then 240 new ones. Its last 24 are kept before any
  // all-pass has touched them, since they return at the front of the next frame.
  HalfBandAhead channel;
  std::ranges::copy(waiting, channel.begin());
  for (int k = 0; k < kBandLength; ++k) channel[kLookahead + k] = phase[2 * k];
  std::copy_n(&channel[kBandLength], kLookahead, waiting.begin());
  return channel;
}

}  // namespace

void VrtcIsacfix_AllpassFilter2FixDec16C(const AllPassChannel& first, const AllPassChannel& second) {
  for (size_t n = 0; n < first.samples.size(); ++n) {
    first.samples[n] = AllpassFilterForDec32(first.samples[n], first.factors, first.state);
    second.samples[n] = AllpassFilterForDec32(second.samples[n], second.factors, second.state);
  }
}

void VrtcIsacfix_SplitAndFilter1(std::array<int16_t, kFrameLength> frame, HalfBandAhead& low,
                                 HalfBandAhead& high, PreFilterbank& state) {
  // The frame was passed by value, so filtering in place leaves the caller's samples alone.
  for (int16_t& x : frame)
    x = VrtcIsacfix_HighpassFilterFixDec32(x, VrtcIsacfix_kHpStCoeffInQ30, state.high_pass);
  HalfBandAhead odd = Delayed(&frame[1], state.odd_ahead);
  HalfBandAhead even = Delayed(&frame[0], state.even_ahead);
  const auto filter = [&](int start, int length, PreFilterbank& memory) {
    VoctaRtcIsacfix_AllpassFilter2FixDec16(
        {std::span(odd).subspan(start, length), VrtcIsacfix_kUpperApFactorsQ15, memory.odd},
        {std::span(even).subspan(start, length), VrtcIsacfix_kLowerApFactorsQ15, memory.even});
  };
  filter(0, kBandLength, state);
  // The look-ahead runs on a copy of the memory taken after the first 240 samples. Its samples are
  // filtered again in the next frame, and would otherwise advance the real state twice.
  PreFilterbank preview = state;
  filter(kBandLength, kLookahead, preview);
  for (size_t k = 0; k < low.size(); ++k) {
    low[k] = Sat16((odd[k] + even[k]) >> 1);
    high[k] = Sat16((odd[k] - even[k]) >> 1);
  }
}

void VrtcIsacfix_FilterAndCombine1(HalfBand upper, HalfBand lower, int16_t* out, PostFilterbank& state) {
  // Each channel gets the filter that the other had in the split.
  VoctaRtcIsacfix_AllpassFilter2FixDec16({upper, VrtcIsacfix_kLowerApFactorsQ15, state.upper},
                                         {lower, VrtcIsacfix_kUpperApFactorsQ15, state.lower});
  for (int n = 0; n < kFrameLength; ++n) {
    // Even output samples come from the lower channel and odd ones from the upper. The high-passes
    // run over the interleaved sequence, so their states advance 480 times per call.
    const int16_t x = VrtcIsacfix_HighpassFilterFixDec32(
        (n % 2 == 0 ? lower : upper)[n / 2], VrtcIsacfix_kHPStCoeffOut1Q30, state.first_high_pass);
    out[n] = VrtcIsacfix_HighpassFilterFixDec32(x, VrtcIsacfix_kHPStCoeffOut2Q30, state.second_high_pass);
  }
}

void VrtcIsacfix_DecimateAllpass32(const int16_t* in, Decimator& state, int16_t* out) {
  for (int n = 0; n < kBandLength / 2; ++n) {
    // Adds the even phase to the odd phase one input sample earlier. `last` carries that sample
    // across calls, and leaving out the halving gives the double amplitude.
    out[n] = spl::AddSat16(AllpassFilterForDec32(in[2 * n], VrtcIsacfix_kUpperApFactorsQ15, state.even),
                           AllpassFilterForDec32(state.last, VrtcIsacfix_kLowerApFactorsQ15, state.odd));
    state.last = in[2 * n + 1];
  }
}

}  // namespace isacfix
