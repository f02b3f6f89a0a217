/*
 * Applies the perceptual filters to a half-band, and undoes them. Both directions go through the
 * subframes in order, build a Lattice from that subframe's gain and reflection coefficients, and
 * run its stages. The analysis runs stage by stage over 40 samples, while the synthesis takes each
 * sample through the stages from the last to the first. State passes from one subframe and call to
 * the next, even where the coefficients change.
 */
#include "codecs/isac/fixed/signal/lattice.h"

#include <emmintrin.h>

#include <span>

#include "codecs/isac/fixed/arithmetic.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace isacfix {
namespace {

using spl::Sat16;
using spl::Sat32;

// Coefficients of one subframe: reflections as sines, with cosines derived from them. `sine`
// points into the Filters passed in, which must outlive this object.
struct Lattice {
  Lattice(const Filters& filters, int subframe, Half half)
      : order(OrderOf(half)), sine(&filters.reflections[ShapeStart(subframe, half)]) {
    VrtcSpl_SqrtOfOneMinusXSquared(sine, order, cosine.data());
    // Q17 becomes Q32 here and Q25 at the end. A gain of 1 with a single cosine of 0.5 goes from
    // 2^32 to 2^31, and then to 2^24.
    int64_t gain_q32 = int64_t{filters.gains[2 * subframe + half]} << 15;
    for (int k = 0; k < order; ++k) {
      // The root of nearly 1 may have been rounded up past 16 bits.
      if (cosine[k] < 0) cosine[k] = spl::kMax16;
      gain_q32 = gain_q32 * cosine[k] >> 15;
    }
    gain_q25 = Sat32(gain_q32 >> 7);
  }

  int order;
  const int16_t* sine;
  std::array<int16_t, kLowOrder> cosine;
  int32_t gain_q25;  // with all cosines in it
};

// Filters in place. A stage turns the pair (f, g), which is one multiplication for the processor's 16-bit
// vectors.
void VrtcIsacfix_FilterArLoop(auto order, const Lattice& lattice, SynthesisLatticeState& state,
                              std::span<int16_t> samples) {
  __m128i turns[kLowOrder], g[kLowOrder + 1];
  for (int k = 0; k < order; ++k) {
    const int16_t sine = lattice.sine[k], cosine = lattice.cosine[k];
    // One multiply-add gives both f * cosine - g * sine and f * sine + g * cosine. With sine 0.6,
    // cosine 0.8, f = 1000 and g = 200 they are 680 and 760.
    turns[k] = _mm_setr_epi16(cosine, static_cast<int16_t>(-sine), sine, cosine, 0, 0, 0, 0);
    g[k] = _mm_set1_epi16(state[k]);
  }
  for (int16_t& sample : samples) {
    __m128i f = _mm_set1_epi16(sample);
    // Going downwards, a stage reads g[k] from the previous sample before stage k - 1 overwrites
    // it.
    for (int k = order - 1; k >= 0; --k) {
      const __m128i sums = _mm_madd_epi16(_mm_unpacklo_epi16(f, g[k]), turns[k]);
      const __m128i rounded = _mm_srai_epi32(_mm_add_epi32(sums, _mm_set1_epi32(16384)), 15);
      const __m128i pair = _mm_packs_epi32(rounded, rounded);
      f = _mm_shufflelo_epi16(pair, 0x00);
      g[k + 1] = _mm_shufflelo_epi16(pair, 0x55);
    }
    g[0] = f;
    sample = static_cast<int16_t>(_mm_cvtsi128_si32(f));
  }
  for (int k = 0; k < order; ++k) state[k] = static_cast<int16_t>(_mm_cvtsi128_si32(g[k]));
}

// Rounds halves away from zero: 7 / 2 gives 4 and -7 / 2 gives -4. The saturating addition keeps
// the rounding term from wrapping.
int16_t RoundedQuotient(int32_t value, int32_t divisor) {
  if (divisor == 0) return 0;
  return Sat16(AddSat32(value, value < 0 ? -divisor / 2 : divisor / 2) / divisor);
}

}  // namespace

// Inverts one synthesis stage: it solves f' = cosine * f - sine * g for f, then forms the new g
// from that f. The division uses a reciprocal in Q16, so a cosine of 16384 becomes 131071, nearly
// 2.
void VrtcIsacfix_FilterMaLoopC(int16_t sine_q15, int16_t cosine_q15, int32_t& state, LatticeLine& forward,
                               LatticeLine& backward) {
  const int64_t inverse_q16 = VrtcSpl_DivW32W16(spl::kMax32, cosine_q15);
  int64_t delayed = state;
  for (int n = 0; n < kSubframeLength; ++n) {
    const int64_t f = forward[n] = Sat32((forward[n] + (sine_q15 * delayed >> 15)) * inverse_q16 >> 16);
    const int32_t g = Sat32((cosine_q15 * delayed + sine_q15 * f) >> 15);
    // The old backward value must be read before it is overwritten; it serves the next sample, or
    // the next call through `state`.
    delayed = backward[n];
    backward[n] = g;
  }
  state = static_cast<int32_t>(delayed);
}

HalfBand VrtcIsacfix_NormLatticeFilterMa(Half half, AnalysisLatticeState& state, const int16_t* in,
                                         const Filters& filters) {
  HalfBand out;
  for (int u = 0; u < kSubframes; ++u) {
    const Lattice lattice(filters, u, half);
    LatticeLine forward;
    for (int n = 0; n < kSubframeLength; ++n) forward[n] = in[u * kSubframeLength + n] * 32768;
    LatticeLine backward = forward;
    for (int k = 0; k < lattice.order; ++k)
      VoctaRtcIsacfix_FilterMaLoopFix(lattice.sine[k], lattice.cosine[k], state[k], forward, backward);
    for (int n = 0; n < kSubframeLength; ++n) {
      // Q15 times Q25 is Q40, and the shift by 31 leaves Q9. The cosines in the gain cancel the
      // divisions made in the stages.
      out[u * kSubframeLength + n] = Sat16(Sat32((int64_t{forward[n]} * lattice.gain_q25 + (1 << 30)) >> 31));
    }
  }
  return out;
}

HalfBand VrtcIsacfix_NormLatticeFilterAr(Half half, SynthesisLatticeState& state, const WideHalfBand& in,
                                         const Filters& filters) {
  HalfBand out;
  for (int u = 0; u < kSubframes; ++u) {
    const Lattice lattice(filters, u, half);
    const int start = u * kSubframeLength;
    // Dividing Q25 by the Q25 gain gives Q0. This comes before the lattice, whose stages then work
    // in place on 16-bit samples.
    for (int n = start; n < start + kSubframeLength; ++n) out[n] = RoundedQuotient(in[n], lattice.gain_q25);
    WithOrder(lattice.order, [&](auto order) {
      VrtcIsacfix_FilterArLoop(order, lattice, state, std::span(out).subspan(start, kSubframeLength));
    });
  }
  return out;
}

}  // namespace isacfix
