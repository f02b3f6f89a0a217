// Fixed-point signal processing on 16-bit (W16) and 32-bit (W32) integer samples.
//
// A number in Qn is the integer divided by 2^n. Right shifts round toward minus infinity. Products of two
// W16 values take 32 bits; sums of them may wrap unless a function says otherwise. Nothing here allocates
// but the real FFT's handle, and nothing keeps state: filter memory and random seeds are the caller's.
//
// The operations named VoctaRtcSpl_ are function pointers, bound to the fastest version for this processor
// by VrtcSpl_Init. Whoever calls through them calls VrtcSpl_Init first, usually on creation; so does
// whoever calls VrtcSpl_AutoCorrelation or VrtcSpl_ComplexIFFT, which use them. Each has a plain version
// whose name ends in C; the results are the same to the bit.
#pragma once

#include <cstdint>

// Binds the function pointers, once in the process; any thread may call it at any time. Returns 0.
int VrtcSpl_Init();

// Copies the version into at most `length` characters, without a terminator if it doesn't fit. Returns 0.
int16_t VrtcSpl_get_version(char* version, int length);

// --- Extremes ---------------------------------------------------------------------------------------
// For a null vector or a length <= 0, a largest magnitude is -1, a maximum the type's lowest value and a
// minimum its highest one; an index is -1. Among equals the first index counts.

// A magnitude of 32768 is returned as 32767.
int16_t VrtcSpl_MaxAbsValueW16C(const int16_t* vector, int length);
// A magnitude of 2^31 is returned as 2^31 - 1.
int32_t VrtcSpl_MaxAbsValueW32C(const int32_t* vector, int length);
int16_t VrtcSpl_MaxValueW16C(const int16_t* vector, int length);
int32_t VrtcSpl_MaxValueW32C(const int32_t* vector, int length);
int16_t VrtcSpl_MinValueW16C(const int16_t* vector, int length);
int32_t VrtcSpl_MinValueW32C(const int32_t* vector, int length);
extern int16_t (*VoctaRtcSpl_MaxAbsValueW16)(const int16_t* vector, int length);
extern int32_t (*VoctaRtcSpl_MaxAbsValueW32)(const int32_t* vector, int length);
extern int16_t (*VoctaRtcSpl_MaxValueW16)(const int16_t* vector, int length);
extern int32_t (*VoctaRtcSpl_MaxValueW32)(const int32_t* vector, int length);
extern int16_t (*VoctaRtcSpl_MinValueW16)(const int16_t* vector, int length);
extern int32_t (*VoctaRtcSpl_MinValueW32)(const int32_t* vector, int length);

int VrtcSpl_MaxAbsIndexW16(const int16_t* vector, int length);
int VrtcSpl_MaxIndexW16(const int16_t* vector, int length);
int VrtcSpl_MaxIndexW32(const int32_t* vector, int length);
int VrtcSpl_MinIndexW16(const int16_t* vector, int length);
int VrtcSpl_MinIndexW32(const int32_t* vector, int length);

// --- Fills and copies -------------------------------------------------------------------------------
void VrtcSpl_MemSetW16(int16_t* vector, int16_t value, int length);
void VrtcSpl_MemSetW32(int32_t* vector, int32_t value, int length);
// Writes source[k] to destination_end[-k].
void VrtcSpl_MemCpyReversedOrder(int16_t* destination_end, const int16_t* source, int length);
// Copies the last `samples` elements of `in`. Returns `samples`.
int VrtcSpl_CopyFromEndW16(const int16_t* in, int in_length, int samples, int16_t* out);
// Fill with 0 or 1. Return the length.
int16_t VrtcSpl_ZerosArrayW16(int16_t* vector, int16_t length);
int16_t VrtcSpl_ZerosArrayW32(int32_t* vector, int16_t length);
int16_t VrtcSpl_OnesArrayW16(int16_t* vector, int16_t length);
int16_t VrtcSpl_OnesArrayW32(int32_t* vector, int16_t length);

// --- Shifting and scaling ---------------------------------------------------------------------------
// All may work in place. Results keep their lowest 16 bits unless a function saturates.

// in >> shift, or in << -shift for a negative shift.
void VrtcSpl_VectorBitShiftW16(int16_t* out, int16_t length, const int16_t* in, int16_t shift);
void VrtcSpl_VectorBitShiftW32(int32_t* out, int16_t length, const int32_t* in, int16_t shift);
// The same, saturated.
void VrtcSpl_VectorBitShiftW32ToW16(int16_t* out, int length, const int32_t* in, int shift);

