/*
 * Turns the lower band's model and spectrum into symbols of the bit stream and back. The encoders
 * for pitch, shape and gains also replace their input by what the symbols rebuild to, so that the
 * encoder goes on with the same values as the decoder. For this both sides share the rebuilding
 * functions LagsOf, ShapeOf and GainsOf. Pitch gains must be coded before the lags, because they
 * choose the lags' tables.
 */
#include "codecs/isac/float/lower_band_coding.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "codecs/isac/float/signal/matrix.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using namespace isac;

namespace {

// This matrix is orthonormal: its transpose is its inverse.
constexpr PitchValues VrtcIsac_kTransform[] = {{-0.5, -0.5, -0.5, -0.5},
                                               {0.67082039, 0.2236068, -0.2236068, -0.67082039},
                                               {0.5, -0.5, -0.5, 0.5},
                                               {0.2236068, -0.67082039, 0.67082039, -0.2236068}};
constexpr auto VrtcIsac_kTransformTranspose = [] {
  std::array<PitchValues, kPitchSubframes> transpose;
  for (int c = 0; c < kPitchSubframes; ++c) {
    for (int k = 0; k < kPitchSubframes; ++k) transpose[k][c] = VrtcIsac_kTransform[c][k];
  }
  return transpose;
}();
constexpr double kPitchGainStep = 0.125;

// The quantisers' step is 1 after these factors.
constexpr double kGainScale = 4;
// Each subframe holds kLowOrder coefficients of the low filter, then those of the high one. The
// low filter is quantised more finely: a step of 1 is about 0.48 of a coefficient after 2.1, but
// about 2.2 after 0.45.
constexpr double ShapeScale(int coefficient) { return coefficient % kShapeOrder < kLowOrder ? 2.1f : 0.45f; }

// Decorrelates values within a subframe by t1 and across subframes by t2, then rounds them.
// Rebuild applies the transposed matrices, which undo the mixing only as far as these are
// orthonormal. The values must come scaled so that a step is 1.
struct Klt {
  template <size_t kCount>
  std::array<int, kCount> Quantise(const std::array<double, kCount>& values) const {
    const auto coefficients = MixAcross(t2, MixWithin(values, t1), t1.size);
    std::array<int, kCount> symbols;
    for (size_t k = 0; k < kCount; ++k) symbols[k] = quantiser.Symbol(k, std::lrint(coefficients[k]));
    return symbols;
  }

  template <size_t kCount>
  std::array<double, kCount> Rebuild(const std::array<int, kCount>& symbols, const auto& levels,
                                     int level_bits) const {
    std::array<double, kCount> coefficients;
    // Each symbol stands for a level from a table, not for the rounded integer itself.
    for (size_t k = 0; k < kCount; ++k)
      coefficients[k] = FromQ(levels[quantiser.Level(k, symbols[k])], level_bits);
    return MixAcross(t2.Transposed(), MixWithin(coefficients, t1.Transposed()), t1.size);
  }

