#include <algorithm>
#include <array>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

using spl::Sat16;
using spl::Sat32;

namespace {

constexpr int16_t kCoefficients48To32[2][8] = {{778, -2050, 1087, 23285, 12903, -3783, 441, 222},
                                               {222, 441, -3783, 12903, 23285, 1087, -2050, 778}};
constexpr int16_t kCoefficients32To24[3][8] = {{767, -2362, 2434, 24406, 10620, -3838, 721, 90},
                                               {386, -381, -2646, 19062, 19062, -2646, -381, 386},
                                               {90, 721, -3838, 10620, 24406, 2434, -2362, 767}};
constexpr int16_t kCoefficients44To32[4][9] = {{117, -669, 2245, -6183, 26267, 13529, -3245, 845, -138},
                                               {-101, 612, -2283, 8532, 29790, -5138, 1789, -524, 91},
                                               {50, -292, 1016, -3064, 32010, 3933, -1147, 315, -53},
                                               {-156, 974, -3863, 18603, 21691, -6246, 2353, -712, 126}};
constexpr int16_t kCoefficients32To22[5][9] = {{127, -712, 2359, -6333, 23456, 16775, -3695, 945, -154},
                                               {-39, 230, -830, 2785, 32366, -2324, 760, -218, 38},
                                               {117, -663, 2222, -6133, 26634, 13070, -3174, 831, -137},
                                               {-77, 457, -1677, 5958, 31175, -4136, 1405, -408, 71},
                                               {98, -560, 1900, -5406, 29240, 9423, -2480, 663, -110}};

// Returns Q15, with the offset that later rounds it. The sum has 64 bits, because a clipped signal overshoots
// its 16 bits.
template <size_t kTaps>
int32_t Interpolate(const int16_t (&coefficients)[kTaps], const int32_t* in) {
  int64_t sum = 1 << 14;
  for (size_t i = 0; i < kTaps; ++i) sum += int64_t{coefficients[i]} * in[i];
  return Sat32(sum);
}

struct Pair {
  int64_t forward;
  int64_t backward;
};
Pair InterpolateBothWays(const int32_t* in1, const int32_t* in2, const int16_t* coefficients) {
  Pair sums{1 << 14, 1 << 14};
  for (int i = 0; i < 9; ++i) {
    sums.forward += int64_t{coefficients[i]} * in1[i];
    sums.backward += int64_t{coefficients[i]} * in2[-i];
  }
  return sums;
}

// Two outputs that lie symmetrically between the inputs, and so share a row of coefficients.
struct MirroredOutputs {
  int in1;
  int in2;
  int out1;
  int out2;
};
constexpr MirroredOutputs k44To32[] = {{0, 17, 1, 7}, {2, 15, 2, 6}, {3, 14, 3, 5}};
constexpr MirroredOutputs k32To22[] = {
    {0, 22, 1, 10}, {2, 20, 2, 9}, {3, 19, 3, 8}, {5, 17, 4, 7}, {6, 16, 5, 6}};

constexpr int32_t ToQ15(int32_t sample) { return Sat32((int64_t{sample} << 15) + (1 << 14)); }

}  // namespace

void VrtcSpl_ResampDotProduct(const int32_t* in1, const int32_t* in2, const int16_t* coefficients,
                              int32_t* out1, int32_t* out2) {
  const Pair sums = InterpolateBothWays(in1, in2, coefficients);
  *out1 = Sat32(sums.forward);
  *out2 = Sat32(sums.backward);
}

void VrtcSpl_DotProdIntToInt(const int32_t* in1, const int32_t* in2, const int16_t* coefficients,
                             int32_t* out1, int32_t* out2) {
  VrtcSpl_ResampDotProduct(in1, in2, coefficients, out1, out2);
}

void VrtcSpl_DotProdIntToShort(const int32_t* in1, const int32_t* in2, const int16_t* coefficients,
                               int16_t* out1, int16_t* out2) {
  const Pair sums = InterpolateBothWays(in1, in2, coefficients);
  *out1 = Sat16(Sat32(sums.forward >> 15));
  *out2 = Sat16(Sat32(sums.backward >> 15));
}

// `out` may be `in`, so an output is stored only when no later one of its block reads what stood there.

void VrtcSpl_Resample48khzTo32khz(const int32_t* in, int32_t* out, int blocks) {
  for (int block = 0; block < blocks; ++block, in += 3, out += 2) {
    for (int row = 0; row < 2; ++row) out[row] = Interpolate(kCoefficients48To32[row], in + row);
  }
}

void VrtcSpl_Resample32khzTo24khz(const int32_t* in, int32_t* out, int blocks) {
  for (int block = 0; block < blocks; ++block, in += 4, out += 3) {
    for (int row = 0; row < 3; ++row) out[row] = Interpolate(kCoefficients32To24[row], in + row);
  }
}

void VrtcSpl_Resample44khzTo32khz(const int32_t* in, int32_t* out, int blocks) {
  for (int block = 0; block < blocks; ++block, in += 11, out += 8) {
    std::array<int32_t, 8> result;
    result[0] = ToQ15(in[3]);
    result[4] = Interpolate(kCoefficients44To32[3], in + 5);
    for (int row = 0; const auto& [in1, in2, out1, out2] : k44To32) {
      VrtcSpl_ResampDotProduct(in + in1, in + in2, kCoefficients44To32[row++], &result[out1], &result[out2]);
    }
    std::ranges::copy(result, out);
  }
}

void VrtcSpl_32khzTo22khzIntToInt(const int32_t* in, int32_t* out, int blocks) {
  for (int block = 0; block < blocks; ++block, in += 16, out += 11) {
    std::array<int32_t, 11> result;
    result[0] = ToQ15(in[3]);
    for (int row = 0; const auto& [in1, in2, out1, out2] : k32To22) {
      VrtcSpl_DotProdIntToInt(in + in1, in + in2, kCoefficients32To22[row++], &result[out1], &result[out2]);
    }
    std::ranges::copy(result, out);
  }
}
