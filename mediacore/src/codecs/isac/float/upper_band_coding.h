// Conversions between the upper band's filters and their symbols, in the manner of lower_band_coding.h.
#pragma once

#include <span>

#include "codecs/isac/float/signal/polynomial.h"
#include "codecs/isac/format/fields.h"

namespace isac {

// The 12 kHz band uses the first half of each.
using UpperPolynomials = std::array<Polynomial, 4>;
using UpperLars = std::array<double, 4 * kUpperOrder>;
using UpperFilters = std::array<ShapingFilters, 2>;

using UpperGains = std::array<double, kSubframes>;

void SetGains(const UpperGains& gains, ShapingFilters& filters);

}  // namespace isac

isac::UpperLars VrtcIsac_Poly2LarUB(const isac::UpperPolynomials& vectors,
                                    const isac::UpperBandTables& tables);

// Gives `filters` their polynomials, which glide from each quantised vector to the next.
isac::UpperShapeSymbols VrtcIsac_EncodeLpcUB(const isac::UpperPolynomials& vectors,
                                             const isac::UpperBandTables& tables, IsacBitStream& stream,
                                             isac::UpperFilters& filters);
isac::UpperGainSymbols VrtcIsac_EncodeLpcGainUb(isac::UpperGains& gains, IsacBitStream& stream);
// Only quantises and writes, and leaves `gains` as they are.
isac::UpperGainSymbols VrtcIsac_StoreLpcGainUb(const isac::UpperGains& gains, IsacBitStream& stream);

// Reads shape and gains.
int VrtcIsac_DecodeInterpolLpcUb(IsacBitStream& stream, const isac::UpperBandTables& tables,
                                 isac::UpperFilters& filters);
