/*
 * Quantises the upper band's filter shapes and gains into symbols, and rebuilds filters from them.
 * Shapes travel as log-area ratios: the mean is removed, the values are decorrelated within and
 * across the vectors, then rounded to a uniform grid. Gains take a similar path as logarithms. The
 * encoder rebuilds its polynomials with the same functions as the decoder, so both work with the
 * same quantised values.
 */
#include "codecs/isac/float/upper_band_coding.h"

#include <algorithm>
#include <cmath>

#include "codecs/isac/float/signal/matrix.h"

using namespace isac;

namespace {

constexpr double kShapeStep = 0.15;
constexpr double kGainStep = 0.1;
constexpr double VrtcIsac_kMeanLpcGain = -3.3822;
constexpr UpperGains VrtcIsac_kLeftRecPointLpcGain = {-0.8, -1.0, -1.2, -2.2, -3.0, -12.7};
constexpr Matrix kGainMatrix = {VrtcIsac_kLpcGainDecorrMat, kSubframes};

// Rounds to the nearest cell and limits the result to the alphabet. With a step of 0.15, a
// distance of 0.4 gives floor(2.67 + 0.5) = 3; if there are just 3 cells, it gives 2.
int Cell(double above_left, double step, int cells) {
  return static_cast<int>(std::clamp(std::floor(above_left / step + 0.5), 0.0, cells - 1.0));
}

UpperLars WithMean(UpperLars lars, const UpperBandTables& tables, int sign) {
  for (int i = 0; i < tables.shape_count(); ++i)
    lars[i] += sign * FromQ(tables.mean_q17[i % kUpperOrder], 17);
  return lars;
}

UpperLars VrtcIsac_RemoveLarMean(const UpperLars& lars, const UpperBandTables& tables) {
  return WithMean(lars, tables, -1);
}

UpperLars VrtcIsac_AddLarMean(const UpperLars& lars, const UpperBandTables& tables) {
  return WithMean(lars, tables, 1);
}

// The transpose serves as the inverse of VrtcIsac_CorrelateIntraVec, which holds as far as the
// table's matrix is orthonormal. The pair across the vectors works the same way.
UpperLars VrtcIsac_DecorrelateIntraVec(const UpperLars& lars, const UpperBandTables& tables) {
  return MixWithin(lars, Matrix{tables.intra_q15, kUpperOrder}.Transposed());
}

UpperLars VrtcIsac_CorrelateIntraVec(const UpperLars& lars, const UpperBandTables& tables) {
  return MixWithin(lars, {tables.intra_q15, kUpperOrder});
}

UpperLars VrtcIsac_DecorrelateInterVec(const UpperLars& lars, const UpperBandTables& tables) {
  return MixAcross(Matrix{tables.inter_q15, tables.vectors}.Transposed(), lars, kUpperOrder);
}

UpperLars VrtcIsac_CorrelateInterVec(const UpperLars& lars, const UpperBandTables& tables) {
  return MixAcross({tables.inter_q15, tables.vectors}, lars, kUpperOrder);
}

UpperShapeSymbols VrtcIsac_QuantizeUncorrLar(const UpperLars& values, const UpperBandTables& tables) {
  UpperShapeSymbols symbols = {};
  for (int i = 0; i < tables.shape_count(); ++i) {
    symbols[i] = Cell(values[i] - FromQ(tables.left_point_q17[i], 17), kShapeStep, tables.alphabet[i]);
  }
  return symbols;
}

// Both sides get their ratios here. Any change to this arithmetic changes the filters on both, and
// they must stay in step.
UpperLars LarsOf(const UpperShapeSymbols& symbols, const UpperBandTables& tables) {
  UpperLars values = {};
  for (int i = 0; i < tables.shape_count(); ++i)
    values[i] = symbols[i] * kShapeStep + FromQ(tables.left_point_q17[i], 17);
  return VrtcIsac_AddLarMean(VrtcIsac_CorrelateIntraVec(VrtcIsac_CorrelateInterVec(values, tables), tables),
                             tables);
}

// At 12 kHz the six subframes go from the first vector to the second. At 16 kHz the first vector belongs to
// the frame before, and every fourth subframe reaches the next.
void VrtcIsac_Lar2PolyInterpolUB(const UpperLars& lars, const UpperBandTables& tables,
                                 UpperFilters& filters) {
  const bool wide = tables.gain_sets == 2;
  const int steps = wide ? 4 : 5;
  for (int subframe = 0; subframe < tables.gain_sets * kSubframes; ++subframe) {
    // At 16 kHz, subframe 6 has segment 1 and step 3, so it lies three quarters of the way from
    // vector 1 to vector 2 and goes to filters[1][0]. At 12 kHz, subframe 0 is exactly the first
    // vector and subframe 5 the second.
    const int segment = wide ? subframe / steps : 0;
    const int step = wide ? subframe % steps + 1 : subframe;
    const double* from = &lars[segment * kUpperOrder];
    std::array<double, kUpperOrder> between;
    for (int k = 0; k < kUpperOrder; ++k)
      between[k] = from[k] + step * (from[kUpperOrder + k] - from[k]) / steps;
    // Blending log-area ratios rather than polynomials keeps the filters between stable: a finite
    // ratio maps to a reflection coefficient between -1 and 1. The gain is left alone.
    filters[subframe / kSubframes][subframe % kSubframes].a = VrtcIsac_Lar2Poly(between.data(), kUpperOrder);
  }
}

// Here the transpose belongs to the way back, as VrtcIsac_StoreLpcGainUb applies the plain matrix.
// The exponential makes each gain positive, whatever the symbols are.
UpperGains GainsOf(const UpperGainSymbols& symbols) {
  UpperGains values;
  for (int i = 0; i < kSubframes; ++i) values[i] = symbols[i] * kGainStep + VrtcIsac_kLeftRecPointLpcGain[i];
  values = MixWithin(values, kGainMatrix.Transposed());
  for (double& value : values) value = std::exp(value + VrtcIsac_kMeanLpcGain);
  return values;
}

}  // namespace

