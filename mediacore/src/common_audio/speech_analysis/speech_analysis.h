// Analysis of speech in frames of 30 ms at 16 kHz: the split into two bands of 240 samples at 8 kHz, and the
// lower band's pitch in four subframes. Nothing here allocates; each state is the caller's and serves one
// stream.
#pragma once

#include <array>

namespace speech_analysis {

inline constexpr int kFrameLength = 480;
inline constexpr int kBandLength = 240;
inline constexpr int kLookahead = 24;
inline constexpr int kSubframes = 4;
inline constexpr int kSubframeLength = kBandLength / kSubframes;
inline constexpr int kMinLag = 20;
inline constexpr int kMaxLag = 140;

// How a pitch filter's output changes with the gain of each subframe.
using GainDerivatives = std::array<std::array<double, kBandLength + kLookahead>, kSubframes>;

}  // namespace speech_analysis

// --- Small filters and linear prediction ---

// r[k] for the lags 0 to `order`.
void VrtcIsac_AutoCorr(double* r, const double* x, int length, int order);
// The polynomial a[0..order] and the reflection coefficients k[0..order - 1] of an autocorrelation. Returns
// the error of the prediction; for silence 0, with a = 1, 0, 0, ...
double VrtcIsac_LevDurb(double* a, double* k, const double* r, int order);
// Filters in place. The `order` values before `samples` must be the previous outputs.
void VrtcIsac_AllPoleFilter(double* samples, const double* a, int length, int order);
// A high-pass of second order, at about 50 Hz when the sampling rate is 8 kHz. The state has 2 values.
void VrtcIsac_Highpass(const double* in, double* out, double* state, int length);
// Two first-order all-passes in a row, in place.
void VrtcIsac_AllpassFilterForDec(double* samples, const double* coefficients, int length, double* state);
// Brings at most 240 samples to half the rate and twice the amplitude. The state has 5 values.
void VrtcIsac_DecimateAllpass(const double* in, double* state, int length, double* out);

// --- Two bands ---

// The factors of the split's two all-pass branches. The composite filter is both in a row.
inline constexpr float VrtcIsac_kUpperApFactorsFloat[] = {0.0347f, 0.3826f};
inline constexpr float VrtcIsac_kLowerApFactorsFloat[] = {0.1544f, 0.744f};
inline constexpr float VrtcIsac_kCompositeApFactorsFloat[] = {0.0347f, 0.1544f, 0.3826f, 0.744f};

struct PreFilterbankState {
  struct Branch {
    std::array<float, speech_analysis::kLookahead> waiting = {};  // newest first
    std::array<float, 2> forward = {};
    std::array<float, 2> lookahead = {};
  };

  std::array<float, 2> high_pass = {};
  Branch upper;  // the odd samples
  Branch lower;  // the even ones
};

void VrtcIsac_InitPreFilterbank(PreFilterbankState* state);
// Takes away the offset of 480 samples and splits them twice. `lower` and `upper` are 24 samples late and
// keep their phase through a split and a join; the look-ahead bands are up to date, and for analysis only.
void VrtcIsac_SplitAndFilterFloat(const float* in, float* lower, float* upper, double* lower_lookahead,
                                  double* upper_lookahead, PreFilterbankState* state);

// --- The pitch filter ---
// Takes from each sample a damped copy of the signal one lag earlier. Lags and gains are those at the end of
// the four subframes. A lag may have a fraction; it is limited to 18 to 180.

struct PitchFilterState {
  static constexpr int kHistory = 190;

  std::array<double, kHistory> history = {};
  std::array<double, 4> damper = {};  // its last inputs, oldest first
  double previous_lag = 50;
  double previous_gain = 0;
};

void VrtcIsac_InitPitchFilter(PitchFilterState* state);
// Filters 240 samples.
void VrtcIsac_PitchfilterPre(const double* in, double* out, PitchFilterState* state, const double* lags,
                             const double* gains);
// Filters 264 samples, of which the last 24 don't enter the state.
void VrtcIsac_PitchfilterPre_la(const double* in, double* out, PitchFilterState* state, const double* lags,
                                const double* gains);
// Filters 264 samples as a trial, which leaves the state alone.
void VrtcIsac_PitchfilterPre_gains(const double* in, double* out,
                                   speech_analysis::GainDerivatives& derivatives,
                                   const PitchFilterState* state, const double* lags, const double* gains);
// Brings the pitch back, a little stronger than it was: multiplies the caller's gains by -1.3. Filters 240
// samples.
void VrtcIsac_PitchfilterPost(const double* in, double* out, PitchFilterState* state, const double* lags,
                              double* gains);

// --- Pitch analysis ---

struct WeightingFilterState {
  static constexpr int kOrder = 6;

  std::array<double, speech_analysis::kBandLength> previous_input = {};
  std::array<double, kOrder> previous_weighted = {};
};

struct PitchAnalysisState {
  std::array<double, 72> decimated = {};  // at 4 kHz, as far back as the longest lag
  std::array<double, 5> decimator = {};
  std::array<double, 2> high_pass = {};
  std::array<double, speech_analysis::kLookahead> whitened_tail = {};
  std::array<double, speech_analysis::kLookahead> input_tail = {};
  WeightingFilterState weighting;
  PitchFilterState whitened_filter;
  PitchFilterState lookahead_filter;
};

void VrtcIsac_InitWeightingFilter(WeightingFilterState* state);
// Flattens the formants of 240 samples: a little for `weighted`, much for `whitened`.
void VrtcIsac_WeightingFilter(const double* in, double* weighted, double* whitened,
                              WeightingFilterState* state);

void VrtcIsac_InitPitchAnalysis(PitchAnalysisState* state);
// Finds a lag for each half of 240 weighted samples and gives each twice. A strong previous pitch draws the
// first one towards it.
void VrtcIsac_InitializePitch(const double* weighted, double previous_lag, double previous_gain,
                              PitchAnalysisState* state, double* lags);
// Finds the four lags (20 to 140) and gains (0 to 0.45) of 240 samples of the lower look-ahead band. `out`
// gets the previous 24 samples and these, without their pitch.
void VrtcIsac_PitchAnalysis(const double* in, double* out, PitchAnalysisState* state, double* lags,
                            double* gains);
