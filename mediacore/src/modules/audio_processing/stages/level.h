#pragma once

#include <cstdint>
#include <span>

namespace VoctaRTC {

// The loudness of a signal between two readings. Quiet blocks and those without a voice don't count.
class Level {
 public:
  void Process(std::span<const int16_t> samples, bool is_voice);
  // Counts as so many samples of silence.
  void ProcessMuted(int count) { sample_count_ += count; }
  // From 0 to 127, which is full scale; 0 when nothing counted. Starts anew.
  int RMS();

 private:
  // Wide enough for one that nobody ever reads.
  double sum_square_ = 0;
  int64_t sample_count_ = 0;
};

}  // namespace VoctaRTC
