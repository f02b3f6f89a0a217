// Two real signals of 240 samples as one complex spectrum, and back.
#pragma once

#include <array>

#include "codecs/isac/format/constants.h"

namespace isac {

using BandSignal = std::array<double, kBandLength>;

inline constexpr int kMaxFftLength = 1024;

}  // namespace isac

// Transforms along each dimension, in place; the first one varies fastest. `sign` is -1 forward and 1
// backward. The result is divided by a positive `scaling`, by the total length for one down to -1, and by the
// length's root below that. Returns 0, or -1 for a dimension outside 1 to kMaxFftLength.
int VrtcIsac_Fftns(int dimensions, const int* sizes, double* re, double* im, int sign, double scaling);

// Bins 0 to 119 come from x1 and the others, backwards, from x2.
isac::Spectrum VrtcIsac_Time2Spec(const isac::BandSignal& x1, const isac::BandSignal& x2);
void VrtcIsac_Spec2time(const isac::BandSignal& re, const isac::BandSignal& im, isac::BandSignal& y1,
                        isac::BandSignal& y2);
