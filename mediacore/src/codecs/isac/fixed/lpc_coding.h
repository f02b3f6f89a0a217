// Conversions between the perceptual filters and their symbols. Coding returns 0 and decoding the length so
// far; a negative result is a negated error.
#pragma once

#include "codecs/isac/fixed/signal/records.h"

namespace isacfix {

// Where a factor of a matrix product lies, from the row and the column of the result and the number of the
// term.
struct Strides {
  int row;
  int column;
  int term;
};

struct ProductLayout {
  int width;  // of the result's six rows
  int terms;
  Strides matrix;
  Strides values;
};

// Sums of (matrix x (value << shift)) >> 16, with the matrix in Q15.
void VrtcIsacfix_MatrixProduct1C(const int16_t* matrix, const int32_t* values, int32_t* out,
                                 const ProductLayout& layout, int shift);
// The same across six pairs, without a shift before and with one of 3 to the right after.
GainsQ17 VrtcIsacfix_MatrixProduct2C(const int16_t* matrix, const Strides& strides, const GainsQ17& pairs);

inline constinit auto* VoctaRtcIsacfix_MatrixProduct1 = &VrtcIsacfix_MatrixProduct1C;
inline constinit auto* VoctaRtcIsacfix_MatrixProduct2 = &VrtcIsacfix_MatrixProduct2C;

struct CodedLpc {
  IsacBitStream before_gains;
  int32_t bits_q11 = 0;  // an estimate of the field's size
};

// Replaces the filters by what the decoder will have.
int VrtcIsacfix_EncodeLpc(Filters& filters, IsacBitStream& stream, FrameSymbols& symbols, CodedLpc& coded);
int VrtcIsacfix_EstCodeLpcGain(const GainsQ17& gains, IsacBitStream& stream, FrameSymbols& symbols);
// Only quantises, and writes nothing.
GainSymbols VrtcIsacfix_TranscodeLpcCoef(const GainsQ17& gains);

int VrtcIsacfix_DecodeLpc(IsacBitStream& stream, Filters& filters);

}  // namespace isacfix
