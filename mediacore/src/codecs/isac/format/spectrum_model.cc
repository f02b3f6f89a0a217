/*
 * Describes a spectrum's power by a few symbols and rebuilds its envelope from them. Fitting goes
 * from powers to correlations, reflections and a gain, each replaced by the index of its cell. The
 * way back goes from symbols to a polynomial, its inverse power in each cell, and the square roots
 * of those. Writer and reader both derive the envelope from the symbols, not from the unrounded
 * fit, so changing a shift or a rounding here changes the format.
 */
#include "codecs/isac/format/spectrum_model.h"

#include <algorithm>
#include <cstdlib>

#include "codecs/isac/format/tables.h"
#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace isac {
namespace {

using spl::WrapAdd;
using spl::WrapMul;
using spl::WrapShl;
using spl::WrapSub;

constexpr int kHalf = kEnvelopeLength / 2;
constexpr int kMaxRootSteps = 11;

using Correlations = std::array<int32_t, kArOrder + 1>;
using PolynomialQ12 = std::array<int16_t, kArOrder + 1>;

int32_t RoundedProduct(int32_t a, int32_t b, int shift) {
  // Needs a shift of at least 1. For 3 * 5 shifted by 2 it gives (15 + 2) >> 2 = 4.
  return WrapAdd(WrapMul(a, b), 1 << (shift - 1)) >> shift;
}

// Walks from a likely cell to the one that holds the value, so the last boundary must be no less
// than the largest value. A value on a boundary stays in the cell nearer the start: from cell 5 of
// the reflections, 4663 stays in 5 and 5000 goes to 6.
int FindCell(int32_t value, const int32_t* boundaries, int cell) {
  while (value > boundaries[cell + 1]) ++cell;
  while (cell > 0 && value < boundaries[cell]) --cell;
  return cell;
}

// The cosines of odd lags are opposite at mirrored frequencies, those of even lags equal.
Correlations CorrelationsOf(const Powers& powers) {
  std::array<int32_t, kHalf> sums, differences;
  // The 2 keeps the correlation at lag 0 above zero when the spectrum is silent.
  Correlations r = {2};
  for (int n = 0; n < kHalf; ++n) {
    const uint32_t mirrored = powers[kEnvelopeLength - 1 - n];
    sums[n] = static_cast<int32_t>(powers[n] + mirrored + 16) >> 5;
    // The subtraction wraps in unsigned arithmetic and the cast restores its sign before the
    // shift. Powers of 64 and 128 give -48, shifted to -2.
    differences[n] = static_cast<int32_t>(powers[n] - mirrored + 16) >> 5;
    r[0] = WrapAdd(r[0], sums[n]);
  }
  for (int lag = 1; lag <= kArOrder; ++lag) {
    const auto& folded = lag % 2 == 0 ? sums : differences;
    for (int n = 0; n < kHalf; ++n) r[lag] += RoundedProduct(VrtcIsac_kCos[lag - 1][n], folded[n], 9);
  }
  return r;
}

PolynomialQ12 PolynomialOf(const ModelSymbols& model) {
  std::array<int16_t, kArOrder> reflections;
  for (int k = 0; k < kArOrder; ++k) reflections[k] = VrtcIsac_kQArRcLevelsPtr[k][model.reflections[k]];
  PolynomialQ12 a;
  VrtcSpl_ReflCoefToLpc(reflections.data(), kArOrder, a.data());
  return a;
}

// Sums a[j] * r[|j - n|] * a[n] over all pairs. The shifts by 9 and 3 remove 12 of the 24 fraction
// bits that two Q12 coefficients bring.
int32_t ResidualEnergy(const PolynomialQ12& a, const Correlations& r) {
  int32_t energy = 0;
  for (int j = 0; j <= kArOrder; ++j) {
    for (int n = 0; n <= kArOrder; ++n) {
      energy = WrapAdd(energy, RoundedProduct(a[j], RoundedProduct(r[std::abs(j - n)], a[n], 9), 3));
    }
  }
  return energy;
}

// Returns the correlations of the polynomial with itself, times the gain.
Correlations ScaledCorrelations(const PolynomialQ12& a, int32_t gain) {
  Correlations r = {};
  for (int lag = 0; lag <= kArOrder; ++lag) {
    for (int n = lag; n <= kArOrder; ++n) r[lag] = WrapAdd(r[lag], a[n - lag] * a[n]);
  }
  // Multiplying by 65/64 lifts lag 0 by about 1.6 percent. The net shift is 16 here and 15 for the
  // other lags, which doubles those, as each stands for a positive and a negative lag.
  r[0] = RoundedProduct(gain, RoundedProduct(r[0] >> 6, 65, 16), 9);
  // Large gains give up three bits before the product, to leave it room, and the final shift is
  // three less, so the scale is the same. The two levels above 400000 are multiples of 8 and lose
  // nothing.
  const int gain_shift = gain > 400000 ? 3 : 0;
  for (int lag = 1; lag <= kArOrder; ++lag) {
    r[lag] = RoundedProduct(gain >> gain_shift, WrapAdd(r[lag], 16384) >> 15, 9 - gain_shift);
  }
  return r;
}

}  // namespace

