#pragma once

#include <cstdint>
#include <span>

namespace VoctaRTC {

// The loudness of a signal between two readings. Quiet blocks and those without a voice don't count.
class Level {
 public:
  void Process(std::span<const int16_t> samples, bool is_voice);
  // Counts `count` samples as silence.
  void ProcessMuted(int count) { sample_count_ += count; }
  // Returns 0 to 127, which is full scale, or 0 when nothing counted. Starts anew.
  int RMS();

 private:
  // These don't overflow even if nobody ever reads the level.
  double sum_square_ = 0;
  int64_t sample_count_ = 0;
};

}  // namespace VoctaRTC
