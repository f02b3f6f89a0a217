/*
 * Maps gains to levels on a logarithmic scale and back. Quantising and dequantising rebuild a gain
 * through the same function, so both sides agree as long as their `previous` starts out equal.
 */
#include "codecs/oqta/format/gains.h"

#include <algorithm>

#include "codecs/oqta/signal/fixed_point.h"
#include "codecs/oqta/signal/numeric.h"

namespace oqta {
namespace {

constexpr int32_t kLowestGain_Q7 = 2176;

// A level is 1774673 / 65536, about 27 in Q7, of log2. Steps can carry `previous` past the last
// level; the cap, just under 31 * 128, keeps the gain within 32 bits.
int32_t GainOfLevel(int level) {
  return OQTA_log2lin(std::min(mulwb(1774673, level) + kLowestGain_Q7, 3967));
}

}  // namespace

void OQTA_gains_quant(std::span<int, kSubframes> indices, std::span<int32_t, kSubframes> gains_Q16,
                      int& previous, bool conditional) {
  for (int k = 0; k < kSubframes; ++k) {
    int level = mulwb(2420, OQTA_lin2log(std::max(gains_Q16[k], 1)) - kLowestGain_Q7);
    // Rounds towards the previous gain, which keeps the index from flickering.
    if (level < previous) ++level;
    if (k == 0 && !conditional) {
      level = std::max(std::clamp(level, 0, kGainLevels - 1), previous + kMinGainDelta);
      previous = indices[k] = level;
    } else {
      const int delta = std::clamp(level - previous, kMinGainDelta, kMaxGainDelta);
      // A step of -4 becomes index 0, no change 4 and the largest step 44.
      indices[k] = delta - kMinGainDelta;
      previous += delta;
    }
    gains_Q16[k] = GainOfLevel(previous);
  }
}

void OQTA_gains_dequant(std::span<int32_t, kSubframes> gains_Q16, std::span<const int, kSubframes> indices,
                        int& previous, bool conditional) {
  for (int k = 0; k < kSubframes; ++k) {
    previous = k == 0 && !conditional ? indices[k] : previous + indices[k] + kMinGainDelta;
    gains_Q16[k] = GainOfLevel(previous);
  }
}

}  // namespace oqta