// (gain * in) >> shift
void VrtcSpl_ScaleVector(const int16_t* in, int16_t* out, int16_t gain, int16_t length, int16_t shift);
// The same, saturated.
void VrtcSpl_ScaleVectorWithSat(const int16_t* in, int16_t* out, int16_t gain, int16_t length, int16_t shift);
// ((gain1 * in1) >> shift1) + ((gain2 * in2) >> shift2)
void VrtcSpl_ScaleAndAddVectors(const int16_t* in1, int16_t gain1, int shift1, const int16_t* in2,
                                int16_t gain2, int shift2, int16_t* out, int length);
// (in1 * scale1 + in2 * scale2 + half) >> shift, half being 0.5 in the products' format. Returns 0, or -1
// and writes nothing for a null vector, a length <= 0 or a negative shift.
int VrtcSpl_ScaleAndAddVectorsWithRoundC(const int16_t* in1, int16_t scale1, const int16_t* in2,
                                         int16_t scale2, int shift, int16_t* out, int length);
extern int (*VoctaRtcSpl_ScaleAndAddVectorsWithRound)(const int16_t* in1, int16_t scale1, const int16_t* in2,
                                                      int16_t scale2, int shift, int16_t* out, int length);

// (in[i] * window_end[-i]) >> shift
void VrtcSpl_ReverseOrderMultArrayElements(int16_t* out, const int16_t* in, const int16_t* window_end,
                                           int16_t length, int16_t shift);
// (in * window) >> shift
void VrtcSpl_ElementwiseVectorMult(int16_t* out, const int16_t* in, const int16_t* window, int16_t length,
                                   int16_t shift);
// (in1 + in2) >> shift
void VrtcSpl_AddVectorsAndShift(int16_t* out, const int16_t* in1, const int16_t* in2, int16_t length,
                                int16_t shift);
// out + ((in * gain + add) >> shift)
void VrtcSpl_AddAffineVectorToVector(int16_t* out, const int16_t* in, int16_t gain, int32_t add,
                                     int16_t shift, int length);
// (in * gain + add) >> shift
void VrtcSpl_AffineTransformVector(int16_t* out, const int16_t* in, int16_t gain, int32_t add, int16_t shift,
                                   int length);
// sqrt(1 - x^2), all in Q15.
void VrtcSpl_SqrtOfOneMinusXSquared(const int16_t* in, int length, int16_t* out);

// --- Energy and correlation -------------------------------------------------------------------------
// Every product is shifted before it is added.

// The right shift that keeps a sum of `times` squares of this vector's samples inside 31 bits.
int VrtcSpl_GetScalingSquare(const int16_t* vector, int length, int times);
// The sum of the squares, each shifted right by *scale, which is chosen to fit.
int32_t VrtcSpl_Energy(const int16_t* vector, int length, int* scale);
// The correlations of lags 0 to `order` (all lags up to `length` for a negative order), shifted right by
// *scale, which is chosen to fit. Returns their number, or -1 if the order exceeds the length.
int VrtcSpl_AutoCorrelation(const int16_t* in, int length, int order, int32_t* result, int* scale);
// out[i] = sum of (seq1[j] * seq2[i * step + j]) >> shift over j < dim_seq, for i < dim_cross.
void VrtcSpl_CrossCorrelationC(int32_t* out, const int16_t* seq1, const int16_t* seq2, int dim_seq,
                               int dim_cross, int shift, int step);
extern void (*VoctaRtcSpl_CrossCorrelation)(int32_t* out, const int16_t* seq1, const int16_t* seq2,
                                            int dim_seq, int dim_cross, int shift, int step);
int32_t VrtcSpl_DotProductWithScale(const int16_t* vector1, const int16_t* vector2, int length, int shift);

// --- Division and roots -----------------------------------------------------------------------------
// Quotients are truncated toward zero. A zero divisor gives the result type's highest value.
uint32_t VrtcSpl_DivU32U16(uint32_t num, uint16_t den);
int32_t VrtcSpl_DivW32W16(int32_t num, int16_t den);
int16_t VrtcSpl_DivW32W16ResW16(int32_t num, int16_t den);
// num / den in Q31, for |num| < |den|; the divisor must not be 0.
int32_t VrtcSpl_DivResultInQ31(int32_t num, int32_t den);
// num / den in Q31. The divisor is a normalised Q31 value: its upper 16 bits, and the 15 below them.
int32_t VrtcSpl_DivW32HiLow(int32_t num, int16_t den_hi, int16_t den_low);
// The root of |value| by a polynomial; close to the exact one, not always its floor.
int32_t VrtcSpl_Sqrt(int32_t value);
// The root rounded down, for value >= 0.
int32_t VrtcSpl_SqrtFloor(int32_t value);

