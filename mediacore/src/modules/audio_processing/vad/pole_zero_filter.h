#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace VoctaRTC {

// A recursive filter over a stream, in direct form.
class PoleZeroFilter {
 public:
  static constexpr size_t kMaxOrder = 24;

  // Each has one coefficient more than its order. Returns null for too high an order, or a denominator that
  // begins with 0.
  static std::unique_ptr<PoleZeroFilter> Create(const float* numerator, size_t numerator_order,
                                                const float* denominator, size_t denominator_order);

  // Returns 0, or -1 for null.
  int Filter(const int16_t* in, size_t length, float* out);

 private:
  PoleZeroFilter() = default;

  // The place of a coefficient is its delay.
  std::array<float, kMaxOrder + 1> numerator_ = {};
  std::array<float, kMaxOrder + 1> denominator_ = {};
  size_t order_ = 0;  // the higher of the two
  // Both have the oldest value first.
  std::array<float, kMaxOrder> past_input_ = {};
  std::array<float, kMaxOrder> past_output_ = {};
};

}  // namespace VoctaRTC