  Matrix t1;
  Matrix t2;
  KltQuantiser quantiser;
};

constexpr Klt kShapeKlt = {
    {VrtcIsac_kKltT1Shape, kShapeOrder}, {VrtcIsac_kKltT2Shape, kSubframes}, kShapeQuantiser};
constexpr Klt kGainKlt = {{VrtcIsac_kKltT1Gain, 2}, {VrtcIsac_kKltT2Gain, kSubframes}, kGainQuantiser};

// Projects the four values onto one row of the transform and rounds to the nearest step. Four
// gains' angles of 0.25 give -0.5 for row 0, which is index -4 at a step of 0.125, and 0 for the
// other rows.
int PitchIndex(int coefficient, const PitchValues& values, double step) {
  return std::lrint(
      std::inner_product(values.begin(), values.end(), VrtcIsac_kTransform[coefficient].begin(), 0.0) / step);
}

double LagStep(const LagTables& tables) { return std::ldexp(1, -tables.shift); }

// The first coefficient is a multiple of the step, counted from the table's lower limit; the
// others are looked up as means in Q10, where 1024 is 1. Their contributions are summed up, so the
// lags must start at zero.
PitchValues LagsOf(const LagSymbols& symbols, const LagTables& tables) {
  PitchValues lags = {};
  for (int c = 0; c < kPitchSubframes; ++c) {
    const double coefficient = c == 0 ? (symbols[0] + tables.lower_limit[0]) * LagStep(tables)
                                      : FromQ(tables.means_q10[c - 1][symbols[c]], 10);
    for (int k = 0; k < kPitchSubframes; ++k) lags[k] += VrtcIsac_kTransformTranspose[k][c] * coefficient;
  }
  return lags;
}

// Undoes the scaling of VrtcIsac_EncodeLar in reverse order: divide first, then add the mean. A
// change to one needs the same change in the other.
ShapeValues ShapeOf(const ShapeSymbols& symbols) {
  ShapeValues lars = kShapeKlt.Rebuild(symbols, VrtcIsac_kQKltLevelsShape, 10);
  for (int k = 0; k < kShapeCount; ++k)
    lars[k] = lars[k] / ShapeScale(k) + FromQ(VrtcIsac_kLpcMeansShape[k], 17);
  return lars;
}

// Gains are coded as logarithms, so the result is positive. With kGainScale a step is a quarter in
// the natural logarithm, a factor of about 1.28.
GainValues GainsOf(const GainSymbols& symbols) {
  GainValues gains = kGainKlt.Rebuild(symbols, VrtcIsac_kQKltLevelsGain, 17);
  for (int k = 0; k < kGainCount; ++k)
    gains[k] = std::exp(gains[k] / kGainScale + FromQ(VrtcIsac_kLpcMeansGain[k], 8));
  return gains;
}

// Reads the energy as unsigned, so a sum that reached the sign bit counts as large, not negative.
// A positive shift goes right, a negative one left. The cap makes the value fit the signed
// divisor: 0x80000000 unshifted becomes 0x7FFFFFFF.
int32_t ModelGain(int32_t energy, int shift) {
  const auto bits = static_cast<uint32_t>(energy);
  const uint32_t unshifted = shift > 0 ? bits >> shift : bits << -shift;
  return VrtcSpl_DivResultInQ31(kEnvelopeLength,
                                static_cast<int32_t>(std::min<uint32_t>(unshifted, INT32_MAX)));
}

}  // namespace

namespace isac {

// Replaces only the polynomials; the gains in the same filters stay until SetGains.
void LowerBandFilters::SetShape(const ShapeValues& lars) {
  for (int j = 0; j < kSubframes; ++j) {
    low[j].a = VrtcIsac_Lar2Poly(&lars[j * kShapeOrder], kLowOrder);
    high[j].a = VrtcIsac_Lar2Poly(&lars[j * kShapeOrder + kLowOrder], kHighOrder);
  }
}

void LowerBandFilters::SetGains(const GainValues& gains) {
  for (int j = 0; j < kSubframes; ++j) {
    low[j].gain = gains[2 * j];
    high[j].gain = gains[2 * j + 1];
  }
}

ShapeValues LowerBandFilters::Shape() const {
  ShapeValues lars;
  for (int j = 0; j < kSubframes; ++j) {
    VrtcIsac_Poly2Lar(low[j].a, kLowOrder, &lars[j * kShapeOrder]);
    VrtcIsac_Poly2Lar(high[j].a, kHighOrder, &lars[j * kShapeOrder + kLowOrder]);
  }
  return lars;
}

GainValues LowerBandFilters::Gains() const {
  GainValues gains;
  // Low and high gains alternate, two per subframe: k = 5 is the high filter of subframe 2.
  for (int k = 0; k < kGainCount; ++k) gains[k] = (k % 2 == 0 ? low : high)[k / 2].gain;
  return gains;
}

// In Q12, 4096 is 1, so 2048 becomes 0.5.
PitchValues GainsFromQ12(const PitchGainsQ12& gains) {
  PitchValues values;
  std::ranges::transform(gains, values.begin(), [](int16_t gain) { return FromQ(gain, 12); });
  return values;
}

}  // namespace isac

// The transform works on arcsines, so no gain may exceed 1, or 4096 in Q12, in magnitude; beyond
// that the arcsine is NaN. Only three of the four coefficients enter the symbol.
int VrtcIsac_EncodePitchGain(PitchGainsQ12& gains, IsacBitStream& stream) {
  PitchValues angles = GainsFromQ12(gains);
  for (double& angle : angles) angle = std::asin(angle);
  const auto index = [&](int coefficient) { return PitchIndex(coefficient, angles, kPitchGainStep); };
  const int symbol = PitchGainSymbol({index(0), index(1), index(2)});
  WritePitchGain(symbol, stream);
  gains = PitchGainsOf(symbol);
  return symbol;
}

