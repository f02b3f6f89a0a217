/*
 * Quantises a frame's pitch gains and lags, rebuilds them from their symbols, and hands the lower
 * band's spectrum to the symbol writer and reader. Encoder and decoder rebuild through the same
 * helpers, PitchGainsOf and LagsOf, so both go on with equal values. The lag tables are chosen
 * from the gains, so the encoder must have replaced its gains by the quantised ones before it
 * codes the lags; otherwise it could pick tables that the decoder does not.
 */
#include "codecs/isac/fixed/parameter_coding.h"

#include "codecs/isac/fixed/arithmetic.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace isacfix {
namespace {

// Shifting each term before adding keeps the sum within 32 bits. The callers' shifts, 10 for Q15
// angles and 2 for Q7 lags, both give Q17.
int32_t Coefficient(int row, const std::array<int16_t, kPitchSubframes>& values, int term_shift) {
  int32_t sum = 0;
  for (int j = 0; j < kPitchSubframes; ++j) sum += (VrtcIsacfix_kTransform[row][j] * values[j]) >> term_shift;
  return sum;
}

// The third coefficient is always 0.
PitchLagsQ7 LagsOf(const LagSymbols& symbols, const LagTables& tables) {
  // A symbol step is 2^-shift samples: with a shift of 1 it is 1024 in Q11, half a sample.
  const int32_t first_q11 = (symbols[0] + tables.lower_limit[0]) * (1 << (11 - tables.shift));
  PitchLagsQ7 lags;
  for (int k = 0; k < kPitchSubframes; ++k) {
    const int weight = VrtcIsacfix_kTransform[0][k];
    // This is weight * first_q11 >> 16, rounded, but taken in halves because the whole product can
    // pass 32 bits. The high half counts 65536 / 2048 = 32 in the common scale.
    int32_t lag =
        (weight * (first_q11 >> 16) * 32 + ((((weight * (first_q11 & 0xFFFF)) >> 1) + 512) >> 10)) >> 5;
    for (const int c : {1, 3})
      lag += (VrtcIsacfix_kTransform[c][k] * tables.means_q10[c - 1][symbols[c]]) >> 15;
    lags[k] = static_cast<int16_t>(lag);
  }
  return lags;
}

int32_t ModelGain(int32_t energy, int shift) {
  energy = spl::ShiftRight(energy, shift);
  // Small energies, 0 among them, get the constant, so the divisor is above 131072.
  return energy > 131072 ? VrtcSpl_DivResultInQ31(kEnvelopeLength, energy) : kEnvelopeLength;
}

}  // namespace

int VrtcIsacfix_EncodePitchGain(Pitch& pitch, IsacBitStream& stream, FrameSymbols& symbols) {
  std::array<int16_t, kPitchSubframes> angles_q15;  // the arcsine is nearly straight here
  std::ranges::transform(pitch.gains, angles_q15.begin(),
                         [](int gain) { return static_cast<int16_t>((gain * 33) >> 2); });
  // Steps are 1/8, or 16384 in Q17: 40000 gives (40000 + 8192) >> 14 = 2.
  const auto index = [&](int row) { return (Coefficient(row, angles_q15, 10) + 8192) >> 14; };
  symbols.pitch_gain = PitchGainSymbol({index(0), index(1), index(2)});
  pitch.gains = PitchGainsOf(symbols.pitch_gain);
  return WritePitchGain(symbols.pitch_gain, stream);
}

int VrtcIsacfix_DecodePitchGain(IsacBitStream& stream, Pitch& pitch) {
  int symbol = 0;
  const int length = ReadPitchGain(stream, symbol);
  if (length >= 0) pitch.gains = PitchGainsOf(symbol);
  return length;
}

int VrtcIsacfix_EncodePitchLag(Pitch& pitch, IsacBitStream& stream, FrameSymbols& symbols) {
  const LagTables& tables = LagTablesFor(pitch.gains);
  for (int c = 0; c < kPitchSubframes; ++c) {
    // Undoes the scaling in LagsOf: one step becomes 1.0 in Q17, which the next line rounds to the
    // nearest integer.
    const int32_t steps_q17 = spl::ShiftRight(Coefficient(c, pitch.lags, 2), -tables.shift);
    symbols.lags[c] = tables.Symbol(c, (steps_q17 + 65536) >> 17);
  }
  pitch.lags = LagsOf(symbols.lags, tables);
  return WritePitchLags(symbols.lags, tables, stream);
}

int VrtcIsacfix_DecodePitchLag(IsacBitStream& stream, Pitch& pitch) {
  const LagTables& tables = LagTablesFor(pitch.gains);
  LagSymbols symbols;
  const int length = ReadPitchLags(stream, tables, symbols);
  if (length >= 0) pitch.lags = LagsOf(symbols, tables);
  return length;
}

int VrtcIsacfix_EncodeSpec(const Spectrum& spectrum, IsacBitStream& stream, int pitch_gain_q12) {
  return WriteSpectrum(spectrum, Band::kLower, pitch_gain_q12, ModelGain, stream);
}

int VrtcIsacfix_DecodeSpec(IsacBitStream& stream, Spectrum& spectrum, int pitch_gain_q12) {
  return ReadSpectrum(stream, Band::kLower, pitch_gain_q12, spectrum);
}

}  // namespace isacfix