// --- Linear prediction ------------------------------------------------------------------------------
// R: order + 1 autocorrelations. A: order + 1 predictor coefficients, A[0] being 1.0. K: `order` reflection
// coefficients in Q15. Orders go up to 50, but for the Schur recursion.

// A in Q12. Returns 1, or 0 as soon as a coefficient of K makes the filter unstable: A isn't written then.
int16_t VrtcSpl_LevinsonDurbin(const int32_t* R, int16_t* A, int16_t* K, int16_t order);
// A in Q11. Returns 1, or -i if the coefficient of order i is unstable.
int16_t VrtcSpl_LevinsonW32_JSK(const int32_t* R, int16_t* A, int16_t* K, int16_t order);
// The Schur recursion, for at most 14 coefficients.
void VrtcSpl_AutoCorrToReflCoef(const int32_t* R, int order, int16_t* K);
// A in Q12.
void VrtcSpl_ReflCoefToLpc(const int16_t* K, int order, int16_t* A);
// A, in Q12, is used up.
void VrtcSpl_LpcToReflCoef(int16_t* A, int order, int16_t* K);
// The same with A in Q11.
void VrtcSpl_AToK_JSK(int16_t* A, int16_t order, int16_t* K);

// --- Fourier transforms -----------------------------------------------------------------------------
// `data` holds 2^stages complex values as (real, imaginary) pairs.

void VrtcSpl_ComplexBitReverse(int16_t* data, int stages);
// Both transform in place. The data are in bit-reversed order and have at most 1024 values: more give -1.
// Mode 0 is fast, mode 1 rounds more exactly. The forward transform scales by 1/2^stages and returns 0; the
// inverse scales as the data need and returns the number of right shifts it made.
int VrtcSpl_ComplexFFT(int16_t* data, int stages, int mode);
int VrtcSpl_ComplexIFFT(int16_t* data, int stages, int mode);

struct VrtcSpl_RealFftHandle {
  int32_t order;
};

// Makes a transform of 2^order real points. Returns null if the order isn't 1 to 10 or memory is short.
VrtcSpl_RealFftHandle* VrtcSpl_CreateRealFFTC(int order);
void VrtcSpl_FreeRealFFTC(VrtcSpl_RealFftHandle* self);
// Turns 2^order samples into bins 0 to 2^(order-1), as pairs: 2^order + 2 values, scaled by 1/2^order.
// Returns 0.
int VrtcSpl_RealForwardFFTC(VrtcSpl_RealFftHandle* self, const int16_t* real_in, int16_t* complex_out);
// Does the inverse. Returns the number of right shifts it made, or -1.
int VrtcSpl_RealInverseFFTC(VrtcSpl_RealFftHandle* self, const int16_t* complex_in, int16_t* real_out);
extern VrtcSpl_RealFftHandle* (*VoctaRtcSpl_CreateRealFFT)(int order);
extern void (*VoctaRtcSpl_FreeRealFFT)(VrtcSpl_RealFftHandle* self);
extern int (*VoctaRtcSpl_RealForwardFFT)(VrtcSpl_RealFftHandle* self, const int16_t* real_in,
                                         int16_t* complex_out);
extern int (*VoctaRtcSpl_RealInverseFFT)(VrtcSpl_RealFftHandle* self, const int16_t* complex_in,
                                         int16_t* real_out);

// --- Random numbers and window ----------------------------------------------------------------------
uint32_t VrtcSpl_IncreaseSeed(uint32_t* seed);
// Draws a uniform number, 0 to 32767.
int16_t VrtcSpl_RandU(uint32_t* seed);
// Draws a Gaussian number in Q13, with a standard deviation of 1.0.
int16_t VrtcSpl_RandN(uint32_t* seed);
// Fills the vector with VrtcSpl_RandU. Returns the length.
int16_t VrtcSpl_RandUArray(int16_t* vector, int16_t length, uint32_t* seed);
// The rising half of a Hanning window, in Q14.
void VrtcSpl_GetHanningWindow(int16_t* window, int16_t size);

// --- Filters ----------------------------------------------------------------------------------------
// Coefficients are in Q12. Results are saturated, but for those of VrtcSpl_FilterAR.

// An all-pole filter, which may work in place. The a_length - 1 values before out[0] must be the previous
// outputs.
void VrtcSpl_FilterARFastQ12(const int16_t* in, int16_t* out, const int16_t* a, int a_length, int length);
// A moving average. The b_length - 1 values before in[0] must be the previous inputs.
void VrtcSpl_FilterMAFastQ12(const int16_t* in, int16_t* out, const int16_t* b, int16_t b_length,
                             int16_t length);
