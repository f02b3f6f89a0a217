/*
 * Offers the filters of the speech analysis: linear prediction, all-pole, high-pass and all-pass
 * filtering, halving of the rate, and a weighting filter that follows the signal.
 * VrtcIsac_WeightingFilter joins several of them: for each subframe it windows the recent input,
 * takes its autocorrelation, solves for a predictor and filters with that. Filters with a state
 * must be given one stream's blocks in order.
 */
#include <algorithm>
#include <cmath>
#include <functional>

#include "common_audio/speech_analysis/inner_loops.h"
#include "common_audio/speech_analysis/speech_analysis.h"

using namespace speech_analysis;

namespace {

constexpr double APupper[] = {0.0347, 0.3826};
constexpr double APlower[] = {0.1544, 0.744};

constexpr int kOrder = WeightingFilterState::kOrder;
using Polynomial = std::array<double, kOrder + 1>;

// The window's peak lies late, where the subframe is.
const auto kWeightingWindow = [] {
  std::array<double, kBandLength> window;
  for (int k = 0; k < kBandLength; ++k) {
    const double position = (k + 0.5) / kBandLength;
    // The phase runs from 0 to half a turn, as 0.3 + 0.7 = 1, but slowly at first. It reaches a
    // quarter, the peak, at a position of about 0.66.
    const double sine = std::sin(3.14159265 * (0.3 * position + 0.7 * position * position));
    window[k] = sine * sine;
  }
  return window;
}();

// Finds the predictor of the 240 samples before `end`.
Polynomial PredictorBefore(const double* end) {
  std::array<double, kBandLength> windowed;
  std::transform(end - kBandLength, end, kWeightingWindow.begin(), windowed.begin(), std::multiplies());
  Polynomial r, a, reflections;
  VrtcIsac_AutoCorr(r.data(), windowed.data(), kBandLength, kOrder);
  // Raising r[0] by a hundredth and by 1 keeps the recursion well conditioned. For silence r[0] is
  // 1 and the rest 0, so the predictor is 1 followed by zeros.
  r[0] = 1.01 * r[0] + 1;
  VrtcIsac_LevDurb(a.data(), reflections.data(), r.data(), kOrder);
  return a;
}

// Reads the samples before the subframe too.
void FilterSubframe(const double* __restrict in, const Polynomial& taps, double* __restrict out) {
  for (int n = 0; n < kSubframeLength; ++n) {
    double sum = 0;
    for (int k = 0; k <= kOrder; ++k) sum += taps[k] * in[n - k];
    out[n] = sum;
  }
}

}  // namespace

void VrtcIsac_AutoCorr(double* r, const double* x, int length, int order) {
  VoctaRTC::Vectorized([=] {
    for (int lag = 0; lag <= order; ++lag) r[lag] = Dot(x, x + lag, length - lag);
  });
}

// Levinson-Durbin recursion: step i extends the predictor from order i to i + 1, and the error
// left over is returned. For r = {1, 0.5} and order 1, k[0] is -0.5, `a` is {1, -0.5} and the
// error 0.75. `a` needs order + 1 places and `k` needs order.
double VrtcIsac_LevDurb(double* a, double* k, const double* r, int order) {
  a[0] = 1;
  // With next to no energy there is nothing to divide by, so the predictor becomes one that passes
  // the signal unchanged.
  if (r[0] < 1e-10) {
    std::fill_n(a + 1, order, 0.0);
    std::fill_n(k, order, 0.0);
    return 0;
  }
  double error = r[0];
  for (int i = 0; i < order; ++i) {
    double numerator = r[i + 1];
    for (int j = 1; j <= i; ++j) numerator += a[j] * r[i + 1 - j];
    k[i] = a[i + 1] = -numerator / error;
    error += k[i] * numerator;
    // Updates the coefficients in place, in pairs from both ends. The new low one waits in a
    // variable because the high one still needs the old. For i = 3 the pairs are 1 with 3, then 2
    // with itself.
    for (int low = 1, high = i; low <= high; ++low, --high) {
      const double new_low = a[low] + k[i] * a[high];
      a[high] += k[i] * a[low];
      a[low] = new_low;
    }
  }
  return error;
}

