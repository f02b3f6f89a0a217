#pragma once

#include <cstdint>
#include <cstdio>

namespace VoctaRTC {

class SimpleWaveWrite {
 public:
  // Writes the header of a 16-bit PCM file without data, and adds its 44 bytes to *header_size. Returns 0.
  static int WriteWavHeader(FILE* file, uint32_t* header_size, unsigned sample_rate, unsigned channels = 1);
};

}  // namespace VoctaRTC
