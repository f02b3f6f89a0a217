// Takes from each sample a damped copy of the signal one lag earlier, or gives it back. Lags and gains are
// those at the end of the four subframes; a lag counts as 18 to 180.
#pragma once

#include "codecs/isac/fixed/signal/records.h"

namespace isacfix {

struct IsacFixPitchFilterState {
  static constexpr int kHistory = 190;

  std::array<int16_t, kHistory> history = {};
  std::array<int16_t, 4> damper = {};  // its last inputs, oldest first
  int16_t old_lag = 50 << 7;
  int16_t old_gain = 0;
};

inline void VrtcIsacfix_InitPitchFilter(IsacFixPitchFilterState& state) { state = {}; }

enum PitchFilterMode {
  kPreFilter = 1,
  kPreFilterAhead = 2,  // 24 more samples, which don't enter the state
  kPostFilter = 4,      // with gains 1.3 times as strong
};

// Filters 240 samples, in place if `out` is `in`.
void VrtcIsacfix_PitchFilter(const int16_t* in, int16_t* out, IsacFixPitchFilterState& state, Pitch pitch,
                             PitchFilterMode mode);

// The gains, 0 to 0.45, with which these lags predict 240 samples best. `state` is used for nothing else.
PitchGainsQ12 VrtcIsacfix_PitchFilterGains(const int16_t* in, IsacFixPitchFilterState& state,
                                           const PitchLagsQ7& lags);

}  // namespace isacfix
