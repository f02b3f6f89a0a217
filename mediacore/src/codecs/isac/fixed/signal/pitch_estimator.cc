#include "codecs/isac/fixed/signal/pitch_estimator.h"

#include <optional>

#include "codecs/isac/fixed/arithmetic.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace isacfix {
namespace {

// These count samples at 4 kHz.
constexpr int kHistory = PitchAnalysis::kHistory;
constexpr int kHalfLength = 60;
constexpr int kLags = 65;
constexpr int kLagOffset = 7;  // from a place in `Scores` to its lag

constexpr int kPeaks = 4;
constexpr int16_t kACoefQ12[] = {4096, -3072, 1024};
constexpr int kLogLagWinQ8[] = {-594, -256, -7};

// Logarithms in Q8, at the places 1 to 65. A 0 at either end gives each its neighbours.
using Scores = std::array<int32_t, kLags + 2>;

// The normalised correlations of 60 samples with what lies before them.
Scores PCorr2Q32(const int16_t* half) {
  const int shift = VrtcSpl_GetScalingSquare(half - kHistory, kHistory + kHalfLength, kHalfLength);
  std::array<int32_t, kLags> cross;
  VoctaRtcSpl_CrossCorrelation(cross.data(), half, half - kLagOffset - 1, kHalfLength, kLags, shift, -1);
  const int16_t* earlier = half - kLagOffset;
  int32_t energy = VrtcSpl_DotProductWithScale(earlier, earlier, kHalfLength, shift);
  Scores scores = {};
  for (int place = 1; place <= kLags; ++place) {
    --earlier;
    energy += (earlier[0] * earlier[0] >> shift) - (earlier[kHalfLength] * earlier[kHalfLength] >> shift);
    if (cross[place - 1] > 0) scores[place] = std::max(256, Log2Q8(cross[place - 1]) - (Log2Q8(energy) >> 1));
  }
  return scores;
}

void FavourPreviousLag(Scores& scores, int old_lag_q8, int old_gain_q12) {
  const int strength = std::min((old_gain_q12 * old_gain_q12) >> 10, 3276);
  for (int place = 1; place <= kLags; ++place) {
    if (scores[place] <= 0) continue;
    const int octaves = Log2Q8(place + kLagOffset) - (Log2Q8(old_lag_q8) - 2304);
    const int nearness = Exp2Q10(-((((octaves * octaves) >> 6) * 177) >> 8));
    scores[place] += Log2Q8(1024 + ((strength * nearness) >> 13)) - 2560;
  }
}

void FavourFirstHalf(Scores& scores, int first_place_q8) {
  for (int place = 1; place <= kLags; ++place) {
    const int distance = 256 * place - first_place_q8;
    scores[place] += (Log2Q8(place << 7) - Log2Q8(((distance * distance) >> 8) + first_place_q8 / 2)) >> 1;
  }
}

// Returns the highest score.
int32_t Taper(Scores& scores) {
  for (int i = 0; i < std::ssize(kLogLagWinQ8); ++i) {
    scores[1 + i] += kLogLagWinQ8[i];
    scores[kLags - i] += kLogLagWinQ8[i];
  }
  return *std::max_element(scores.begin() + 1, scores.end() - 1);
}

struct Peak {
  int place_q8;
  int32_t score;
};

// The top of the parabola through a peak and its neighbours.
Peak Interpolate(const Scores& scores, int place) {
  const int32_t slope = scores[place + 1] - scores[place - 1];
  const int32_t bend = 2 * scores[place] - scores[place - 1] - scores[place + 1];
  const int offset_q8 = slope * 128 / bend;
  return {256 * place + offset_q8, scores[place] + ((slope * offset_q8) >> 10)};
}

// The lag in Q8 at 8 kHz of the best among the highest peaks. `bias` (Q8) is what an octave more costs.
std::optional<int> BestLag(const Scores& scores, int32_t threshold, int bias) {
  std::array<int, kLags> places;
  auto end = places.begin();
  for (int place = 1; place <= kLags; ++place) {
    if (scores[place] > threshold && scores[place] >= scores[place - 1] && scores[place] > scores[place + 1])
      *end++ = place;
  }
  const auto highest = std::min(places.begin() + kPeaks, end);
  std::partial_sort(places.begin(), highest, end,
                    [&](int a, int b) { return scores[a] != scores[b] ? scores[a] > scores[b] : a < b; });

  std::optional<Peak> best;
  for (const int place : std::span(places.begin(), highest)) {
    Peak peak = Interpolate(scores, place);
    peak.score += (((Log2Q8(peak.place_q8 + 256 * kLagOffset) - 2048) * bias) >> 8) + 256;
    if (!best || peak.score > best->score) best = peak;
  }
  if (!best) return std::nullopt;
  return 2 * (best->place_q8 + 256 * kLagOffset);
}

}  // namespace

PitchLagsQ7 VrtcIsacfix_InitialPitch(const int16_t* in, PitchAnalysis& state) {
  std::array<int16_t, kHistory + 2 * kHalfLength> signal;
  int16_t* const frame = std::ranges::copy(state.decimated, signal.data()).out;
  VrtcIsacfix_DecimateAllpass32(in, state.decimator, frame);
  VrtcSpl_FilterARFastQ12(frame, frame, kACoefQ12, std::size(kACoefQ12), 2 * kHalfLength);
  std::copy(signal.end() - kHistory, signal.end(), state.decimated.begin());

  Scores first = PCorr2Q32(frame);
  Scores second = PCorr2Q32(frame + kHalfLength);
  const int old_lag = state.gain_filter.old_lag * 2;
  FavourPreviousLag(first, old_lag, state.gain_filter.old_gain);
  const int32_t threshold = std::max(Taper(first), Taper(second) - 4) - 1000;
  const int first_lag = BestLag(first, threshold, -42).value_or(old_lag);
  FavourFirstHalf(second, first_lag / 2 - 256 * kLagOffset);
  const auto early = static_cast<int16_t>(first_lag >> 1);
  const auto late = static_cast<int16_t>(BestLag(second, threshold, -82).value_or(first_lag) >> 1);
  return {early, early, late, late};
}

Pitch VrtcIsacfix_PitchAnalysis(const HalfBandAhead& low, HalfBandAhead& remainder, PitchAnalysis& state) {
  Pitch pitch;
  pitch.lags = VrtcIsacfix_InitialPitch(&low[kLookahead], state);
  pitch.gains = VrtcIsacfix_PitchFilterGains(&low[kLookahead], state.gain_filter, pitch.lags);
  VrtcIsacfix_PitchFilter(low.data(), remainder.data(), state.ahead_filter, pitch, kPreFilterAhead);
  return pitch;
}

}  // namespace isacfix
