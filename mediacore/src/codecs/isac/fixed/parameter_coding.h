// Conversions between pitch or spectrum and their symbols. Coding replaces the pitch by what the decoder will
// have. It returns 0 and decoding the length so far; a negative result is a negated error. The lags come
// after the gains, and depend on them.
#pragma once

#include "codecs/isac/fixed/signal/records.h"

namespace isacfix {

int VrtcIsacfix_EncodePitchGain(Pitch& pitch, IsacBitStream& stream, FrameSymbols& symbols);
int VrtcIsacfix_DecodePitchGain(IsacBitStream& stream, Pitch& pitch);
int VrtcIsacfix_EncodePitchLag(Pitch& pitch, IsacBitStream& stream, FrameSymbols& symbols);
int VrtcIsacfix_DecodePitchLag(IsacBitStream& stream, Pitch& pitch);

int VrtcIsacfix_EncodeSpec(const Spectrum& spectrum, IsacBitStream& stream, int pitch_gain_q12);
int VrtcIsacfix_DecodeSpec(IsacBitStream& stream, Spectrum& spectrum, int pitch_gain_q12);

}  // namespace isacfix
