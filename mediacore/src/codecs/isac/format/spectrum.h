// The last field of a frame: its transform, quantised with a dither that both ends draw from the coder's
// state.
#pragma once

#include <array>
#include <cstdint>

#include "codecs/isac/format/spectrum_model.h"

namespace isac {

enum class Band { kLower, kUpper12, kUpper16 };

inline Band UpperBand(int bandwidth_khz) { return bandwidth_khz == 12 ? Band::kUpper12 : Band::kUpper16; }

using Dither = std::array<int16_t, 2 * kBandLength>;

// The stronger the pitch, the less dither. `pitch_gain` is the frame's average, in Q12.
Dither GenerateDitherQ7Lb(uint32_t seed, int pitch_gain);

// Returns 0 or -kStreamFull. The upper bands have no use for `pitch_gain`.
int WriteSpectrum(const Spectrum& spectrum, Band band, int pitch_gain, GainRule gain_rule,
                  IsacBitStream& stream);
// Returns the length so far or -kBadSpectrum. The lower band comes back weaker where it is mostly dither.
int ReadSpectrum(IsacBitStream& stream, Band band, int pitch_gain, Spectrum& spectrum);

}  // namespace isac