// Works in place and reads back its own results, so the `order` places before `samples` must hold
// the previous outputs.
void VrtcIsac_AllPoleFilter(double* samples, const double* a, int length, int order) {
  const bool is_monic = a[0] > 0.9999 && a[0] < 1.0001;
  for (int n = 0; n < length; ++n) {
    double sum = samples[n];
    // The newest output comes last: all else can be done while it is awaited.
    for (int k = order; k >= 1; --k) sum -= a[k] * samples[n - k];
    samples[n] = is_monic ? sum : sum / a[0];
  }
}

void VrtcIsac_Highpass(const double* in, double* out, double* state, int length) {
  double s0 = state[0];
  double s1 = state[1];
  for (int n = 0; n < length; ++n) {
    const double x = in[n];
    const double y = out[n] = x + s1;
    // s1 must take s0 from the previous sample, so it is updated first. A constant input settles
    // at about a twentieth of its height.
    s1 = s0 - 1.9952459171827 * x + 1.86864659625574 * y;
    s0 = 0.996004 * x - 0.8836 * y;
  }
  state[0] = s0;
  state[1] = s1;
}

void VrtcIsac_AllpassFilterForDec(double* samples, const double* coefficients, int length, double* state) {
  std::array memory = {state[0], state[1]};
  for (int n = 0; n < length; ++n) samples[n] = AllPass(samples[n], coefficients, memory);
  std::ranges::copy(memory, state);
}

// The state has five words: two for each all-pass filter and the last odd sample. `length` may be
// at most kBandLength, the room that `odd` allows for.
void VrtcIsac_DecimateAllpass(const double* in, double* state, int length, double* out) {
  const int half = length / 2;
  double odd[kBandLength / 2];
  for (int n = 0; n < half; ++n) {
    out[n] = in[2 * n];
    // The odd samples come one pair late. Input 1, 2, 3, 4 after a stored 0 gives even samples 1,
    // 3 and odd samples 0, 2, and keeps 4.
    odd[n] = state[4];
    state[4] = in[2 * n + 1];
  }
  VrtcIsac_AllpassFilterForDec(out, APupper, half, state);
  VrtcIsac_AllpassFilterForDec(odd, APlower, half, state + 2);
  for (int n = 0; n < half; ++n) out[n] += odd[n];
}

void VrtcIsac_InitWeightingFilter(WeightingFilterState* state) { *state = {}; }

void VrtcIsac_WeightingFilter(const double* in, double* weighted, double* whitened,
                              WeightingFilterState* state) {
  double input[2 * kBandLength];
  // The previous block lies before the new one, so that windows and taps can reach back past the
  // block's start. It must be copied out before the next line overwrites it.
  std::copy_n(in, kBandLength, std::ranges::copy(state->previous_input, input).out);
  std::copy_n(in, kBandLength, state->previous_input.begin());
  double output[kOrder + kBandLength];
  // The last outputs go in front, where the all-pole filter looks for them at the first subframe.
  std::ranges::copy(state->previous_weighted, output);

  for (int at = 0; at < kBandLength; at += kSubframeLength) {
    const double* const subframe = input + kBandLength + at;
    const Polynomial sharp = PredictorBefore(subframe + kSubframeLength);
    Polynomial broad = sharp;
    double factor = 1;
    // The inner assignment runs first, so coefficient k is scaled by 0.9 to the power k: 0.9,
    // 0.81, 0.729. This broadens the predictor's resonances.
    for (int k = 1; k <= kOrder; ++k) broad[k] *= factor *= 0.9;
    FilterSubframe(subframe, sharp, output + kOrder + at);
    // Divides by the broad predictor what the sharp one has just filtered, on top of the finished
    // output of the subframe before.
    VrtcIsac_AllPoleFilter(output + kOrder + at, broad.data(), kSubframeLength, kOrder);
    FilterSubframe(subframe, broad, whitened + at);
  }
  std::copy_n(output + kOrder, kBandLength, weighted);
  // `output` begins with kOrder old values, so this offset is that of the block's last kOrder
  // outputs.
  std::copy_n(output + kBandLength, kOrder, state->previous_weighted.begin());
}
