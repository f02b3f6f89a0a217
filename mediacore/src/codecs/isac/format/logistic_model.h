// The cumulative distribution of the spectrum's values: 50 straight pieces from -10 to 10.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace isac {

// 10 in Q15.
inline constexpr int32_t kLogisticReachQ15 = 327680;

// A piece is 0.4 wide, 13107.2 in Q15. The division rounds down: edge 26 is 340787 - 327680 =
// 13107.
inline constexpr auto kHistEdgesQ15 = [] {
  std::array<int32_t, 51> edges;
  for (int i = 0; i < 51; ++i) edges[i] = 65536 * i / 5 - kLogisticReachQ15;
  return edges;
}();
// The rise per 1.0 of argument: slope 5 over 0.4 adds the 2 between neighbours in kCdfQ16. The
// last slope serves only an argument at the upper reach.
inline constexpr std::array<int32_t, 51> kCdfSlopeQ0 = {
    5,   5,   5,    5,    5,    5,     5,     5,     5,     5,     5,     5,    13,   23,   47,  87,  154,
    315, 700, 1088, 2471, 6064, 14221, 21463, 36634, 36924, 19750, 13270, 5806, 2312, 1095, 660, 316, 145,
    86,  41,  32,   5,    5,    5,     5,     5,     5,     5,     5,     5,    5,    5,    5,   2,   0};
inline constexpr std::array<int32_t, 51> kCdfQ16 = {
    0,     2,     4,     6,     8,     10,    12,    14,    16,    18,    20,    22,    24,
    29,    38,    57,    92,    153,   279,   559,   994,   1983,  4408,  10097, 18682, 33336,
    48105, 56005, 61313, 63636, 64560, 64998, 65262, 65389, 65447, 65481, 65497, 65510, 65512,
    65514, 65516, 65518, 65520, 65522, 65524, 65526, 65528, 65530, 65532, 65534, 65535};

// The argument is in Q15, the result in Q16.
inline uint32_t Logistic(int64_t argument) {
  // Limited while still 64 bits wide; this also keeps `piece` within 0 to 50.
  const auto x = static_cast<int32_t>(std::clamp<int64_t>(argument, -kLogisticReachQ15, kLogisticReachQ15));
  const int piece = ((x + kLogisticReachQ15) * 5) >> 16;
  // For 16384, which is 0.5, the piece is 26 and the result 48105 + (3277 * 19750 >> 15) = 50080.
  return kCdfQ16[piece] + (((x - kHistEdgesQ15[piece]) * kCdfSlopeQ0[piece]) >> 15);
}

}  // namespace isac
