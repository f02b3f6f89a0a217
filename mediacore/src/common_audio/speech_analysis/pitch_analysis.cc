/*
 * Finds the pitch of one frame of the lower band and takes it out. The high-passed frame yields a
 * weighted signal, in which the lags are searched, and a whitened one, on which two Newton steps
 * improve the gains through trial runs of the pitch filter. Then that filter runs once more to
 * move its state on, and a second filter, with its own state, makes the output from the
 * unprocessed input. Both filters see the frame behind 24 kept samples, so frames must come once
 * each and in order.
 */
#include <algorithm>

#include "common_audio/speech_analysis/inner_loops.h"
#include "common_audio/speech_analysis/speech_analysis.h"

using namespace speech_analysis;

namespace {

constexpr int kLength = kBandLength + kLookahead;
// Keeps 1 - gain at 0.55 or more, so that the height cost stays finite.
constexpr double kMaxGain = 0.45;

using Signal = std::array<double, kLength>;
using Vector = std::array<double, kSubframes>;
using Matrix = std::array<Vector, kSubframes>;

// What it costs that the gains fluctuate; the first is the previous frame's last.
constexpr double kWeight[5][5] = {
    {0.29714285714286, -0.30857142857143, -0.05714285714286, 0.05142857142857, 0.01714285714286},
    {-0.30857142857143, 0.67428571428571, -0.27142857142857, -0.14571428571429, 0.05142857142857},
    {-0.05714285714286, -0.27142857142857, 0.65714285714286, -0.27142857142857, -0.05714285714286},
    {0.05142857142857, -0.14571428571429, -0.27142857142857, 0.67428571428571, -0.30857142857143},
    {0.01714285714286, 0.05142857142857, -0.05714285714286, -0.30857142857143, 0.29714285714286},
};
// Each row of the table adds up to about zero, so five equal gains cost nothing.
constexpr double kFluctuationCost = 3;
// What it costs that the gains are high.
constexpr Vector kHeightCost = {0.005, 0.005, 0.005, 1.33 * 0.005};

// Solves a x = b by a = L D L'. Reads only the lower half of `a`.
Vector Solve(Matrix a, Vector b) {
  // There is no pivoting, so each a[j][j] must be non-zero when it divides. D replaces the
  // diagonal of the copy and L what lies below it, while b is solved forwards in the same pass.
  for (int i = 0; i < kSubframes; ++i) {
    for (int j = 0; j <= i; ++j) {
      for (int k = 0; k < j; ++k) a[i][j] -= a[i][k] * a[j][k] * a[k][k];
      if (j < i) a[i][j] /= a[j][j];
    }
    for (int j = 0; j < i; ++j) b[i] -= a[i][j] * b[j];
  }
  for (int i = kSubframes - 1; i >= 0; --i) {
    b[i] /= a[i][i];
    for (int j = i + 1; j < kSubframes; ++j) b[i] -= a[j][i] * b[j];
  }
  return b;
}

// One of Newton's steps towards the gains that leave the least of the signal, for their costs.
void ImproveGains(const Signal& whitened, const PitchFilterState& filter, const double* lags, double* gains) {
  Signal rest;
  GainDerivatives derivatives;
  VrtcIsac_PitchfilterPre_gains(whitened.data(), rest.data(), derivatives, &filter, lags, gains);

  Vector gradient;
  Matrix hessian = {};
  VoctaRTC::Vectorized([&] {
    // The floor keeps silence from dividing by zero; then the costs alone decide.
    const double energy = std::max(Dot(whitened.data(), whitened.data(), kLength), 1e-30);
    for (int k = 0; k < kSubframes; ++k) {
      const double* const weights = kWeight[k + 1];
      const double height = 1 / (1 - gains[k]);
      // The derivative of rest² / (2 energy), plus those of the two costs. The height cost itself
      // is kHeightCost / (1 - gain): at a gain of 0.45 its slope is 0.005 / 0.55², about 0.0165.
      gradient[k] =
          Dot(rest.data(), derivatives[k].data(), kLength) / energy +
          kFluctuationCost * (weights[0] * filter.previous_gain + Dot(weights + 1, gains, kSubframes)) +
          kHeightCost[k] * height * height;
      for (int m = 0; m <= k; ++m) {
        // Products of first derivatives stand in for the filter's second ones, which are left out.
        hessian[k][m] = Dot(derivatives[k].data(), derivatives[m].data(), kLength) / energy +
                        kFluctuationCost * weights[m + 1];
      }
      hessian[k][k] += 2 * kHeightCost[k] * height * height * height;
    }
  });
  const Vector step = Solve(hessian, gradient);
  for (int k = 0; k < kSubframes; ++k) gains[k] = std::clamp(gains[k] - step[k], 0.0, kMaxGain);
}

// The frame behind the end of the previous one; its own end is kept in turn.
Signal WithTail(const double* frame, std::array<double, kLookahead>& tail) {
  Signal signal;
  std::copy_n(frame, kBandLength, std::ranges::copy(tail, signal.begin()).out);
  std::copy(signal.end() - kLookahead, signal.end(), tail.begin());
  return signal;
}

}  // namespace

void VrtcIsac_InitPitchAnalysis(PitchAnalysisState* state) { *state = {}; }

void VrtcIsac_PitchAnalysis(const double* in, double* out, PitchAnalysisState* state, double* lags,
                            double* gains) {
  double high_passed[kBandLength];
  double weighted[kBandLength];
  double whitened_frame[kBandLength];
  VrtcIsac_Highpass(in, high_passed, state->high_pass.data(), kBandLength);
  VrtcIsac_WeightingFilter(high_passed, weighted, whitened_frame, &state->weighting);
  const Signal whitened = WithTail(whitened_frame, state->whitened_tail);

  PitchFilterState& filter = state->whitened_filter;
  VrtcIsac_InitializePitch(weighted, filter.previous_lag, filter.previous_gain, state, lags);
  std::fill_n(gains, kSubframes, 0.27);
  for (int step = 0; step < 2; ++step) ImproveGains(whitened, filter, lags, gains);

  double unused[kBandLength];
  // The trials left the state alone. This run, with the final gains, advances it by 240 samples;
  // the last 24 come again as the next frame's tail.
  VrtcIsac_PitchfilterPre(whitened.data(), unused, &filter, lags, gains);
  VrtcIsac_PitchfilterPre_la(WithTail(in, state->input_tail).data(), out, &state->lookahead_filter, lags,
                             gains);
}
