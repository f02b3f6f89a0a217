#pragma once

#include <algorithm>
#include <cmath>

namespace VoctaRTC {

// Exponential smoothing. `base` is the weight that the old value keeps over one step.
class VCMExpFilter {
 public:
  static constexpr float kUnset = -1;

  explicit VCMExpFilter(float base, float max = kUnset) : base_(base), max_(max) {}

  void Reset(float base) {
    base_ = base;
    value_ = kUnset;
  }
  void UpdateBase(float base) { base_ = base; }

  // `steps` have passed since the previous sample. The first sample is taken as it is.
  float Apply(float steps, float sample) {
    const float weight = steps == 1 ? base_ : std::pow(base_, steps);
    value_ = value_ == kUnset ? sample : weight * value_ + (1 - weight) * sample;
    if (max_ != kUnset) value_ = std::min(value_, max_);
    return value_;
  }

  float Value() const { return value_; }

 private:
  float base_;
  float max_;
  float value_ = kUnset;
};

}  // namespace VoctaRTC
