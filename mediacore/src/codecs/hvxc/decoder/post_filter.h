#pragma once

#include <span>

#include "codecs/hvxc/filters.h"

namespace hvxc {

// Deepens the valleys between the formants, and keeps the block's energy.
class PostFilter {
 public:
  struct Strength {
    float tilt_per_a1;
    float tilt;
    float numerator_gamma;
    float denominator_gamma;
    int fade_length;  // over which the filter and gain of the block before give way
  };

  // `subframes` has A(z) of each equal part of the block.
  void Run(const Strength& strength, std::span<const Polynomial> subframes, Frame& block);

 private:
  Fir<2> tilt_;
  PoleZero<> filter_;
  Polynomial numerator_ = {1};  // of the last subframe
  Polynomial denominator_ = {1};
  float gain_ = 0;
};

}  // namespace hvxc
