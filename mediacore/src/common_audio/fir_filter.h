#pragma once

#include <cstddef>
#include <memory>

namespace VoctaRTC {

// Finite impulse response filter over a stream: out[i] = sum of coefficients[k] * in[i - k], where `in` goes
// on from the previous call.
class FIRFilter {
 public:
  // Returns null when `coefficients` is null or a length is 0.
  static std::unique_ptr<FIRFilter> Create(const float* coefficients, size_t coefficients_length,
                                           size_t max_input_length);

  virtual ~FIRFilter() = default;
  // `out` must not overlap `in`.
  virtual void Filter(const float* in, size_t length, float* out) = 0;
};

}  // namespace VoctaRTC
