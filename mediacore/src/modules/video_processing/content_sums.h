// The inner loops of the content analysis, each over one row whose length is a multiple of 16. The plain and
// the vector versions give the same sums.
#pragma once

#include <cstdint>

namespace VoctaRTC {

// The sums of how far each pixel is from its neighbours, and of the luma.
struct SpatialSums {
  uint64_t error = 0;
  uint64_t horizontal_error = 0;
  uint64_t vertical_error = 0;
  uint64_t luma = 0;
};

struct TemporalSums {
  uint64_t difference = 0;
  uint64_t luma = 0;
  uint64_t luma_squares = 0;
};

struct ContentKernels {
  // Reads one pixel beyond the row on all four sides.
  void (*add_spatial)(const uint8_t* row, int stride, int length, SpatialSums& sums);
  void (*add_temporal)(const uint8_t* row, const uint8_t* previous_row, int length, TemporalSums& sums);
};

extern const ContentKernels kPlainContentKernels;
extern const ContentKernels kSse2ContentKernels;

}  // namespace VoctaRTC
