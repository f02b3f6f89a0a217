// Small helpers of the stages that work in floating point.
#pragma once

#include <pmmintrin.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>

#include "common_audio/vec8.h"

namespace VoctaRTC {

// While it lives, this thread takes numbers below 1e-38 for 0. Powers that decay in silence get there, and
// the processor would need a hundred times as long for each of them.
class FlushTinyFloats {
 public:
  FlushTinyFloats() { _mm_setcsr(previous_ | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON); }
  ~FlushTinyFloats() { _mm_setcsr(previous_); }
  FlushTinyFloats(const FlushTinyFloats&) = delete;
  FlushTinyFloats& operator=(const FlushTinyFloats&) = delete;

 private:
  const unsigned previous_ = _mm_getcsr();
};

// Adds in any order, so that several are added at once.
VRTC_INLINE float Sum(std::span<const float> values) {
#pragma clang fp reassociate(on)
  float sum = 0;
  for (const float value : values) sum += value;
  return sum;
}

inline float Mean(std::span<const float> values) { return Sum(values) / static_cast<float>(values.size()); }

// Rounds toward zero, and saturates. What is no number becomes the lowest sample.
inline int16_t TruncateToS16(float value) {
  return static_cast<int16_t>(std::max(-32768.0f, std::min(value, 32767.0f)));
}

// 10 log10 of the root of a power; silence is -50 dB.
inline float AmplitudeDb(float power) { return 5 * std::log10(std::max(1e-10f, power)); }

}  // namespace VoctaRTC
