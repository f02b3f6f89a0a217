// The pitch of the low half-band: a lag for each half of a frame, searched at 4 kHz, and four gains.
#pragma once

#include "codecs/isac/fixed/signal/filterbank.h"
#include "codecs/isac/fixed/signal/pitch_filter.h"

namespace isacfix {

struct PitchAnalysis {
  static constexpr int kHistory = 72;  // the longest lag

  std::array<int16_t, kHistory> decimated = {};
  Decimator decimator;
  IsacFixPitchFilterState gain_filter;
  IsacFixPitchFilterState ahead_filter;
};

inline void VrtcIsacfix_InitPitchAnalysis(PitchAnalysis& state) { state = {}; }

// Finds the lags of 240 samples. A strong previous pitch draws the first lag towards it, and the first draws
// the second.
PitchLagsQ7 VrtcIsacfix_InitialPitch(const int16_t* in, PitchAnalysis& state);

// Finds the pitch of the newest 240 samples. `remainder` gets all 264 without their pitch.
Pitch VrtcIsacfix_PitchAnalysis(const HalfBandAhead& low, HalfBandAhead& remainder, PitchAnalysis& state);

}  // namespace isacfix
