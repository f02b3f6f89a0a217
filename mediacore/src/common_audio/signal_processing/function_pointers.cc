#include "common_audio/signal_processing/signal_processing_library.h"
#include "common_audio/signal_processing/vector_kernels.h"

int16_t (*VoctaRtcSpl_MaxAbsValueW16)(const int16_t*, int);
int32_t (*VoctaRtcSpl_MaxAbsValueW32)(const int32_t*, int);
int16_t (*VoctaRtcSpl_MaxValueW16)(const int16_t*, int);
int32_t (*VoctaRtcSpl_MaxValueW32)(const int32_t*, int);
int16_t (*VoctaRtcSpl_MinValueW16)(const int16_t*, int);
int32_t (*VoctaRtcSpl_MinValueW32)(const int32_t*, int);
void (*VoctaRtcSpl_CrossCorrelation)(int32_t*, const int16_t*, const int16_t*, int, int, int, int);
int (*VoctaRtcSpl_DownsampleFast)(const int16_t*, int, int16_t*, int, const int16_t*, int, int, int);
int (*VoctaRtcSpl_ScaleAndAddVectorsWithRound)(const int16_t*, int16_t, const int16_t*, int16_t, int,
                                               int16_t*, int);
VrtcSpl_RealFftHandle* (*VoctaRtcSpl_CreateRealFFT)(int);
void (*VoctaRtcSpl_FreeRealFFT)(VrtcSpl_RealFftHandle*);
int (*VoctaRtcSpl_RealForwardFFT)(VrtcSpl_RealFftHandle*, const int16_t*, int16_t*);
int (*VoctaRtcSpl_RealInverseFFT)(VrtcSpl_RealFftHandle*, const int16_t*, int16_t*);

namespace {

int InitFunctionPointers() {
  const spl::VectorKernels& kernels = __builtin_cpu_supports("avx2") ? spl::kAvx2Kernels : spl::kSse2Kernels;
  VoctaRtcSpl_MaxAbsValueW16 = kernels.max_abs_value_w16;
  VoctaRtcSpl_MaxAbsValueW32 = kernels.max_abs_value_w32;
  VoctaRtcSpl_MaxValueW16 = kernels.max_value_w16;
  VoctaRtcSpl_MaxValueW32 = kernels.max_value_w32;
  VoctaRtcSpl_MinValueW16 = kernels.min_value_w16;
  VoctaRtcSpl_MinValueW32 = kernels.min_value_w32;
  VoctaRtcSpl_CrossCorrelation = kernels.cross_correlation;
  VoctaRtcSpl_DownsampleFast = kernels.downsample_fast;
  VoctaRtcSpl_ScaleAndAddVectorsWithRound = VrtcSpl_ScaleAndAddVectorsWithRoundC;
  VoctaRtcSpl_CreateRealFFT = VrtcSpl_CreateRealFFTC;
  VoctaRtcSpl_FreeRealFFT = VrtcSpl_FreeRealFFTC;
  VoctaRtcSpl_RealForwardFFT = VrtcSpl_RealForwardFFTC;
  VoctaRtcSpl_RealInverseFFT = VrtcSpl_RealInverseFFTC;
  return 0;
}

}  // namespace

int VrtcSpl_Init() {
  static const int result = InitFunctionPointers();
  return result;
}
