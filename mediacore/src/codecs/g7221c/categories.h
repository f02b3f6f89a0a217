// How the bits of a frame are shared out among its regions. Both ends work it out from the regions' powers.
//
// A frame is the powers, 5 control bits, the vectors of each region with their signs, and ones to its end.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/g7221c/tables.h"

namespace g7221c {

constexpr int kRegionLength = 20;  // coefficients: 500 Hz
constexpr int kMaxRegions = 28;
constexpr int kRegions7kHz = 14;
constexpr int kFirstPowerBits = 6;
constexpr int kControlBits = 5;
constexpr int kMaxControl = (1 << kControlBits) - 1;

using PerRegion = std::array<int, kMaxRegions>;

// 32 ways to code a frame, around the one that is expected to fit. The control bits say which.
struct Categorisation {
  PerRegion categories{};  // at control 0
  // The region that goes to the next coarser category with each further step of the control.
  std::array<uint8_t, kMaxControl> steps{};
};

// `bits` are those left for the vectors.
Categorisation categorize(std::span<const int> powers, int bits);

PerRegion rate_adjust_categories(const Categorisation& categorisation, int control);

}  // namespace g7221c