// A moving average of which every `factor`-th output is kept, the first one at in[delay]. Returns 0, or -1 if
// out_length or b_length is <= 0 or `in` is too short.
int VrtcSpl_DownsampleFastC(const int16_t* in, int in_length, int16_t* out, int out_length, const int16_t* b,
                            int b_length, int factor, int delay);
extern int (*VoctaRtcSpl_DownsampleFast)(const int16_t* in, int in_length, int16_t* out, int out_length,
                                         const int16_t* b, int b_length, int factor, int delay);
// An all-pole filter with 12 more bits for each output, kept in out_low and state_low. The states hold the
// previous a_length - 1 outputs, the newest last, and are brought up to date. Returns in_length.
int VrtcSpl_FilterAR(const int16_t* a, int a_length, const int16_t* in, int in_length, int16_t* state,
                     int state_length, int16_t* state_low, int state_low_length, int16_t* out,
                     int16_t* out_low, int out_low_length);

// --- Two-band split ---------------------------------------------------------------------------------
// These split 320 samples into two bands of 160 at half the rate, and join them again. Each branch has a
// state of 6 words.
inline constexpr uint16_t VrtcSpl_kAllPassFilter1[3] = {6418, 36982, 57261};
inline constexpr uint16_t VrtcSpl_kAllPassFilter2[3] = {21333, 49062, 63010};

void VrtcSpl_AnalysisQMF(const int16_t* in, int16_t* low, int16_t* high, int32_t* state1, int32_t* state2);
void VrtcSpl_SynthesisQMF(const int16_t* low, const int16_t* high, int16_t* out, int32_t* state1,
                          int32_t* state2);
// The cascade of three all-pass sections that both use.
void VrtcSpl_AllPassQMF(const int32_t* in, int length, int32_t* out, const uint16_t* coefficients,
                        int32_t* state);

// --- Resampling by two ------------------------------------------------------------------------------
// A state is 8 words, that of a low-pass 16. "Int" samples are Q15 with an offset of half:
// (x << 15) + 16384. Where a line is marked "whole", they are plain integers.
void VrtcSpl_DownsampleBy2(const int16_t* in, int16_t length, int16_t* out, int32_t* state);
void VrtcSpl_UpsampleBy2(const int16_t* in, int16_t length, int16_t* out, int32_t* state);

void VrtcSpl_DownBy2ShortToInt(const int16_t* in, int length, int32_t* out, int32_t* state);
void VrtcSpl_DownBy2IntToShort(const int32_t* in, int length, int16_t* out, int32_t* state);
void VrtcSpl_UpBy2ShortToInt(const int16_t* in, int length, int32_t* out, int32_t* state);  // whole
void VrtcSpl_UpBy2IntToInt(const int32_t* in, int length, int32_t* out, int32_t* state);
void VrtcSpl_UpBy2IntToShort(const int32_t* in, int length, int16_t* out, int32_t* state);
// A half-band low-pass at the same rate.
void VrtcSpl_LPBy2ShortToInt(const int16_t* in, int length, int32_t* out, int32_t* state);  // whole
void VrtcSpl_LPBy2IntToInt(const int32_t* in, int length, int32_t* out, int32_t* state);    // whole

// --- Resampling by fractions ------------------------------------------------------------------------
// These take whole numbers and give Q15 with the offset. Each of `blocks` blocks reads some inputs past its
// own: 6, 4, 7 and 7 of them. `out` may be `in`, or lie before it.
void VrtcSpl_Resample48khzTo32khz(const int32_t* in, int32_t* out, int blocks);  // 3 to 2
void VrtcSpl_Resample32khzTo24khz(const int32_t* in, int32_t* out, int blocks);  // 4 to 3
void VrtcSpl_Resample44khzTo32khz(const int32_t* in, int32_t* out, int blocks);  // 11 to 8
void VrtcSpl_32khzTo22khzIntToInt(const int32_t* in, int32_t* out, int blocks);  // 16 to 11

// Two outputs from one row of 9 coefficients, the second reading its inputs backwards from in2.
void VrtcSpl_ResampDotProduct(const int32_t* in1, const int32_t* in2, const int16_t* coefficients,
                              int32_t* out1, int32_t* out2);
void VrtcSpl_DotProdIntToInt(const int32_t* in1, const int32_t* in2, const int16_t* coefficients,
                             int32_t* out1, int32_t* out2);
