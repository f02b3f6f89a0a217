/*
 * Filters a frame in granules of 12 samples: each granule is read from the history one lag back,
 * scaled by the gain, damped and subtracted from the input. Lag and gain glide from the previous
 * subframe's values to the current ones in five steps. One routine serves the plain, look-ahead,
 * trial and restoring filters; it works on a copy of the state, which the caller stores or drops.
 * For a trial, the derivatives by the four gains run through the same delay and damping alongside
 * the signal.
 */
#include <algorithm>
#include <cmath>

#include "common_audio/speech_analysis/inner_loops.h"
#include "common_audio/speech_analysis/speech_analysis.h"

using namespace speech_analysis;

namespace {

// Lag and gain stay the same for a granule, and the shortest lag reaches back beyond it: its samples don't
// depend on each other.
constexpr int kGranuleLength = 12;
constexpr int kGranulesPerSubframe = kSubframeLength / kGranuleLength;
constexpr double kShortestLag = 18;
constexpr double kLongestLag = 180;
constexpr int kHistory = PitchFilterState::kHistory;

using Granule = std::array<double, kGranuleLength>;
using Damper = decltype(PitchFilterState::damper);
using Taps = std::array<double, 9>;
// A frame and its look-ahead, behind what came before.
using Signal = std::array<double, kHistory + kBandLength + kLookahead>;

// Symmetric, and adds up to 1: a steady signal passes unchanged, and everything is delayed by two
// samples. Pitch::Of counts these two as part of the lag.
constexpr double kDampFilter[] = {-0.07, 0.25, 0.64, 0.25, -0.07};

// Delays in eighths of a sample. The last three mirror those before the whole sample.
constexpr auto kIntrpCoef = [] {
  std::array<Taps, 8> rows = {{
      {-0.02239172458614, 0.06653315052934, -0.16515880017569, 0.60701333734125, 0.64671399919202,
       -0.20249000396417, 0.09926548334755, -0.04765933793109, 0.01754159521746},
      {-0.01985640750434, 0.05816126837866, -0.13991265473714, 0.44560418147643, 0.79117042386876,
       -0.20266133815188, 0.09585268418555, -0.04533310458084, 0.01654127246314},
      {-0.01463300534216, 0.0422988847506, -0.09897034715253, 0.28284326017787, 0.90385267956632,
       -0.16976950138649, 0.07704272393639, -0.03584218578311, 0.01295781500709},
      {-0.00764851320885, 0.02184035544377, -0.04985561057281, 0.13083306574393, 0.97545011664662,
       -0.10177807997561, 0.04400901776474, -0.02010737175166, 0.00719783432422},
      {0, 0, 0, 0, 0.99999999999999, 0, 0, 0, 0},
  }};
  for (int row = 5; row < 8; ++row) std::ranges::reverse_copy(rows[8 - row], rows[row].begin());
  return rows;
}();

struct Pitch {
  static Pitch Of(double lag, double gain) {
    lag = std::clamp(lag, kShortestLag, kLongestLag);
    // A lag of 40 gives offset 42 and row 4, whose middle tap reads 38 samples back; the damper
    // adds the other 2. A tie can round to eight eighths: 21.5 gives offset 24 and 8, which
    // becomes offset 23 and row 0.
    const int offset = static_cast<int>(std::lrint(lag + 1.5 + 0.5));
    const int eighths = static_cast<int>(std::lrint(8 * (offset - lag - 1.5) - 0.5));
    return {offset - eighths / 8, &kIntrpCoef[eighths % 8], gain};
  }

  // The signal one lag before the granule that begins at `position`.
  VRTC_INLINE Granule Delayed(const Signal& signal, int position) const {
    Granule delayed = {};
    // The newest sample read is at position - offset + 19. The shortest lag, 18, gives an offset
    // of 20, so that is still before the granule; the longest gives 182, within the 190 samples of
    // history.
    for (int m = 0; m < std::ssize(*taps); ++m) {
      for (int n = 0; n < kGranuleLength; ++n) delayed[n] += signal[position - offset + m + n] * (*taps)[m];
    }
    return delayed;
  }

  int offset;
  const Taps* taps;
  double gain;
};

VRTC_INLINE Granule Damp(const Granule& in, Damper& state) {
  constexpr int kMemory = std::tuple_size_v<Damper>;
  double line[kMemory + kGranuleLength];
  std::ranges::copy(in, std::ranges::copy(state, line).out);
  // Keeps the last four inputs for the next granule, once the old ones have been copied into the
  // line.
  std::copy_n(line + kGranuleLength, kMemory, state.begin());
  Granule out = {};
  for (int l = 0; l <= kMemory; ++l) {
    for (int n = 0; n < kGranuleLength; ++n) out[n] += line[kMemory + n - l] * kDampFilter[l];
  }
  return out;
}

// How the output follows each subframe's gain: through the gain's own share in a granule, and through what
// that has left in the history.
struct Derivatives {
  VRTC_INLINE void BeginGranule(int subframe) {
    // The shares follow the glide of the gain: in the second of five steps the gain is 0.6 of the
    // previous subframe's and 0.4 of this one's. The limit matters after a jump of the lag, where
    // the first share starts at 1.
    shares[subframe] = std::min(shares[subframe] + 0.2, 1.0);
    if (subframe > 0) shares[subframe - 1] -= 0.2;
    begun = subframe + 1;
  }

