// The perceptual filters: they shape the quantiser's noise, and their gains set its level.
#pragma once

#include <span>

#include "codecs/isac/fixed/signal/records.h"

namespace isacfix {

struct MaskingAnalysis {
  struct Band {
    std::array<int16_t, kWindowLength> samples = {};
    std::array<int64_t, kLowOrder + 1> smoothed = {};  // correlations in Q20
  };

  Band low;
  Band high;
  uint32_t old_energy = 10;
};

inline void VrtcIsacfix_InitMaskingEnc(MaskingAnalysis& state) { state = {}; }

// Fills `r` with correlations, from lag 0 on. Returns the right shift that keeps them inside 31 bits.
int VrtcIsacfix_AutocorrC(std::span<int32_t> r, std::span<const int16_t> x);
// Returns the energy that the polynomial, which has `bits` fraction bits, leaves of a signal with the
// correlations `r`, in their scale.
int64_t VrtcIsacfix_CalculateResidualEnergyC(std::span<const int16_t> a, int bits, const int32_t* r);

inline constinit auto* VoctaRtcIsacfix_AutocorrFix = &VrtcIsacfix_AutocorrC;
inline constinit auto* VoctaRtcIsacfix_CalculateResidualEnergy = &VrtcIsacfix_CalculateResidualEnergyC;

// How much noise the signal hides, from 0.25 to 1 in Q14: most where it is voiced or changes fast.
int VrtcIsacfix_GetVars(const HalfBandAhead& low, const PitchGainsQ12& pitch_gains, uint32_t& old_energy);

// Finds the filters for the low half-band without its pitch, and for the newest 240 samples of the high one.
Filters VrtcIsacfix_GetLpcCoef(const HalfBandAhead& low, const int16_t* high, MaskingAnalysis& state,
                               int snr_q10, const PitchGainsQ12& pitch_gains);

}  // namespace isacfix
