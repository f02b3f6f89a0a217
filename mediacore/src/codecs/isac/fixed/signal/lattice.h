// The perceptual filters as normalised lattices, 40 samples with each subframe's coefficients.
#pragma once

#include "codecs/isac/fixed/signal/records.h"

namespace isacfix {

// The last backward value of each stage.
using AnalysisLatticeState = std::array<int32_t, kLowOrder + 1>;   // Q15
using SynthesisLatticeState = std::array<int16_t, kLowOrder + 1>;  // Q0

inline void VrtcIsacfix_InitMaskingDec(SynthesisLatticeState& state) { state = {}; }

using LatticeLine = std::array<int32_t, kSubframeLength>;  // Q15

// Runs one stage in place. `state` is the last backward value before these.
void VrtcIsacfix_FilterMaLoopC(int16_t sine_q15, int16_t cosine_q15, int32_t& state, LatticeLine& forward,
                               LatticeLine& backward);
inline constinit auto* VoctaRtcIsacfix_FilterMaLoopFix = &VrtcIsacfix_FilterMaLoopC;

// Filters 240 samples, from Q0 to Q9.
HalfBand VrtcIsacfix_NormLatticeFilterMa(Half half, AnalysisLatticeState& state, const int16_t* in,
                                         const Filters& filters);
// The inverse filter, from Q25 to Q0. A gain of 0 lets nothing through, in either direction.
HalfBand VrtcIsacfix_NormLatticeFilterAr(Half half, SynthesisLatticeState& state, const WideHalfBand& in,
                                         const Filters& filters);

}  // namespace isacfix
