#pragma once

#include <cstdint>
#include <mutex>

#include "common_audio/audio_frame.h"

namespace VoctaRTC {

// The level meter of a stream of frames. It moves once every 11 frames.
class AudioLevel {
 public:
  void ComputeLevel(const AudioFrame& frame);

  int8_t Level() const;            // 0 to 9, roughly logarithmic
  int16_t LevelFullRange() const;  // 0 to 32767
  void Clear();

 private:
  mutable std::mutex lock_;
  int16_t peak_ = 0;  // falls to a quarter after each move
  int frames_ = 0;
  int8_t level_ = 0;
  int16_t level_full_range_ = 0;
};

}  // namespace VoctaRTC
