// Conversions between filters, line spectral frequencies and their indices.
#pragma once

#include <span>

#include "codecs/ilbc/records.h"

namespace ilbc {

// Returns the mean frequencies where it can't find all ten.
Lsf VrtcIlbcfix_Poly2Lsf(const Filter& a);
Filter VrtcIlbcfix_Lsf2Poly(const Lsf& lsf);

// Each set has three indices.
void VrtcIlbcfix_SimpleLsfQ(std::span<const Lsf> sets, std::span<int16_t> indices);
LsfSets VrtcIlbcfix_SimpleLsfDeQ(std::span<const int16_t> indices, int set_count);

// Parts frequencies that are closer than 50 Hz.
void VrtcIlbcfix_LsfCheck(std::span<Lsf> sets);

// The filter between two sets, the same at both ends. `weight` is that of `older`, in Q14.
Filter VrtcIlbcfix_LspInterpolate2PolyDec(const Lsf& older, const Lsf& newer, int weight);
inline constexpr auto& VrtcIlbcfix_LsfInterpolate2PloyEnc = VrtcIlbcfix_LspInterpolate2PolyDec;

// The filters of a frame's subframes, on the way from `previous` through its sets. `previous` becomes the
// last set.
Filters InterpolateFilters(const Mode& mode, const LsfSets& sets, Lsf& previous);

// The synthesis filters as both ends make them from a frame's indices.
Filters VrtcIlbcfix_DecoderInterpolateLsp(const Mode& mode, std::span<const int16_t> indices, Lsf& previous);

}  // namespace ilbc
