/*
 * Turns the filters' reflection coefficients and gains into symbols for the bit stream and back.
 * Shapes go through log area ratios and gains through natural logarithms; both lose their means,
 * pass one transform within each subframe and one across the subframes, and are rounded to levels.
 * The encoder then rebuilds its filters from the symbols with the decoder's own code, so both
 * sides get the same values. The scale of each step follows from the one before, so no shift can
 * be changed alone.
 */
#include "codecs/isac/fixed/lpc_coding.h"

#include <cstdlib>

#include "codecs/isac/fixed/arithmetic.h"

namespace isacfix {
namespace {

using ShapeQ17 = std::array<int32_t, kShapeCount>;

constexpr int kLogOfQ17 = 3017;  // ln(2^17) in Q8

// Strides are for row, column and term. The sum runs along one subframe's values; forward reads
// matrix[k + n * width], the inverse matrix[k * width + n], which is the transpose. Across does
// the same down the subframes for one coefficient.
constexpr ProductLayout Within(int width, bool inverse) {
  return {width, width, inverse ? Strides{0, width, 1} : Strides{0, 1, width}, {width, 0, 1}};
}
constexpr Strides AcrossStrides(bool inverse) {
  return inverse ? Strides{1, 0, kSubframes} : Strides{kSubframes, 0, 1};
}
constexpr ProductLayout Across(int width, bool inverse) {
  return {width, kSubframes, AcrossStrides(inverse), {0, 1, width}};
}

bool IsLow(int coefficient) { return coefficient % kShapeOrder < kLowOrder; }

// Both directions are four straight pieces.
int32_t Rc2LarFix(int16_t rc) {
  // Q15 in, Q17 out, approximating ln((1 + r) / (1 - r)). 24956, about 0.76, gives 262136, close
  // to 2.0; the first piece would give 262135 there, so the curve doesn't jump where the pieces
  // meet.
  const auto of_magnitude = [](int32_t x) {
    if (x < 24956) return (x * 21512) >> 11;
    if (x < 30000) return -465024 + ((x * 29837) >> 10);
    if (x < 32500) return -3324784 + ((x * 31863) >> 8);
    return -88546020 + ((x * 21973) >> 3);
  };
  // Negation happens in int, so even -32768 has a magnitude and gets a finite result.
  return rc > 0 ? of_magnitude(rc) : -of_magnitude(-rc);
}

int16_t Lar2RcFix(int32_t lar) {
  // Here x is in Q11: a ratio of 2.0 arrives as 4096 and gives 24957, or 0.76 in Q15.
  const auto of_magnitude = [](int32_t x) {
    if (x < 4097) return (x * 24957) >> 12;
    if (x < 6393) return (x * 17993 + 130738688) >> 13;
    if (x < 11255) return (x * 16850 + 875329820) >> 15;
    return (((x * 24433) >> 16) + 515804) >> 4;
  };
  // From 22700 on, the last piece would pass 1.
  const int32_t rc = of_magnitude(std::min(std::abs((lar + 32) >> 6), 22700));
  return static_cast<int16_t>(lar > 0 ? rc : -rc);
}

// The natural logarithm in Q8, and from there back to Q17.
int32_t CalcLogN(int32_t x) { return ((Log2Q8(x) * 22713) >> 15) + 11; }

// The Q8 logarithm is turned to base 2, whose fraction makes a straight-line mantissa and whose
// whole part sets the shift. 0 gives 256 << 9, which is 1.0 in Q17; 256 gives 369 << 10 = 377856,
// about 2.88 for e. Large inputs saturate, and from a base-2 logarithm of -15 downwards the result
// is 0.
int32_t CalcExpN(int32_t x) {
  const int32_t log2 = (x * 23637) >> 14;
  if (x >= 0) return spl::Sat32(int64_t{(log2 & 255) + 256} << std::min(9 + (log2 >> 8), 31));
  return ((32768 >> std::min(1 + (-log2 >> 8), 16)) * (511 - (-log2 & 255))) >> 6;
}

// One matrix acts on rows and the other on columns, so their order matters only for rounding and
// the inverse can keep it. The shift of 1 makes up for Q15 weights in a product that drops 16
// bits, so Q17 stays Q17.
ShapeQ17 ShapeKlt(const ShapeQ17& values, bool inverse) {
  ShapeQ17 within, across;
  VoctaRtcIsacfix_MatrixProduct1(VrtcIsac_kKltT1Shape, values.data(), within.data(),
                                 Within(kShapeOrder, inverse), 1);
  VoctaRtcIsacfix_MatrixProduct1(VrtcIsac_kKltT2Shape, within.data(), across.data(),
                                 Across(kShapeOrder, inverse), 1);
  return across;
}

template <size_t kCount>
std::array<int, kCount> Quantise(const std::array<int32_t, kCount>& q17, const KltQuantiser& quantiser) {
  std::array<int, kCount> symbols;
  // Rounds to the nearest whole number, halves upwards: 1.5 becomes 2 and -1.5 becomes -1.
  for (size_t k = 0; k < kCount; ++k) symbols[k] = quantiser.Symbol(k, (q17[k] + 65536) >> 17);
  return symbols;
}

int32_t CodeLength(std::span<const int> symbols, const KltQuantiser& quantiser, const uint16_t* lengths_q11) {
  int32_t sum = 0;
  for (size_t k = 0; k < symbols.size(); ++k) sum += lengths_q11[quantiser.Level(k, symbols[k])];
  return sum;
}

ShapeSymbols QuantiseShape(const ReflectionsQ15& reflections) {
  ShapeQ17 scaled;
  for (int k = 0; k < kShapeCount; ++k) {
    const int32_t lar = Rc2LarFix(reflections[k]) - VrtcIsac_kLpcMeansShape[k];
    // The factors are 2.1 and 0.45.
    scaled[k] =
        IsLow(k) ? Mul16x32(17203, lar * 8) : static_cast<int32_t>((int64_t{lar} * 14746 + 16384) >> 15);
  }
  return Quantise(ShapeKlt(scaled, false), kShapeQuantiser);
}

ReflectionsQ15 Lar2polyFix(const ShapeSymbols& symbols) {
  ShapeQ17 levels;
  for (int k = 0; k < kShapeCount; ++k)
    levels[k] = VrtcIsac_kQKltLevelsShape[kShapeQuantiser.Level(k, symbols[k])] * 128;
  const ShapeQ17 scaled = ShapeKlt(levels, true);
  ReflectionsQ15 reflections;
  for (int k = 0; k < kShapeCount; ++k) {
    // Undoes the encoder's factors: 31208 / 65536 is 1 / 2.1, and 18204 * 8 / 65536 is 1 / 0.45.
    const int32_t lar = IsLow(k) ? Mul16x32(31208, scaled[k]) : Mul16x32(18204, scaled[k]) * 8;
    reflections[k] = Lar2RcFix(lar + VrtcIsac_kLpcMeansShape[k]);
  }
  return reflections;
}

GainsQ17 GainsOf(const GainSymbols& symbols) {
  GainsQ17 levels, within_q21;
  for (int k = 0; k < kGainCount; ++k)
    levels[k] = VrtcIsac_kQKltLevelsGain[kGainQuantiser.Level(k, symbols[k])];
  // Q17 levels times Q15 weights, shifted up by 5 and down by 16, give Q21.
  VoctaRtcIsacfix_MatrixProduct1(VrtcIsac_kKltT1Gain, levels.data(), within_q21.data(), Within(2, true), 5);
  GainsQ17 gains = VoctaRtcIsacfix_MatrixProduct2(VrtcIsac_kKltT2Gain, AcrossStrides(true), within_q21);
  // Shifting Q17 by 11 leaves Q6 of four times the logarithm, which is Q8 of the logarithm itself.
  for (int k = 0; k < kGainCount; ++k) gains[k] = CalcExpN((gains[k] >> 11) + VrtcIsac_kLpcMeansGain[k]);
  return gains;
}

Filters VrtcIsacfix_DecodeLpcCoef(const ShapeSymbols& shape, const GainSymbols& gains) {
  return {Lar2polyFix(shape), GainsOf(gains)};
}

}  // namespace

// out must not overlap values, since later sums still read them. Both the shift and the sum wrap
// on overflow.
void VrtcIsacfix_MatrixProduct1C(const int16_t* matrix, const int32_t* values, int32_t* out,
                                 const ProductLayout& layout, int shift) {
  for (int j = 0; j < kSubframes; ++j) {
    for (int k = 0; k < layout.width; ++k) {
      const int16_t* weights = matrix + j * layout.matrix.row + k * layout.matrix.column;
      const int32_t* terms = values + j * layout.values.row + k * layout.values.column;
      int32_t sum = 0;
      for (int n = 0; n < layout.terms; ++n) {
        sum = spl::WrapAdd(sum, Mul16x32(weights[n * layout.matrix.term],
                                         spl::WrapShl(terms[n * layout.values.term], shift)));
      }
      *out++ = sum;
    }
  }
}

GainsQ17 VrtcIsacfix_MatrixProduct2C(const int16_t* matrix, const Strides& strides, const GainsQ17& pairs) {
  GainsQ17 out;
  VrtcIsacfix_MatrixProduct1C(matrix, pairs.data(), out.data(), {2, kSubframes, strides, {0, 1, 2}}, 0);
  // Q15 times Q21 less 16 bits is Q20; 3 bits more make it Q17.
  for (int32_t& sum : out) sum >>= 3;
  return out;
}

GainSymbols VrtcIsacfix_TranscodeLpcCoef(const GainsQ17& gains) {
  // The logarithms in Q8 are four times themselves in Q6.
  const auto logarithm = [&](int k) { return CalcLogN(gains[k]) - kLogOfQ17 - VrtcIsac_kLpcMeansGain[k]; };
  GainsQ17 within_q21;
  for (int k = 0; k < kGainCount; k += 2) {
    for (const Half half : {kLow, kHigh}) {
      // The same sum as Within(2, false) describes, but with full products: Q15 times Q6 is Q21
      // with no bits dropped.
      within_q21[k + half] =
          VrtcIsac_kKltT1Gain[half] * logarithm(k) + VrtcIsac_kKltT1Gain[2 + half] * logarithm(k + 1);
    }
  }
  return Quantise(VoctaRtcIsacfix_MatrixProduct2(VrtcIsac_kKltT2Gain, AcrossStrides(false), within_q21),
                  kGainQuantiser);
}

int VrtcIsacfix_EstCodeLpcGain(const GainsQ17& gains, IsacBitStream& stream, FrameSymbols& symbols) {
  symbols.gains = VrtcIsacfix_TranscodeLpcCoef(gains);
  return WriteLpcGains(symbols.gains, stream);
}

int VrtcIsacfix_EncodeLpc(Filters& filters, IsacBitStream& stream, FrameSymbols& symbols, CodedLpc& coded) {
  symbols.shape = QuantiseShape(filters.reflections);
  if (const int status = WriteLpcShape(symbols.shape, stream); status < 0) return status;
  // Taken between shape and gains, so that the gains can be written again from here without the
  // shape.
  coded.before_gains = stream;
  const int status = VrtcIsacfix_EstCodeLpcGain(filters.gains, stream, symbols);
  coded.bits_q11 = CodeLength(symbols.shape, kShapeQuantiser, VrtcIsacfix_kCodeLenShapeQ11) +
                   CodeLength(symbols.gains, kGainQuantiser, VrtcIsacfix_kCodeLenGainQ11);
  // The caller's unquantised filters are overwritten here, even when writing the gains has failed.
  filters = VrtcIsacfix_DecodeLpcCoef(symbols.shape, symbols.gains);
  return status;
}

int VrtcIsacfix_DecodeLpc(IsacBitStream& stream, Filters& filters) {
  ShapeSymbols shape;
  GainSymbols gains;
  const int length = ReadLpc(stream, shape, gains);
  // On an error the caller's filters stay as they were.
  if (length >= 0) filters = VrtcIsacfix_DecodeLpcCoef(shape, gains);
  return length;
}

}  // namespace isacfix