int VrtcIsac_DecodePitchGain(IsacBitStream& stream, PitchGainsQ12& gains) {
  int symbol = 0;
  const int length = ReadPitchGain(stream, symbol);
  // On a failed read the caller's gains stay as they were, and the negative length is passed on.
  if (length >= 0) gains = PitchGainsOf(symbol);
  return length;
}

LagSymbols VrtcIsac_EncodePitchLag(PitchValues& lags, const PitchGainsQ12& gains, IsacBitStream& stream) {
  // The gains must be those that VrtcIsac_EncodePitchGain wrote back. With the unquantised ones
  // the decoder could choose other tables and read other lags.
  const LagTables& tables = LagTablesFor(gains);
  LagSymbols symbols;
  for (int c = 0; c < kPitchSubframes; ++c)
    symbols[c] = tables.Symbol(c, PitchIndex(c, lags, LagStep(tables)));
  WritePitchLags(symbols, tables, stream);
  lags = LagsOf(symbols, tables);
  return symbols;
}

int VrtcIsac_DecodePitchLag(IsacBitStream& stream, const PitchGainsQ12& gains, PitchValues& lags) {
  const LagTables& tables = LagTablesFor(gains);
  LagSymbols symbols;
  const int length = ReadPitchLags(stream, tables, symbols);
  if (length >= 0) lags = LagsOf(symbols, tables);
  return length;
}

// `lars` is first scaled in place and then overwritten with the coded shape, so the caller's
// original values are lost.
ShapeSymbols VrtcIsac_EncodeLar(ShapeValues& lars, IsacBitStream& stream) {
  for (int k = 0; k < kShapeCount; ++k)
    lars[k] = (lars[k] - FromQ(VrtcIsac_kLpcMeansShape[k], 17)) * ShapeScale(k);
  const ShapeSymbols symbols = kShapeKlt.Quantise(lars);
  WriteLpcShape(symbols, stream);
  lars = ShapeOf(symbols);
  return symbols;
}

ShapeSymbols VrtcIsac_EncodeLpcLb(LowerBandFilters& filters, IsacBitStream& stream) {
  ShapeValues lars = filters.Shape();
  const ShapeSymbols symbols = VrtcIsac_EncodeLar(lars, stream);
  filters.SetShape(lars);
  return symbols;
}

// Gives the symbols without writing them or changing the gains; VrtcIsac_EncodeLpcGainLb adds both
// steps.
GainSymbols VrtcIsac_TranscodeLPCCoef(const GainValues& gains) {
  GainValues scaled;
  for (int k = 0; k < kGainCount; ++k) {
    scaled[k] = (LogOfGain(gains[k]) - FromQ(VrtcIsac_kLpcMeansGain[k], 8)) * kGainScale;
  }
  return kGainKlt.Quantise(scaled);
}

GainSymbols VrtcIsac_EncodeLpcGainLb(GainValues& gains, IsacBitStream& stream) {
  const GainSymbols symbols = VrtcIsac_TranscodeLPCCoef(gains);
  WriteLpcGains(symbols, stream);
  gains = GainsOf(symbols);
  return symbols;
}

// Shape and gains are read together before either is applied, so a failed read leaves the filters
// untouched.
int VrtcIsac_DecodeLpcCoef(IsacBitStream& stream, LowerBandFilters& filters) {
  ShapeSymbols shape;
  GainSymbols gains;
  const int length = ReadLpc(stream, shape, gains);
  if (length < 0) return length;
  filters.SetShape(ShapeOf(shape));
  filters.SetGains(GainsOf(gains));
  return length;
}

int VrtcIsac_EncodeSpec(const Spectrum& spectrum, int pitch_gain_q12, Band band, IsacBitStream& stream) {
  return WriteSpectrum(spectrum, band, pitch_gain_q12, ModelGain, stream);
}

int VrtcIsac_DecodeSpec(IsacBitStream& stream, int pitch_gain_q12, Band band, BandSignal& re,
                        BandSignal& im) {
  Spectrum spectrum;
  const int length = ReadSpectrum(stream, band, pitch_gain_q12, spectrum);
  for (int k = 0; k < kBandLength; ++k) {
    // The spectrum is in Q7: 128 is 1.
    re[k] = FromQ(spectrum.re[k], 7);
    im[k] = FromQ(spectrum.im[k], 7);
  }
  return length;
}
