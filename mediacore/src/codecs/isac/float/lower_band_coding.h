// Conversions between the values of the lower band's parameters and their symbols. An Encode function writes
// the symbols, returns them, and replaces the values by what the decoder will have. A Decode function returns
// the length so far or a negated error.
#pragma once

#include "codecs/isac/float/signal/polynomial.h"
#include "codecs/isac/float/signal/transform.h"
#include "codecs/isac/format/fields.h"
#include "codecs/isac/format/spectrum.h"

namespace isac {

// A redundant payload is made of the same frame, weaker by these factors.
inline constexpr float kRedundantScaleLb = 0.4f;
inline constexpr float kRedundantScaleUb = 0.5f;

using PitchValues = std::array<double, kPitchSubframes>;
using ShapeValues = std::array<double, kShapeCount>;  // log-area ratios: for each subframe 12 low and 6 high
using GainValues = std::array<double, kGainCount>;    // low and high in turns

struct LowerBandFilters {
  void SetShape(const ShapeValues& lars);
  void SetGains(const GainValues& gains);
  ShapeValues Shape() const;
  GainValues Gains() const;

  ShapingFilters low;
  ShapingFilters high;
};

PitchValues GainsFromQ12(const PitchGainsQ12& gains);

}  // namespace isac

int VrtcIsac_EncodePitchGain(isac::PitchGainsQ12& gains, IsacBitStream& stream);
int VrtcIsac_DecodePitchGain(IsacBitStream& stream, isac::PitchGainsQ12& gains);
// `gains` are the quantised ones.
isac::LagSymbols VrtcIsac_EncodePitchLag(isac::PitchValues& lags, const isac::PitchGainsQ12& gains,
                                         IsacBitStream& stream);
int VrtcIsac_DecodePitchLag(IsacBitStream& stream, const isac::PitchGainsQ12& gains, isac::PitchValues& lags);

isac::ShapeSymbols VrtcIsac_EncodeLar(isac::ShapeValues& lars, IsacBitStream& stream);
// Does the same for the polynomials of `filters`, and leaves their gains.
isac::ShapeSymbols VrtcIsac_EncodeLpcLb(isac::LowerBandFilters& filters, IsacBitStream& stream);
isac::GainSymbols VrtcIsac_EncodeLpcGainLb(isac::GainValues& gains, IsacBitStream& stream);
// Only quantises, and writes nothing.
isac::GainSymbols VrtcIsac_TranscodeLPCCoef(const isac::GainValues& gains);
int VrtcIsac_DecodeLpcCoef(IsacBitStream& stream, isac::LowerBandFilters& filters);

// These two serve the upper bands too.
int VrtcIsac_EncodeSpec(const isac::Spectrum& spectrum, int pitch_gain_q12, isac::Band band,
                        IsacBitStream& stream);
int VrtcIsac_DecodeSpec(IsacBitStream& stream, int pitch_gain_q12, isac::Band band, isac::BandSignal& re,
                        isac::BandSignal& im);
