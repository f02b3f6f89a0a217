// What the stages of the fixed-point codec hand each other.
#pragma once

#include <array>
#include <cstdint>

#include "codecs/isac/format/fields.h"
#include "codecs/isac/format/logistic_model.h"
#include "codecs/isac/format/spectrum.h"

namespace isacfix {

using namespace isac;

using HalfBand = std::array<int16_t, kBandLength>;
using WideHalfBand = std::array<int32_t, kBandLength>;
using HalfBandAhead = std::array<int16_t, kBandLength + kLookahead>;

using PitchLagsQ7 = std::array<int16_t, kPitchSubframes>;

struct Pitch {
  PitchLagsQ7 lags;
  PitchGainsQ12 gains;
};

enum Half { kLow = 0, kHigh = 1 };

using ReflectionsQ15 = std::array<int16_t, kShapeCount>;  // for each subframe 12 low and 6 high
using GainsQ17 = std::array<int32_t, kGainCount>;         // low and high in turns

constexpr int OrderOf(Half half) { return half == kLow ? kLowOrder : kHighOrder; }
constexpr int ShapeStart(int subframe, Half half) { return subframe * kShapeOrder + half * kLowOrder; }

// The perceptual filters of a frame.
struct Filters {
  ReflectionsQ15 reflections = {};
  GainsQ17 gains = {};
};

}  // namespace isacfix
