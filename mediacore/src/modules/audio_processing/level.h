#pragma once

#include <cstdint>
#include <span>

namespace VoctaRTC {

// The loudness of a signal between two readings. Quiet blocks don't count.
class Level {
 public:
  void Process(std::span<const int16_t> samples);
  // From 0 to 127, which is full scale; 0 when nothing counted. Starts anew.
  int RMS();

 private:
  float sum_square_ = 0;
  int sample_count_ = 0;
};

}  // namespace VoctaRTC