ModelSymbols FitModel(const Powers& powers, GainRule gain_rule) {
  Correlations r = CorrelationsOf(powers);
  // Leaves r[0] with 13 significant bits: 1000000 has a norm of 11, so the shift is -7 and the
  // result 7812.
  const int shift = spl::NormShift32(r[0]) - 18;
  for (int32_t& value : r) value = spl::ShiftRight(value, -shift);

  std::array<int16_t, kArOrder> reflections;
  VrtcSpl_AutoCorrToReflCoef(r.data(), kArOrder, reflections.data());
  ModelSymbols model;
  for (int k = 0; k < kArOrder; ++k) {
    model.reflections[k] = FindCell(reflections[k], VrtcIsac_kQArBoundaryLevels, kArRcInitIndex[k]);
  }
  // The reflections must already be set, because the residual is that of the rounded polynomial.
  // The gain thus makes up for their rounding.
  const int32_t gain = gain_rule(ResidualEnergy(PolynomialOf(model), r), shift);
  model.gain = FindCell(gain, VrtcIsac_kQGain2BoundaryLevels, kGain2InitIndex);
  return model;
}

int WriteReflections(const ModelSymbols& model, IsacBitStream& stream) {
  return VrtcIsac_EncHistMulti(stream, model.reflections, VrtcIsac_kQArRcCdfPtr);
}

int ReadReflections(IsacBitStream& stream, ModelSymbols& model) {
  return VrtcIsac_DecHistOneStepMulti(model.reflections, stream, VrtcIsac_kQArRcCdfPtr, kArRcInitIndex);
}

int WriteModelGain(const ModelSymbols& model, IsacBitStream& stream) {
  return VrtcIsac_EncHistMulti(stream, {&model.gain, 1}, VrtcIsac_kQGainCdf_ptr);
}

int ReadModelGain(IsacBitStream& stream, ModelSymbols& model) {
  return VrtcIsac_DecHistOneStepMulti({&model.gain, 1}, stream, VrtcIsac_kQGainCdf_ptr, &kGain2InitIndex);
}

int WriteModel(const ModelSymbols& model, IsacBitStream& stream) {
  WriteReflections(model, stream);
  return WriteModelGain(model, stream);  // a stream that is full stays so
}

int ReadModel(IsacBitStream& stream, ModelSymbols& model) {
  const int length = ReadReflections(stream, model);
  return length < 0 ? length : ReadModelGain(stream, model);
}

InversePowers FindInvArSpec(const ModelSymbols& model) {
  const Correlations r = ScaledCorrelations(PolynomialOf(model), VrtcIsac_kQGain2Levels[model.gain]);
  // A cosine in Q9 takes up to nine bits, so the odd lags are shifted down until r[1], or r[2] if
  // that is 0, has nine to spare. The shift is undone after the sum.
  const int shift = std::max(0, 9 - spl::NormShift32(r[1] != 0 ? r[1] : r[2]));
  InversePowers result;
  for (int n = 0; n < kHalf; ++n) {
    int32_t even = WrapShl(r[0], 7);
    int32_t odd = 0;
    // Takes an odd lag and the even one after it, so an odd kArOrder would lose its last lag.
    for (int lag = 1; lag < kArOrder; lag += 2) {
      odd = WrapAdd(odd, RoundedProduct(VrtcIsac_kCos[lag - 1][n], r[lag] >> shift, 2));
      even = WrapAdd(even, RoundedProduct(VrtcIsac_kCos[lag][n], r[lag + 1], 2));
    }
    result[n] = WrapAdd(even, WrapShl(odd, shift));
    result[kEnvelopeLength - 1 - n] = WrapSub(even, WrapShl(odd, shift));
  }
  return result;
}

// Finds each root by Newton's steps, from the root before. They may end between two neighbours, so their
// number matters.
Envelope EnvelopeOf(const InversePowers& inverse_powers) {
  Envelope envelope;
  // Starts near the root: 1000000 has 20 bits, which gives 1024, and one step reaches 1000.
  uint32_t root = 1u << (spl::BitSize(inverse_powers[0]) / 2);
  for (int m = 0; m < kEnvelopeLength; ++m) {
    const uint32_t square = spl::AbsSat32(inverse_powers[m]);
    // The floor of 1 keeps the next division from dividing by zero when the square is 0.
    const auto step = [&] { return std::max((square / root + root) >> 1, 1u); };
    uint32_t next = step();
    for (int i = 0; i < kMaxRootSteps && next != root; ++i) {
      root = next;
      next = step();
    }
    envelope[m] = std::max<uint16_t>(static_cast<uint16_t>(next), 1);
  }
  return envelope;
}

}  // namespace isac