  VRTC_INLINE void Filter(const Pitch& pitch, const Granule& delayed, int position) {
    for (int j = 0; j < begun; ++j) {
      Granule change = pitch.Delayed(signals[j], position);
      // The product rule: the gain times the change of the delayed signal, plus the gain's own
      // change times that signal. The result serves both as the change of the output and as that
      // of the history, since the history is input plus output and the input doesn't depend on the
      // gains.
      for (int n = 0; n < kGranuleLength; ++n) change[n] = pitch.gain * change[n] + shares[j] * delayed[n];
      const Granule damped = Damp(change, dampers[j]);
      for (int n = 0; n < kGranuleLength; ++n) signals[j][position + n] = -damped[n];
    }
  }

  std::array<Signal, kSubframes> signals = {};
  std::array<Damper, kSubframes> dampers = {};
  std::array<double, kSubframes> shares = {};
  int begun = 0;
};

// Returns the state after the frame's 240 samples, also where `length` includes the look-ahead.
PitchFilterState FilterFrame(const double* in, double* out, int length, PitchFilterState state,
                             const double* lags, const double* gains, Derivatives* derivatives = nullptr) {
  // After a jump of the lag there is no glide: from a previous lag of 50, anything above 75 or
  // below 33.5 starts at once with the new lag and gain.
  if (lags[0] > 1.5 * state.previous_lag || lags[0] < 0.67 * state.previous_lag) {
    state.previous_lag = lags[0];
    state.previous_gain = gains[0];
    if (derivatives != nullptr) derivatives->shares[0] = 1;
  }
  Signal history;
  std::ranges::copy(state.history, history.begin());
  Damper damper = state.damper;
  Pitch pitch = {};

  VoctaRTC::Vectorized([&] {
    for (int at = 0; at < length; at += kGranuleLength) {
      const int subframe = at / kSubframeLength;
      const int step = at % kSubframeLength / kGranuleLength + 1;
      // In the look-ahead the last subframe's lag and gain simply go on.
      if (subframe < kSubframes) {
        const double progress = static_cast<double>(step) / kGranulesPerSubframe;
        pitch = Pitch::Of(std::lerp(state.previous_lag, lags[subframe], progress),
                          std::lerp(state.previous_gain, gains[subframe], progress));
        if (derivatives != nullptr) derivatives->BeginGranule(subframe);
      }
      Granule echo = pitch.Delayed(history, kHistory + at);
      // Must come before the echo is scaled and damped: the derivatives need the bare delayed
      // signal.
      if (derivatives != nullptr) derivatives->Filter(pitch, echo, kHistory + at);
      for (double& sample : echo) sample *= pitch.gain;
      echo = Damp(echo, damper);
      for (int n = 0; n < kGranuleLength; ++n) history[kHistory + at + n] = 2 * in[at + n] - echo[n];
      for (int n = 0; n < kGranuleLength; ++n) out[at + n] = in[at + n] - echo[n];

      // The two granules of the look-ahead are steps 1 and 2, so they always leave here, and
      // neither read a fifth lag nor touch the state.
      if (step < kGranulesPerSubframe) continue;
      state.previous_lag = lags[subframe];
      state.previous_gain = gains[subframe];
      state.damper = damper;
    }
  });
  // These are the last 190 samples before the look-ahead.
  std::copy_n(history.begin() + kBandLength, kHistory, state.history.begin());
  return state;
}

}  // namespace

void VrtcIsac_InitPitchFilter(PitchFilterState* state) { *state = {}; }

void VrtcIsac_PitchfilterPre(const double* in, double* out, PitchFilterState* state, const double* lags,
                             const double* gains) {
  *state = FilterFrame(in, out, kBandLength, *state, lags, gains);
}

void VrtcIsac_PitchfilterPre_la(const double* in, double* out, PitchFilterState* state, const double* lags,
                                const double* gains) {
  *state = FilterFrame(in, out, kBandLength + kLookahead, *state, lags, gains);
}

void VrtcIsac_PitchfilterPre_gains(const double* in, double* out, GainDerivatives& derivatives,
                                   const PitchFilterState* state, const double* lags, const double* gains) {
  Derivatives found;
  FilterFrame(in, out, kBandLength + kLookahead, *state, lags, gains, &found);
  // Skips the part of each signal that stands for the history before the frame; it is zero, as the
  // past doesn't depend on these gains.
  for (int j = 0; j < kSubframes; ++j) {
    std::copy(found.signals[j].begin() + kHistory, found.signals[j].end(), derivatives[j].begin());
  }
}

void VrtcIsac_PitchfilterPost(const double* in, double* out, PitchFilterState* state, const double* lags,
                              double* gains) {
  // The state then remembers the scaled gains as its previous ones, so it can't be shared with a
  // filter that takes the pitch out.
  for (int i = 0; i < kSubframes; ++i) gains[i] *= -1.3;
  VrtcIsac_PitchfilterPre(in, out, state, lags, gains);
}
