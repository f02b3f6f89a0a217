#pragma once

#include <algorithm>

#include "codecs/isac/format/range_coder.h"

namespace isac {

inline constexpr int kLimitPasses = 5;

// What a frame's gains and spectrum are multiplied by when they took `spent` bytes, or filled the stream, and
// have only `spare`. Each pass aims lower.
inline double LimitScale(int pass, int spare, int spent, int status) {
  const double ratio =
      status == -kStreamFull ? 0.5 * spare / kMaxPayloadBytes : 1.0 * spare / std::max(spent, 1);
  return std::max(ratio, 0.0) * (1 - 0.9 * pass / kLimitPasses);
}

}  // namespace isac