void isac::SetGains(const UpperGains& gains, ShapingFilters& filters) {
  for (int j = 0; j < kSubframes; ++j) filters[j].gain = gains[j];
}

// At 12 kHz just the first two vectors are converted, and the rest stay 0.
UpperLars VrtcIsac_Poly2LarUB(const UpperPolynomials& vectors, const UpperBandTables& tables) {
  UpperLars lars = {};
  for (int v = 0; v < tables.vectors; ++v) VrtcIsac_Poly2Lar(vectors[v], kUpperOrder, &lars[v * kUpperOrder]);
  return lars;
}

UpperShapeSymbols VrtcIsac_EncodeLpcUB(const UpperPolynomials& vectors, const UpperBandTables& tables,
                                       IsacBitStream& stream, UpperFilters& filters) {
  UpperLars values = VrtcIsac_RemoveLarMean(VrtcIsac_Poly2LarUB(vectors, tables), tables);
  values = VrtcIsac_DecorrelateInterVec(VrtcIsac_DecorrelateIntraVec(values, tables), tables);
  const UpperShapeSymbols symbols = VrtcIsac_QuantizeUncorrLar(values, tables);
  WriteUpperShape(symbols, tables, stream);
  // The polynomials come from the symbols, not from `vectors`, so that the encoder filters with
  // what the decoder will rebuild.
  VrtcIsac_Lar2PolyInterpolUB(LarsOf(symbols, tables), tables, filters);
  return symbols;
}

UpperGainSymbols VrtcIsac_StoreLpcGainUb(const UpperGains& gains, IsacBitStream& stream) {
  UpperGains values;
  // LogOfGain has a floor, so a gain of 0 gives a finite value, which Cell can then limit to the
  // alphabet.
  for (int i = 0; i < kSubframes; ++i) values[i] = LogOfGain(gains[i]) - VrtcIsac_kMeanLpcGain;
  values = MixWithin(values, kGainMatrix);
  UpperGainSymbols symbols;
  for (int i = 0; i < kSubframes; ++i) {
    symbols[i] = Cell(values[i] - VrtcIsac_kLeftRecPointLpcGain[i], kGainStep, VrtcIsac_kNumQCellLpcGain[i]);
  }
  WriteUpperGains(symbols, stream);
  return symbols;
}

// Replaces `gains` with their quantised values, for a caller that goes on to filter with them.
UpperGainSymbols VrtcIsac_EncodeLpcGainUb(UpperGains& gains, IsacBitStream& stream) {
  const UpperGainSymbols symbols = VrtcIsac_StoreLpcGainUb(gains, stream);
  gains = GainsOf(symbols);
  return symbols;
}

// The shape comes first in the stream, then one set of gains at 12 kHz or two at 16 kHz. If a set
// of gains cannot be read, `filters` already has its new polynomials, so the caller must not use
// it after a negative result.
int VrtcIsac_DecodeInterpolLpcUb(IsacBitStream& stream, const UpperBandTables& tables,
                                 UpperFilters& filters) {
  UpperShapeSymbols shape;
  int length = ReadUpperShape(stream, tables, shape);
  if (length < 0) return length;
  VrtcIsac_Lar2PolyInterpolUB(LarsOf(shape, tables), tables, filters);
  for (int set = 0; set < tables.gain_sets; ++set) {
    UpperGainSymbols gains;
    length = ReadUpperGains(stream, gains);
    if (length < 0) return length;
    SetGains(GainsOf(gains), filters[set]);
  }
  return length;
}
