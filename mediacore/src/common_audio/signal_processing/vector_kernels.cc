#include "common_audio/signal_processing/vector_kernels.h"

#include <immintrin.h>

#include <array>
#include <cstring>

#include "common_audio/signal_processing/fixed_point.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace spl {
namespace {

// Eight samples and coefficients at a time, four outputs together. Coefficients are reversed, so that they
// lie as the samples do, and filled up with zeros, which meet samples after the output's own.
int DownsampleFast(const int16_t* in, int in_length, int16_t* out, int out_length, const int16_t* b,
                   int b_length, int factor, int delay) {
  constexpr int kMaxVectors = 8;
  const int vectors = (b_length + 7) / 8;
  // The last outputs, past which the input ends too soon, are left to the plain version.
  const int spare = in_length - delay - 1 - (8 * vectors - b_length);
  const int fast = spare < 0 || factor <= 0 ? 0 : std::min(out_length, spare / factor + 1) & ~3;
  if (b_length <= 0 || vectors > kMaxVectors || fast <= 0 ||
      in_length < delay + factor * (out_length - 1) + 1) {
    return VrtcSpl_DownsampleFastC(in, in_length, out, out_length, b, b_length, factor, delay);
  }

  alignas(16) int16_t reversed[8 * kMaxVectors] = {};
  for (int i = 0; i < b_length; ++i) reversed[i] = b[b_length - 1 - i];

  const int16_t* oldest = in + delay - (b_length - 1);
  for (int i = 0; i < fast; i += 4) {
    __m128i sums[4] = {};
    for (int j = 0; j < vectors; ++j) {
      const __m128i coefficients = _mm_load_si128(reinterpret_cast<const __m128i*>(reversed) + j);
      for (int k = 0; k < 4; ++k) {
        const auto* samples = reinterpret_cast<const __m128i*>(oldest + k * factor + 8 * j);
        sums[k] = _mm_add_epi32(sums[k], _mm_madd_epi16(_mm_loadu_si128(samples), coefficients));
      }
    }
    oldest += 4 * factor;

    const auto fold = [](__m128i x, __m128i y) {
      return _mm_add_epi32(_mm_unpacklo_epi32(x, y), _mm_unpackhi_epi32(x, y));
    };
    const __m128i first = fold(sums[0], sums[1]);
    const __m128i second = fold(sums[2], sums[3]);
    const __m128i total = _mm_add_epi32(_mm_unpacklo_epi64(first, second), _mm_unpackhi_epi64(first, second));
    // This rounds as spl::RoundQ12 does.
    const __m128i rounded =
        _mm_srai_epi32(_mm_add_epi32(_mm_srai_epi32(total, 1), _mm_set1_epi32(1 << 10)), 11);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(out + i), _mm_packs_epi32(rounded, rounded));
  }
  if (fast < out_length) {
    VrtcSpl_DownsampleFastC(in, in_length, out + fast, out_length - fast, b, b_length, factor,
                            delay + fast * factor);
  }
  return 0;
}

namespace sse2 {

constexpr int kBytes = 16;
__m128i AddProducts(__m128i a, __m128i b) { return _mm_madd_epi16(a, b); }
#include "common_audio/signal_processing/vector_kernels.inc"

}  // namespace sse2

#pragma clang attribute push(__attribute__((target("avx2"))), apply_to = function)
namespace avx2 {

constexpr int kBytes = 32;
__m256i AddProducts(__m256i a, __m256i b) { return _mm256_madd_epi16(a, b); }
#include "common_audio/signal_processing/vector_kernels.inc"

}  // namespace avx2
#pragma clang attribute pop

}  // namespace

constexpr VectorKernels kSse2Kernels = sse2::MakeKernels("SSE2");
constexpr VectorKernels kAvx2Kernels = avx2::MakeKernels("AVX2");

}  // namespace spl
