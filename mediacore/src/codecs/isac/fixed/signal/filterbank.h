// Splits sound at 16 kHz into two half-bands at 8 kHz and joins them again, by all-passes on the odd and the
// even samples.
#pragma once

#include <span>

#include "codecs/isac/fixed/signal/records.h"

namespace isacfix {

using AllPassFactors = std::array<int16_t, 2>;
using AllPassState = std::array<int32_t, 2>;   // Q16
using HighPassState = std::array<int32_t, 2>;  // Q4

inline constexpr AllPassFactors VrtcIsacfix_kUpperApFactorsQ15 = {1137, 12537};
inline constexpr AllPassFactors VrtcIsacfix_kLowerApFactorsQ15 = {5059, 24379};

struct AllPassChannel {
  std::span<int16_t> samples;
  const AllPassFactors& factors;
  AllPassState& state;
};

struct PreFilterbank {
  AllPassState odd = {};
  AllPassState even = {};
  std::array<int16_t, kLookahead> odd_ahead = {};
  std::array<int16_t, kLookahead> even_ahead = {};
  HighPassState high_pass = {};
};

struct PostFilterbank {
  AllPassState upper = {};
  AllPassState lower = {};
  HighPassState first_high_pass = {};
  HighPassState second_high_pass = {};
};

struct Decimator {
  AllPassState even = {};
  AllPassState odd = {};
  int16_t last = 0;
};

inline void VrtcIsacfix_InitPreFilterbank(PreFilterbank& state) { state = {}; }
inline void VrtcIsacfix_InitPostFilterbank(PostFilterbank& state) { state = {}; }

// Filters two channels of one length in place.
void VrtcIsacfix_AllpassFilter2FixDec16C(const AllPassChannel& first, const AllPassChannel& second);
// This and the other seven hooks may be given a processor's own version; nothing here writes them.
inline constinit auto* VoctaRtcIsacfix_AllpassFilter2FixDec16 = &VrtcIsacfix_AllpassFilter2FixDec16C;

// The bands are 24 samples late, and end with a preview of the next frame's first 24.
void VrtcIsacfix_SplitAndFilter1(std::array<int16_t, kFrameLength> frame, HalfBandAhead& low,
                                 HalfBandAhead& high, PreFilterbank& state);
// Writes 480 samples, made from the sum and the difference of the bands.
void VrtcIsacfix_FilterAndCombine1(HalfBand upper, HalfBand lower, int16_t* out, PostFilterbank& state);

// Turns 240 samples into 120 of twice the amplitude.
void VrtcIsacfix_DecimateAllpass32(const int16_t* in, Decimator& state, int16_t* out);

}  // namespace isacfix
