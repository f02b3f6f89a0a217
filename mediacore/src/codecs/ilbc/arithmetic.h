// Short forms of the signal processing library's routines, on spans.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "codecs/ilbc/records.h"
#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace ilbc {

using Samples = std::span<int16_t>;
using ConstSamples = std::span<const int16_t>;

inline int16_t Length(ConstSamples samples) { return static_cast<int16_t>(samples.size()); }

inline int Largest(ConstSamples samples) {
  return VoctaRtcSpl_MaxAbsValueW16(samples.data(), Length(samples));
}

// The right shift that leaves `value` at most so many bits.
inline int ShiftToFit(int32_t value, int bits) { return std::max(0, spl::BitSize(value) - bits); }
inline int ShiftForSquares(int largest, int bits) { return ShiftToFit(largest * largest, bits); }

// Each product is shifted right before it is added.
inline int32_t Dot(ConstSamples a, const int16_t* b, int shift) {
  return VrtcSpl_DotProductWithScale(a.data(), b, Length(a), shift);
}
inline int32_t Energy(ConstSamples samples, int shift) { return Dot(samples, samples.data(), shift); }

// The products of `target` with `count` segments, from `first` on in steps of `step`.
inline void Correlate(ConstSamples target, const int16_t* first, int step, int shift,
                      std::span<int32_t> result) {
  VoctaRtcSpl_CrossCorrelation(result.data(), target.data(), first, Length(target),
                               static_cast<int>(result.size()), shift, step);
}

// Returns the first index if several values are the largest.
inline int IndexOfMax(std::span<const int32_t> values) {
  return VrtcSpl_MaxIndexW32(values.data(), static_cast<int>(values.size()));
}

// Filters by 1 / A(z) in place. The ten values before the samples are the filter's memory.
inline void AllPole(const Filter& a, Samples samples) {
  VrtcSpl_FilterARFastQ12(samples.data(), samples.data(), a.data(), kOrder + 1, Length(samples));
}

// Room for a filter's memory, and samples after it.
template <int kLength>
struct WithMemory {
  Samples first(int count) { return std::span(all).subspan(kOrder, count); }
  std::array<int16_t, kOrder + kLength> all{};
};

// Whether a * 2^a_shift is more than b * 2^b_shift; neither is negative.
inline bool Exceeds(int32_t a, int a_shift, int32_t b, int b_shift) {
  const int difference = std::clamp(a_shift - b_shift, -31, 31);
  return difference >= 0 ? a > b >> difference : a >> -difference > b;
}

}  // namespace ilbc
