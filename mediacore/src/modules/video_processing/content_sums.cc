/*
 * Adds up, for one row of luma, the differences to neighbouring pixels or to the previous frame,
 * in a plain and an SSE2 version. Both add to the sums they are given, so a caller can pass the
 * same struct for row after row. The vector version widens bytes to 16 bits, gathers results in
 * 32-bit lanes and moves them to the 64-bit totals at the end of the row. The two tables at the
 * end pair the routines, so that a caller picks one version as a whole.
 */
#include "modules/video_processing/content_sums.h"

#include <emmintrin.h>

#include <cstdlib>

namespace VoctaRTC {
namespace {

void AddSpatial(const uint8_t* row, int stride, int length, SpatialSums& sums) {
  for (int x = 0; x < length; ++x) {
    const int horizontal = 2 * row[x] - row[x - 1] - row[x + 1];
    const int vertical = 2 * row[x] - row[x - stride] - row[x + stride];
    // The signs still count here, so opposite curves cancel: 200 across and -200 down add 0 to
    // this sum but 200 to each of the other two.
    sums.error += std::abs(horizontal + vertical);
    sums.horizontal_error += std::abs(horizontal);
    sums.vertical_error += std::abs(vertical);
    sums.luma += row[x];
  }
}

void AddTemporal(const uint8_t* row, const uint8_t* previous_row, int length, TemporalSums& sums) {
  for (int x = 0; x < length; ++x) {
    sums.difference += std::abs(row[x] - previous_row[x]);
    sums.luma += row[x];
    sums.luma_squares += row[x] * row[x];
  }
}

// Four sums of 32 bits, which no row of a picture can fill.
class Accumulator {
 public:
  void AddLongs(__m128i values) { lanes_ = _mm_add_epi32(lanes_, values); }
  // Multiplying by 1 serves to add neighbouring words into 32 bits. The words are taken as signed,
  // so they must stay below 32768.
  void AddWords(__m128i values) { AddLongs(_mm_madd_epi16(values, _mm_set1_epi16(1))); }
  uint64_t Total() const {
    uint32_t lanes[4];
    _mm_storeu_si128(reinterpret_cast<__m128i*>(lanes), lanes_);
    return uint64_t{lanes[0]} + lanes[1] + lanes[2] + lanes[3];
  }

 private:
  __m128i lanes_ = _mm_setzero_si128();
};

// Sixteen values of 16 bits.
struct Words {
  __m128i low;
  __m128i high;

  Words operator+(Words other) const {
    return {_mm_add_epi16(low, other.low), _mm_add_epi16(high, other.high)};
  }
  Words operator-(Words other) const {
    return {_mm_sub_epi16(low, other.low), _mm_sub_epi16(high, other.high)};
  }
};

// Loads without alignment, since rows begin inside a border and the neighbours lie one byte to
// either side.
__m128i Load(const uint8_t* pixels) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels)); }

// Interleaving with zero bytes extends each pixel to 16 bits without a sign, which leaves room for
// negative differences.
Words Widen(__m128i bytes) {
  return {_mm_unpacklo_epi8(bytes, _mm_setzero_si128()), _mm_unpackhi_epi8(bytes, _mm_setzero_si128())};
}

// SSE2 has no absolute value for words, so this takes the larger of a value and its negative.
__m128i Abs(__m128i words) { return _mm_max_epi16(words, _mm_sub_epi16(_mm_setzero_si128(), words)); }
// One difference is at most 1020, from 4 * 255, so a pair reaches 2040 and fits a word.
__m128i AbsPairs(Words words) { return _mm_add_epi16(Abs(words.low), Abs(words.high)); }

void AddSpatialSse2(const uint8_t* row, int stride, int length, SpatialSums& sums) {
  Accumulator error, horizontal_error, vertical_error, luma;
  // Steps by 16 with no remainder loop, so a length that isn't a multiple of 16 would read and
  // count pixels past the row.
  for (const uint8_t* at = row; at < row + length; at += 16) {
    const Words centre = Widen(Load(at));
    const Words horizontal = centre + centre - Widen(Load(at - 1)) - Widen(Load(at + 1));
    const Words vertical = centre + centre - Widen(Load(at - stride)) - Widen(Load(at + stride));
    error.AddWords(AbsPairs(horizontal + vertical));
    horizontal_error.AddWords(AbsPairs(horizontal));
    vertical_error.AddWords(AbsPairs(vertical));
    luma.AddWords(_mm_add_epi16(centre.low, centre.high));
  }
  sums.error += error.Total();
  sums.horizontal_error += horizontal_error.Total();
  sums.vertical_error += vertical_error.Total();
  sums.luma += luma.Total();
}

void AddTemporalSse2(const uint8_t* row, const uint8_t* previous_row, int length, TemporalSums& sums) {
  Accumulator difference, luma, luma_squares;
  for (int x = 0; x < length; x += 16) {
    const __m128i pixels = Load(row + x);
    const auto [low, high] = Widen(pixels);
    // The sum of absolute differences comes as two 64-bit numbers of at most 8 * 255 = 2040. Their
    // upper halves are 0, so adding them as 32-bit lanes is exact. Against zero, the same
    // instruction adds up the pixels themselves.
    difference.AddLongs(_mm_sad_epu8(pixels, Load(previous_row + x)));
    luma.AddLongs(_mm_sad_epu8(pixels, _mm_setzero_si128()));
    // A lane gets four squares, at most 4 * 65025 = 260100 for each 16 pixels.
    luma_squares.AddLongs(_mm_add_epi32(_mm_madd_epi16(low, low), _mm_madd_epi16(high, high)));
  }
  sums.difference += difference.Total();
  sums.luma += luma.Total();
  sums.luma_squares += luma_squares.Total();
}

}  // namespace

const ContentKernels kPlainContentKernels = {AddSpatial, AddTemporal};
const ContentKernels kSse2ContentKernels = {AddSpatialSse2, AddTemporalSse2};

}  // namespace VoctaRTC
