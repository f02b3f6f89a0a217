#include <algorithm>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace {

// The right shift with which `times` products of values up to `max` add up to less than 2^31.
int ScalingFor(int16_t max, int times) {
  if (max == 0) return 0;
  return std::max(0, spl::BitSize(times) - spl::NormShift32(max * max));
}

}  // namespace

int VrtcSpl_GetScalingSquare(const int16_t* vector, int length, int times) {
  return ScalingFor(VrtcSpl_MaxAbsValueW16C(vector, length), times);
}

int32_t VrtcSpl_Energy(const int16_t* vector, int length, int* scale) {
  *scale = VrtcSpl_GetScalingSquare(vector, length, length);
  return VrtcSpl_DotProductWithScale(vector, vector, length, *scale);
}

int VrtcSpl_AutoCorrelation(const int16_t* in, int length, int order, int32_t* result, int* scale) {
  if (order > length) return -1;
  if (order < 0) order = length;
  *scale = ScalingFor(VoctaRtcSpl_MaxAbsValueW16(in, length), length);
  // What all lags have in common, and then each one's rest.
  const int common = length - order;
  VoctaRtcSpl_CrossCorrelation(result, in, in, common, order + 1, *scale, 1);
  for (int lag = 0; lag < order; ++lag) {
    const int32_t rest = VrtcSpl_DotProductWithScale(in + common, in + common + lag, order - lag, *scale);
    result[lag] = spl::WrapAdd(result[lag], rest);
  }
  return order + 1;
}

void VrtcSpl_CrossCorrelationC(int32_t* out, const int16_t* seq1, const int16_t* seq2, int dim_seq,
                               int dim_cross, int shift, int step) {
  for (int i = 0; i < dim_cross; ++i) {
    out[i] = VrtcSpl_DotProductWithScale(seq1, seq2 + i * step, dim_seq, shift);
  }
}

int32_t VrtcSpl_DotProductWithScale(const int16_t* vector1, const int16_t* vector2, int length, int shift) {
  int32_t sum = 0;
  for (int i = 0; i < length; ++i) sum = spl::WrapAdd(sum, (vector1[i] * vector2[i]) >> shift);
  return sum;
}
