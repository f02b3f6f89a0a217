#pragma once

#include <cstring>

// The vectors below only pass between functions that are always inlined, so it doesn't matter how a call
// would hand them over.
#pragma clang diagnostic ignored "-Wpsabi"

// This is for vector code that is written once and compiled twice: inline functions do the work, and two
// plain ones call them, of which one has the attribute [[gnu::target("avx2,fma")]]. HasAvx2 tells which of
// the two to take.
#define VRTC_INLINE [[gnu::always_inline]] inline

namespace VoctaRTC {

// Eight floats. Where the processor lacks such registers, the compiler takes two halves.
using Vec8 = float __attribute__((vector_size(32)));

template <typename V>
VRTC_INLINE V Load(const float* data) {
  V result;
  memcpy(&result, data, sizeof(V));
  return result;
}

template <typename V>
VRTC_INLINE void Store(float* data, const V& value) {
  memcpy(data, &value, sizeof(V));
}

inline bool HasAvx2() { return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma"); }

template <typename Work>
[[gnu::target("avx2,fma,popcnt"), gnu::flatten]] auto RunWithAvx2(const Work& work) {
  return work();
}

// Runs loops that are compiled twice, in the form that is best for this processor.
auto Vectorized(const auto& work) { return HasAvx2() ? RunWithAvx2(work) : work(); }

}  // namespace VoctaRTC
