#pragma once

#include <cstdint>

namespace VoctaRTC {

inline constexpr int kBlockSize = 32;

// Returns 1 when the two blocks of 32 x 32 pixels, 4 bytes each, differ; else 0. The first call chooses one
// of the routines below for the process.
int BlockDifference(const uint8_t* image1, const uint8_t* image2, int stride);

int BlockDifference_C(const uint8_t* image1, const uint8_t* image2, int stride);
int BlockDifference_SSE2_W32(const uint8_t* image1, const uint8_t* image2, int stride);
// For blocks that are 16 pixels wide.
int BlockDifference_SSE2_W16(const uint8_t* image1, const uint8_t* image2, int stride);

// Whether any of `rows` rows of `length` bytes differ.
bool RowsDiffer(const uint8_t* image1, const uint8_t* image2, int stride, int length, int rows);

}  // namespace VoctaRTC
