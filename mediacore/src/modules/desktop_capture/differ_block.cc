#include "modules/desktop_capture/differ_block.h"

#include <emmintrin.h>

#include <cstddef>
#include <cstring>

#include "system_wrappers/cpu_info.h"

namespace VoctaRTC {
namespace {

constexpr int kBytesPerPixel = 4;

template <int kWidth>
int BlockDifferenceSse2(const uint8_t* image1, const uint8_t* image2, int stride) {
  for (ptrdiff_t y = 0; y < kBlockSize; ++y) {
    const auto* row1 = reinterpret_cast<const __m128i*>(image1 + y * stride);
    const auto* row2 = reinterpret_cast<const __m128i*>(image2 + y * stride);
    __m128i sums = _mm_setzero_si128();
    for (size_t i = 0; i < kWidth * kBytesPerPixel / sizeof(__m128i); ++i) {
      sums = _mm_adds_epu16(sums, _mm_sad_epu8(_mm_loadu_si128(row1 + i), _mm_loadu_si128(row2 + i)));
    }
    if (_mm_extract_epi16(sums, 0) != 0 || _mm_extract_epi16(sums, 4) != 0) return 1;
  }
  return 0;
}

}  // namespace

bool RowsDiffer(const uint8_t* image1, const uint8_t* image2, int stride, int length, int rows) {
  for (ptrdiff_t y = 0; y < rows; ++y) {
    if (std::memcmp(image1 + y * stride, image2 + y * stride, length) != 0) return true;
  }
  return false;
}

int BlockDifference_C(const uint8_t* image1, const uint8_t* image2, int stride) {
  return RowsDiffer(image1, image2, stride, kBlockSize * kBytesPerPixel, kBlockSize);
}

int BlockDifference_SSE2_W32(const uint8_t* image1, const uint8_t* image2, int stride) {
  return BlockDifferenceSse2<32>(image1, image2, stride);
}

int BlockDifference_SSE2_W16(const uint8_t* image1, const uint8_t* image2, int stride) {
  return BlockDifferenceSse2<16>(image1, image2, stride);
}

int BlockDifference(const uint8_t* image1, const uint8_t* image2, int stride) {
  static const auto routine = Vrtc_GetCPUInfo(kSse2) ? BlockDifference_SSE2_W32 : BlockDifference_C;
  return routine(image1, image2, stride);
}

}  // namespace VoctaRTC