void VrtcSpl_DotProdIntToShort(const int32_t* in1, const int32_t* in2, const int16_t* coefficients,
                               int16_t* out1, int16_t* out2);

// --- Resampling between fixed rates -----------------------------------------------------------------
// Each call converts 10 ms (22 kHz stands for 22.05 kHz, with 220 samples). `scratch` has the state's
// kScratchLength words.

struct VrtcSpl_Resample48khzTo16khzState {
  static constexpr int kScratchLength = 496;
  int32_t low_pass_48[16];
  int32_t history_48_to_32[8];
  int32_t half_32_to_16[8];
};
struct VrtcSpl_Resample16khzTo48khzState {
  static constexpr int kScratchLength = 336;
  int32_t double_16_to_32[8];
  int32_t history_32_to_24[8];
  int32_t double_24_to_48[8];
};
struct VrtcSpl_Resample48khzTo8khzState {
  static constexpr int kScratchLength = 496;
  int32_t half_48_to_24[8];
  int32_t low_pass_24[16];
  int32_t history_24_to_16[8];
  int32_t half_16_to_8[8];
};
struct VrtcSpl_Resample8khzTo48khzState {
  static constexpr int kScratchLength = 424;
  int32_t double_8_to_16[8];
  int32_t history_16_to_12[8];
  int32_t double_12_to_24[8];
  int32_t double_24_to_48[8];
};
struct VrtcSpl_Resample22khzTo16khzState {
  static constexpr int kScratchLength = 104;
  int32_t double_22_to_44[8];
  int32_t history_44_to_32[8];
  int32_t half_32_to_16[8];
};
struct VrtcSpl_Resample16khzTo22khzState {
  static constexpr int kScratchLength = 88;
  int32_t double_16_to_32[8];
  int32_t history_32_to_22[8];
};
struct VrtcSpl_Resample22khzTo8khzState {
  static constexpr int kScratchLength = 126;
  int32_t low_pass_22[16];
  int32_t history_22_to_16[8];
  int32_t half_16_to_8[8];
};
struct VrtcSpl_Resample8khzTo22khzState {
  static constexpr int kScratchLength = 98;
  int32_t double_8_to_16[8];
  int32_t history_16_to_11[8];
  int32_t double_11_to_22[8];
};

void VrtcSpl_ResetResample48khzTo16khz(VrtcSpl_Resample48khzTo16khzState* state);
void VrtcSpl_ResetResample16khzTo48khz(VrtcSpl_Resample16khzTo48khzState* state);
void VrtcSpl_ResetResample48khzTo8khz(VrtcSpl_Resample48khzTo8khzState* state);
void VrtcSpl_ResetResample8khzTo48khz(VrtcSpl_Resample8khzTo48khzState* state);
void VrtcSpl_ResetResample22khzTo16khz(VrtcSpl_Resample22khzTo16khzState* state);
void VrtcSpl_ResetResample16khzTo22khz(VrtcSpl_Resample16khzTo22khzState* state);
void VrtcSpl_ResetResample22khzTo8khz(VrtcSpl_Resample22khzTo8khzState* state);
void VrtcSpl_ResetResample8khzTo22khz(VrtcSpl_Resample8khzTo22khzState* state);

void VrtcSpl_Resample48khzTo16khz(const int16_t* in, int16_t* out, VrtcSpl_Resample48khzTo16khzState* state,
                                  int32_t* scratch);
void VrtcSpl_Resample16khzTo48khz(const int16_t* in, int16_t* out, VrtcSpl_Resample16khzTo48khzState* state,
                                  int32_t* scratch);
void VrtcSpl_Resample48khzTo8khz(const int16_t* in, int16_t* out, VrtcSpl_Resample48khzTo8khzState* state,
                                 int32_t* scratch);
void VrtcSpl_Resample8khzTo48khz(const int16_t* in, int16_t* out, VrtcSpl_Resample8khzTo48khzState* state,
                                 int32_t* scratch);
void VrtcSpl_Resample22khzTo16khz(const int16_t* in, int16_t* out, VrtcSpl_Resample22khzTo16khzState* state,
                                  int32_t* scratch);
void VrtcSpl_Resample16khzTo22khz(const int16_t* in, int16_t* out, VrtcSpl_Resample16khzTo22khzState* state,
                                  int32_t* scratch);
void VrtcSpl_Resample22khzTo8khz(const int16_t* in, int16_t* out, VrtcSpl_Resample22khzTo8khzState* state,
                                 int32_t* scratch);
void VrtcSpl_Resample8khzTo22khz(const int16_t* in, int16_t* out, VrtcSpl_Resample8khzTo22khzState* state,
                                 int32_t* scratch);
