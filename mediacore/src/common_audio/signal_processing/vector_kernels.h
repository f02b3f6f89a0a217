// Faster versions of the vector routines, one table for each instruction set. Their results are those of the
// plain versions, to the bit.
#pragma once

#include <cstdint>

namespace spl {

struct VectorKernels {
  const char* name;
  int16_t (*max_abs_value_w16)(const int16_t* vector, int length);
  int32_t (*max_abs_value_w32)(const int32_t* vector, int length);
  int16_t (*max_value_w16)(const int16_t* vector, int length);
  int32_t (*max_value_w32)(const int32_t* vector, int length);
  int16_t (*min_value_w16)(const int16_t* vector, int length);
  int32_t (*min_value_w32)(const int32_t* vector, int length);
  void (*cross_correlation)(int32_t* out, const int16_t* seq1, const int16_t* seq2, int dim_seq,
                            int dim_cross, int shift, int step);
  int (*downsample_fast)(const int16_t* in, int in_length, int16_t* out, int out_length, const int16_t* b,
                         int b_length, int factor, int delay);
};

extern const VectorKernels kSse2Kernels;  // for every x86-64 processor
extern const VectorKernels kAvx2Kernels;

}  // namespace spl
