#include <algorithm>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using spl::WrapAdd;
using spl::WrapShl;
using spl::WrapSub;

namespace {

// The sum of coefficients[j] * newest[-j].
int32_t Convolve(const int16_t* newest, const int16_t* coefficients, int length) {
  int32_t sum = 0;
  for (int j = 0; j < length; ++j) sum = WrapAdd(sum, coefficients[j] * newest[-j]);
  return sum;
}

// Brings the newest values of `filtered` into a state that ends with the newest.
void KeepNewest(int16_t* state, int state_length, const int16_t* filtered, int length) {
  const int taken = std::min(state_length, length);
  std::copy(state + taken, state + state_length, state);
  std::copy_n(filtered + length - taken, taken, state + state_length - taken);
}

}  // namespace

void VrtcSpl_FilterARFastQ12(const int16_t* in, int16_t* out, const int16_t* a, int a_length, int length) {
  for (int i = 0; i < length; ++i) {
    const int32_t past = Convolve(out + i - 1, a + 1, a_length - 1);
    out[i] = spl::RoundQ12(WrapSub(a[0] * in[i], past));
  }
}

void VrtcSpl_FilterMAFastQ12(const int16_t* in, int16_t* out, const int16_t* b, int16_t b_length,
                             int16_t length) {
  // Tap by tap over a block of outputs, which the compiler turns into vector instructions.
  constexpr int kBlock = 8;
  int i = 0;
  for (; i + kBlock <= length; i += kBlock) {
    int32_t sums[kBlock] = {};
    for (int j = 0; j < b_length; ++j) {
      for (int k = 0; k < kBlock; ++k) sums[k] = WrapAdd(sums[k], b[j] * in[i + k - j]);
    }
    std::ranges::transform(sums, out + i, spl::RoundQ12);
  }
  for (; i < length; ++i) out[i] = spl::RoundQ12(Convolve(in + i, b, b_length));
}

int VrtcSpl_DownsampleFastC(const int16_t* in, int in_length, int16_t* out, int out_length, const int16_t* b,
                            int b_length, int factor, int delay) {
  if (out_length <= 0 || b_length <= 0 || in_length < delay + factor * (out_length - 1) + 1) return -1;
  for (int i = 0; i < out_length; ++i) out[i] = spl::RoundQ12(Convolve(in + delay + i * factor, b, b_length));
  return 0;
}

int VrtcSpl_FilterAR(const int16_t* a, int a_length, const int16_t* in, int in_length, int16_t* state,
                     int state_length, int16_t* state_low, int state_low_length, int16_t* out,
                     int16_t* out_low, int out_low_length) {
  for (int i = 0; i < in_length; ++i) {
    const int own = std::min(i + 1, a_length);  // coefficients up to here reach outputs of this call
    const int older = a_length - own;
    int32_t high = Convolve(out + i - 1, a + 1, own - 1);
    int32_t low = Convolve(out_low + i - 1, a + 1, own - 1);
    high = WrapAdd(high, Convolve(state + state_length - 1, a + own, older));
    low = WrapAdd(low, Convolve(state_low + state_low_length - 1, a + own, older));

    const int32_t sum = WrapAdd(WrapSub(in[i] * (1 << 12), high), WrapSub(0, low) >> 12);
    out[i] = static_cast<int16_t>(WrapAdd(sum, 1 << 11) >> 12);
    out_low[i] = static_cast<int16_t>(WrapSub(sum, out[i] * (1 << 12)));
  }
  KeepNewest(state, state_length, out, in_length);
  KeepNewest(state_low, state_low_length, out_low, in_length);
  return in_length;
}
