#pragma once

#include <cstddef>
#include <vector>

namespace VoctaRTC {

// Finite impulse response filter that has one tap every `sparsity` samples, the first at `offset`.
class SparseFIRFilter {
 public:
  SparseFIRFilter(const float* nonzero_coeffs, size_t num_nonzero_coeffs, size_t sparsity, size_t offset);

  // `out` must not overlap `in`.
  void Filter(const float* in, size_t length, float* out);

 private:
  const size_t sparsity_;
  const size_t offset_;
  const std::vector<float> nonzero_coeffs_;
  std::vector<float> state_;  // the last inputs, oldest first
};

}  // namespace VoctaRTC
