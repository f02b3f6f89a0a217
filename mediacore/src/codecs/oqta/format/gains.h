#pragma once

#include <cstdint>
#include <span>

#include "codecs/oqta/limits.h"

namespace oqta {

inline constexpr int kGainLevels = 64;  // about 1.3 dB each
inline constexpr int kMinGainDelta = -4;
inline constexpr int kMaxGainDelta = 40;

// Quantises the gains of a frame in steps of the previous one. Each index is the step less kMinGainDelta; the
// first one of a frame that isn't `conditional` is the level itself. `previous` is the last level and moves
// on.
void OQTA_gains_quant(std::span<int, kSubframes> indices, std::span<int32_t, kSubframes> gains_Q16,
                      int& previous, bool conditional);
void OQTA_gains_dequant(std::span<int32_t, kSubframes> gains_Q16, std::span<const int, kSubframes> indices,
                        int& previous, bool conditional);

}  // namespace oqta
