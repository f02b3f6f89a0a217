#include <algorithm>
#include <array>
#include <new>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"
#include "common_audio/signal_processing/trigonometry.h"

namespace {

constexpr int kMaxStages = 10;
constexpr int kMaxPoints = 1 << kMaxStages;

// A full turn in 1024 steps, Q15. A quarter further on stands the cosine.
constexpr auto kSinTable1024 = [] {
  std::array<int16_t, 1024> table{};
  for (int i = 0; i <= 256; ++i) {
    const auto sine = static_cast<int16_t>(32767 * spl::SineOfTurn(i / 1024.0));
    table[i] = table[512 - i] = sine;
    if (i > 0) table[512 + i] = table[1024 - i] = static_cast<int16_t>(-sine);
  }
  return table;
}();

constexpr int Reverse(int index, int bits) {
  int reversed = 0;
  for (int bit = 0; bit < bits; ++bit) reversed |= ((index >> bit) & 1) << (bits - 1 - bit);
  return reversed;
}

// The pairs of indices that trade places, one after the other.
template <int kStages, int kLength>
constexpr auto SwapPairs() {
  std::array<int16_t, kLength> pairs{};
  int length = 0;
  for (int i = 0; i < 1 << kStages; ++i) {
    const int reversed = Reverse(i, kStages);
    if (reversed <= i) continue;
    pairs[length++] = static_cast<int16_t>(i);
    pairs[length++] = static_cast<int16_t>(reversed);
  }
  return pairs;
}
constexpr auto index_7 = SwapPairs<7, 112>();
constexpr auto index_8 = SwapPairs<8, 240>();

void SwapValues(int16_t* data, int a, int b) {
  std::swap_ranges(data + 2 * a, data + 2 * a + 2, data + 2 * b);
}

template <size_t kLength>
void SwapAll(int16_t* data, const std::array<int16_t, kLength>& pairs) {
  for (size_t i = 0; i < kLength; i += 2) SwapValues(data, pairs[i], pairs[i + 1]);
}

enum class Direction { kForward, kInverse };

struct Product {
  int32_t real;
  int32_t imaginary;
};

// One stage of butterflies between values `half` apart, its results shifted right by `shift`. The accurate
// form keeps 14 more bits until then, and rounds.
template <Direction kDirection, bool kAccurate>
void RunStage(int16_t* data, int points, int half, int shift) {
  const auto multiply = [](int16_t wr, int16_t wi, const int16_t* x) -> Product {
    const int32_t real = wr * x[0] - wi * x[1];
    const int32_t imaginary = wr * x[1] + wi * x[0];
    if constexpr (kAccurate) return {(real + 1) >> 1, (imaginary + 1) >> 1};
    return {real >> 15, imaginary >> 15};
  };
  const int extra_bits = kAccurate ? 14 : 0;
  const int32_t round = kAccurate ? (1 << 13) << shift : 0;
  const auto scale = [=](int32_t sum) { return static_cast<int16_t>((sum + round) >> (shift + extra_bits)); };

  const int step = 512 / half;
  for (int block = 0; block < points; block += 2 * half) {
    for (int j = 0; j < half; ++j) {
      const int16_t sine = kSinTable1024[j * step];
      const auto wi = static_cast<int16_t>(kDirection == Direction::kForward ? -sine : sine);
      int16_t* upper = data + 2 * (block + j);
      int16_t* lower = upper + 2 * half;
      const Product t = multiply(kSinTable1024[j * step + 256], wi, lower);
      const int32_t real = upper[0] * (1 << extra_bits);
      const int32_t imaginary = upper[1] * (1 << extra_bits);
      upper[0] = scale(real + t.real);
      upper[1] = scale(imaginary + t.imaginary);
      lower[0] = scale(real - t.real);
      lower[1] = scale(imaginary - t.imaginary);
    }
  }
}

// The shift that keeps the next stage's results inside 16 bits: a butterfly can grow a value by 1 + sqrt(2).
int ShiftFor(const int16_t* data, int points) {
  const int max = VoctaRtcSpl_MaxAbsValueW16(data, 2 * points);
  return (max > 13573) + (max > 27146);
}

}  // namespace

void VrtcSpl_ComplexBitReverse(int16_t* data, int stages) {
  if (stages == 7) return SwapAll(data, index_7);
  if (stages == 8) return SwapAll(data, index_8);
  for (int i = 0; i < 1 << stages; ++i) {
    if (const int reversed = Reverse(i, stages); i < reversed) SwapValues(data, i, reversed);
  }
}

int VrtcSpl_ComplexFFT(int16_t* data, int stages, int mode) {
  if (stages > kMaxStages) return -1;
  const int points = 1 << stages;
  const auto run_stage =
      mode == 0 ? RunStage<Direction::kForward, false> : RunStage<Direction::kForward, true>;
  for (int half = 1; half < points; half *= 2) run_stage(data, points, half, 1);
  return 0;
}

int VrtcSpl_ComplexIFFT(int16_t* data, int stages, int mode) {
  if (stages > kMaxStages) return -1;
  const int points = 1 << stages;
  const auto run_stage =
      mode == 0 ? RunStage<Direction::kInverse, false> : RunStage<Direction::kInverse, true>;
  int scale = 0;
  for (int half = 1; half < points; half *= 2) {
    const int shift = ShiftFor(data, points);
    run_stage(data, points, half, shift);
    scale += shift;
  }
  return scale;
}

VrtcSpl_RealFftHandle* VrtcSpl_CreateRealFFTC(int order) {
  if (order < 1 || order > kMaxStages) return nullptr;
  return new (std::nothrow) VrtcSpl_RealFftHandle{order};
}

void VrtcSpl_FreeRealFFTC(VrtcSpl_RealFftHandle* self) { delete self; }

int VrtcSpl_RealForwardFFTC(VrtcSpl_RealFftHandle* self, const int16_t* real_in, int16_t* complex_out) {
  const int points = 1 << self->order;
  int16_t buffer[2 * kMaxPoints];
  for (int i = 0; i < points; ++i) {
    buffer[2 * i] = real_in[i];
    buffer[2 * i + 1] = 0;
  }
  VrtcSpl_ComplexBitReverse(buffer, self->order);
  const int result = VrtcSpl_ComplexFFT(buffer, self->order, 1);
  std::copy_n(buffer, points + 2, complex_out);
  return result;
}

int VrtcSpl_RealInverseFFTC(VrtcSpl_RealFftHandle* self, const int16_t* complex_in, int16_t* real_out) {
  const int points = 1 << self->order;
  int16_t buffer[2 * kMaxPoints];
  std::copy_n(complex_in, points + 2, buffer);
  // The upper half mirrors the lower one, conjugated.
  for (int i = points + 2; i < 2 * points; i += 2) {
    buffer[i] = complex_in[2 * points - i];
    buffer[i + 1] = static_cast<int16_t>(-complex_in[2 * points - i + 1]);
  }
  VrtcSpl_ComplexBitReverse(buffer, self->order);
  const int scale = VrtcSpl_ComplexIFFT(buffer, self->order, 1);
  for (int i = 0; i < points; ++i) real_out[i] = buffer[2 * i];
  return scale;
}
