/*
 * Fills, copies, shifts, scales and adds vectors of 16 and 32 bits in fixed point. Most functions
 * give Generate a formula for one index, and it stores the results in rising order, cut to the low
 * bits. A formula that must clip instead calls Sat16 itself. As an element is stored before the
 * next is computed, a formula that reads its inputs at index i alone can also work in place.
 */
#include <algorithm>
#include <string_view>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using spl::Sat16;
using spl::ShiftRight;
using spl::WrapAdd;
using spl::WrapShl;

namespace {

constexpr std::string_view kVersion = "1.2.0";

// The length comes back as it was given, even when it is 0 or negative and nothing is written.
template <typename T>
int16_t Fill(T* vector, T value, int16_t length) {
  if (length > 0) std::fill_n(vector, length, value);
  return length;
}

// Makes each element of `out` from its index. Keeps the lowest bits of what doesn't fit.
template <typename T, typename Element>
void Generate(T* out, int length, Element element) {
  for (int i = 0; i < length; ++i) out[i] = static_cast<T>(element(i));
}

}  // namespace

int16_t VrtcSpl_get_version(char* version, int length) {
  const int size = static_cast<int>(kVersion.size()) + 1;  // with the terminator
  // The terminator is copied from the literal behind the view, right after its last character. The
  // clamp bounds the copy to six bytes and makes a negative length copy nothing; a length below 6
  // cuts the text before its terminator.
  std::copy_n(kVersion.data(), std::clamp(length, 0, size), version);
  return 0;
}

void VrtcSpl_MemSetW16(int16_t* vector, int16_t value, int length) {
  Generate(vector, length, [=](int) { return value; });
}
void VrtcSpl_MemSetW32(int32_t* vector, int32_t value, int length) {
  Generate(vector, length, [=](int) { return value; });
}

// `destination_end` is the last element to be written, not one past it: for a length of 3,
// source[0] goes there and source[2] two places before.
void VrtcSpl_MemCpyReversedOrder(int16_t* destination_end, const int16_t* source, int length) {
  for (int i = 0; i < length; ++i) destination_end[-i] = source[i];
}

// `samples` must not exceed `in_length`. With 10 and 3, elements 7 to 9 are copied.
int VrtcSpl_CopyFromEndW16(const int16_t* in, int in_length, int samples, int16_t* out) {
  std::copy_n(in + in_length - samples, samples, out);
  return samples;
}

int16_t VrtcSpl_ZerosArrayW16(int16_t* vector, int16_t length) { return Fill<int16_t>(vector, 0, length); }
int16_t VrtcSpl_ZerosArrayW32(int32_t* vector, int16_t length) { return Fill<int32_t>(vector, 0, length); }
int16_t VrtcSpl_OnesArrayW16(int16_t* vector, int16_t length) { return Fill<int16_t>(vector, 1, length); }
int16_t VrtcSpl_OnesArrayW32(int32_t* vector, int16_t length) { return Fill<int32_t>(vector, 1, length); }

void VrtcSpl_VectorBitShiftW16(int16_t* out, int16_t length, const int16_t* in, int16_t shift) {
  Generate(out, length, [=](int i) { return ShiftRight(in[i], shift); });
}
void VrtcSpl_VectorBitShiftW32(int32_t* out, int16_t length, const int32_t* in, int16_t shift) {
  Generate(out, length, [=](int i) { return ShiftRight(in[i], shift); });
}
// Saturates after the shift: 140000 shifted by 1 is 70000 and becomes 32767, where the low bits
// alone would give 4464.
void VrtcSpl_VectorBitShiftW32ToW16(int16_t* out, int length, const int32_t* in, int shift) {
  Generate(out, length, [=](int i) { return Sat16(ShiftRight(in[i], shift)); });
}

// The product of two 16-bit values fits in int, but the shifted result may not fit in 16 bits. A
// gain and a sample of 32767 with shift 14 give 65532, stored as -4; VrtcSpl_ScaleVectorWithSat
// gives 32767.
void VrtcSpl_ScaleVector(const int16_t* in, int16_t* out, int16_t gain, int16_t length, int16_t shift) {
  Generate(out, length, [=](int i) { return (gain * in[i]) >> shift; });
}
void VrtcSpl_ScaleVectorWithSat(const int16_t* in, int16_t* out, int16_t gain, int16_t length,
                                int16_t shift) {
  Generate(out, length, [=](int i) { return Sat16((gain * in[i]) >> shift); });
}

// The products are shifted before they are added, so each loses its own fraction, rounded down.
void VrtcSpl_ScaleAndAddVectors(const int16_t* in1, int16_t gain1, int shift1, const int16_t* in2,
                                int16_t gain2, int shift2, int16_t* out, int length) {
  Generate(out, length,
           [=](int i) { return WrapAdd((gain1 * in1[i]) >> shift1, (gain2 * in2[i]) >> shift2); });
}

int VrtcSpl_ScaleAndAddVectorsWithRoundC(const int16_t* in1, int16_t scale1, const int16_t* in2,
                                         int16_t scale2, int shift, int16_t* out, int length) {
  if (in1 == nullptr || in2 == nullptr || out == nullptr || length <= 0 || shift < 0) return -1;
  // Half of the divisor, to round to nearest. For shift 2 it is 2, so a sum of 7 gives (7 + 2) >>
  // 2 = 2 rather than 1. For shift 0 it is 0, and the sum stays as it is.
  const int32_t half = WrapShl(1, shift) >> 1;
  Generate(out, length,
           [=](int i) { return WrapAdd(WrapAdd(in1[i] * scale1, in2[i] * scale2), half) >> shift; });
  return 0;
}

// The window is read backwards from `window_end`, so the length - 1 elements before it must exist
// too.
void VrtcSpl_ReverseOrderMultArrayElements(int16_t* out, const int16_t* in, const int16_t* window_end,
                                           int16_t length, int16_t shift) {
  Generate(out, length, [=](int i) { return (in[i] * window_end[-i]) >> shift; });
}
void VrtcSpl_ElementwiseVectorMult(int16_t* out, const int16_t* in, const int16_t* window, int16_t length,
                                   int16_t shift) {
  Generate(out, length, [=](int i) { return (in[i] * window[i]) >> shift; });
}
void VrtcSpl_AddVectorsAndShift(int16_t* out, const int16_t* in1, const int16_t* in2, int16_t length,
                                int16_t shift) {
  Generate(out, length, [=](int i) { return (in1[i] + in2[i]) >> shift; });
}

// `add` goes in before the shift, so it is on the product's scale and can hold the rounding term.
// The result is added to what `out` already holds.
void VrtcSpl_AddAffineVectorToVector(int16_t* out, const int16_t* in, int16_t gain, int32_t add,
                                     int16_t shift, int length) {
  Generate(out, length, [=](int i) { return out[i] + (WrapAdd(in[i] * gain, add) >> shift); });
}
void VrtcSpl_AffineTransformVector(int16_t* out, const int16_t* in, int16_t gain, int32_t add, int16_t shift,
                                   int length) {
  Generate(out, length, [=](int i) { return WrapAdd(in[i] * gain, add) >> shift; });
}

void VrtcSpl_SqrtOfOneMinusXSquared(const int16_t* in, int length, int16_t* out) {
  // One less than 1 in Q30, as the root of 1 << 30 is 32768, which doesn't fit in 16 bits. An
  // input of 16384, or 0.5, gives a root near 28377, or 0.866.
  constexpr int32_t kOneQ30 = (1 << 30) - 1;
  Generate(out, length, [=](int i) { return VrtcSpl_Sqrt(kOneQ30 - in[i] * in[i]); });
}
