#pragma once

#include "common_audio/vec8.h"

namespace hvxc {

using VoctaRTC::Load;
using VoctaRTC::Store;
using VoctaRTC::Vec8;
constexpr size_t kLanes = 8;

// Runs `work` with AVX2, but without fused multiply-add, so that the results are those of the plain version.
template <typename Work>
[[gnu::target("avx2"), gnu::flatten]] auto WithAvx2(const Work& work) {
  return work();
}

// Compiles `work` twice, and runs the version that suits the processor.
template <typename Work>
auto WithWidestVectors(const Work& work) {
  return VoctaRTC::HasAvx2() ? WithAvx2(work) : work();
}

}  // namespace hvxc
