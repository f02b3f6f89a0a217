// The two half-bands as one complex spectrum, and back. The values are brought to 8 bits for the Fourier
// transform, so its error is about 35 dB below them.
#pragma once

#include "codecs/isac/fixed/signal/records.h"
#include "codecs/isac/format/mixed_radix.h"

namespace isacfix {

using FftValues = std::array<Complex<int16_t>, kBandLength>;

// Transforms in place and unscaled; the direction is -1 forward and 1 backward.
void VrtcIsacfix_FftRadix16Fastest(FftValues& values, int direction);

// The half-bands are in Q9.
Spectrum VrtcIsacfix_Time2SpecC(const HalfBand& low, const HalfBand& high);
// The half-bands are in Q16.
void VrtcIsacfix_Spec2TimeC(const Spectrum& spectrum, WideHalfBand& low, WideHalfBand& high);

inline constinit auto* VoctaRtcIsacfix_Time2Spec = &VrtcIsacfix_Time2SpecC;
inline constinit auto* VoctaRtcIsacfix_Spec2Time = &VrtcIsacfix_Spec2TimeC;

}  // namespace isacfix
