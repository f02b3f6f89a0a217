// The search for the lags of a frame's two halves, together and at 4 kHz.
#include <algorithm>
#include <cmath>

#include "common_audio/speech_analysis/inner_loops.h"
#include "common_audio/speech_analysis/speech_analysis.h"

using namespace speech_analysis;

namespace {

// A frame of 240 samples is 120 at 4 kHz, thus 60 for each half.
constexpr int kHalfFrame = kBandLength / 4;
constexpr int kFirstLag = 8;  // has index 0
constexpr int kLags = 65;
// The longest lag, 72, which is also how many decimated samples the state keeps.
constexpr int kPast = kFirstLag + kLags - 1;
constexpr int kMaxDifference = 11;  // between the two lags
constexpr int kMaxPeaks = 10;

constexpr double LagWin[] = {0.2, 0.5, 0.98};
// The taps add up to 1 and are symmetric, which puts the result midway between the fourth and the
// fifth value.
constexpr double kHalfStepInterpolator[] = {-0.0006755602864, 0.02184247643159, -0.12203175715679,
                                            0.6008648410116,  0.6008648410116,  -0.12203175715679,
                                            0.02184247643159, -0.0006755602864};

using Correlation = std::array<double, kLags>;

// A pair of lag indices, and how well it fits.
struct Point {
  double first = 0;
  double second = 0;
  double value = 0;
};

// What a pair loses by the difference of its lags: by that difference, and by the smaller index.
constexpr auto kPairWeights = [] {
  std::array<Correlation, kMaxDifference + 1> weights = {};
  for (int difference = 0; difference <= kMaxDifference; ++difference) {
    const double taper = difference == kMaxDifference ? 0.2 : (difference == kMaxDifference - 1 ? 0.9 : 1);
    for (int i = 0; i < kLags; ++i) {
      // The product below equals 1 - (1 - ratio)², so equal lags lose nothing. Index 12 with a
      // difference of 4 gives 24 / 28 and a weight of about 0.98; index 0 with 10 gives 12 / 22
      // and, with the taper, about 0.71.
      const double ratio = (i + 12.0) / (i + difference + 12);
      weights[difference][i] = taper * ratio * (2 - ratio);
    }
  }
  return weights;
}();

const auto kLogLags = [] {
  Correlation logs;
  for (int k = 0; k < kLags; ++k) logs[k] = std::log(k + kFirstLag);
  return logs;
}();

// Correlates the half frame at `x` with its past, relative to the past's magnitude.
Correlation PCorr(const double* x) {
  return VoctaRTC::Vectorized([x] {
    Correlation correlation;
    const double* past = x - kFirstLag;
    double energy = Dot(past, past, kHalfFrame);
    for (int k = 0; k < kLags; ++k) {
      if (k > 0) {
        --past;
        // The window moves back by one sample: one enters at its start, and the one now just
        // behind its end leaves.
        energy += past[0] * past[0] - past[kHalfFrame] * past[kHalfFrame];
      }
      // Rounding in the running sum can leave it slightly below zero, and silence leaves it at
      // zero; neither may reach the root or the division. The half frame's own magnitude isn't
      // divided out, so the louder half counts for more in a pair.
      correlation[k] = Dot(x, past, kHalfFrame) / std::sqrt(std::max(energy, 0.0) + 1e-13);
    }
    for (int k = 0; k < std::ssize(LagWin); ++k) {
      correlation[k] *= LagWin[k];
      correlation[kLags - 1 - k] *= LagWin[k];
    }
    return correlation;
  });
}

// How well each pair of lags fits; 0 where they differ too much.
class Surface {
 public:
  Surface(const Correlation& first, const Correlation& second) : first_(first), second_(second) {}

  double At(int i, int j) const {
    const int low = std::min(i, j);
    const int difference = std::abs(i - j);
    // This comes before the arrays are read, so peaks at the border and the interpolator may ask
    // for neighbours outside.
    if (low < 0 || low + difference >= kLags || difference > kMaxDifference) return 0;
    return (first_[i] + second_[j]) * kPairWeights[difference][low];
  }

  Point Maximum() const {
    // Stays at indices 0 and 0 with value 0 if no pair is positive, as in silence.
    Point best;
    for (int i = 0; i < kLags; ++i) {
      for (int j = std::max(i - kMaxDifference, 0); j <= std::min(i + kMaxDifference, kLags - 1); ++j) {
        if (const double value = At(i, j); value > best.value) best = {1.0 * i, 1.0 * j, value};
      }
    }
    return best;
  }

  bool IsPeak(int i, int j, double threshold) const {
    const double value = At(i, j);
    return value > threshold && value > std::max({At(i - 1, j), At(i + 1, j), At(i, j - 1), At(i, j + 1)});
  }

  Point Refine(int i, int j) const;

 private:
  // `a` and `b` count half steps, and are both even or both odd.
  double AtHalfSteps(int a, int b) const {
    if (a % 2 == 0) return At(a / 2, b / 2);
    double sum = 0;
    for (int tap = 0; tap < 8; ++tap)
      sum += kHalfStepInterpolator[tap] * At((a >> 1) + tap - 3, (b >> 1) + tap - 3);
    return sum;
  }

  // References: both correlations must outlive the surface.
  const Correlation& first_;
  const Correlation& second_;
};

// Goes to the best half step around the peak, and from there to the top of a paraboloid through its
// neighbours.
Point Surface::Refine(int i, int j) const {
  int a = 2 * i;
  int b = 2 * j;
  double centre = At(i, j);
  for (const auto& [step_a, step_b] : {std::pair{-1, -1}, {-1, 1}, {1, -1}, {1, 1}}) {
    const double value = AtHalfSteps(2 * i + step_a, 2 * j + step_b);
    if (value <= centre) continue;
    centre = value;
    a = 2 * i + step_a;
    b = 2 * j + step_b;
  }
  // Moves diagonally, so that both coordinates change parity together: u raises or lowers both by
  // a half step, v raises the first and lowers the second. t(1, 1) is thus a whole step of the
  // first alone.
  const auto t = [&](int u, int v) { return AtHalfSteps(a + u + v, b + u - v); };
  const double both_up = t(1, 0), both_down = t(-1, 0), first_up = t(0, 1), second_up = t(0, -1);
  const double slope1 = (first_up + both_up - both_down - second_up) / 2;
  const double slope2 = (second_up + both_up - both_down - first_up) / 2;
  const double bend1 = (t(-1, -1) + t(1, 1)) / 2 - centre;
  const double bend2 = (t(1, -1) + t(-1, 1)) / 2 - centre;
  // Zero for an exact paraboloid. What the diagonal neighbours show beyond that is shared between
  // the two curvatures.
  const double excess = both_down + first_up + second_up + both_up - 4 * centre - bend1 - bend2;
  const double a11 = -bend1 - excess / 2;
  const double a22 = -bend2 - excess / 2;
  const double a12 = -(both_down + both_up - second_up - first_up) / 2;

  const double determinant = a11 * a22 - a12 * a12;
  // Without a clear downward bend in every direction there is no top to go to, and the half step
  // stands.
  if (a11 < 1e-7 || determinant < 1e-7) return {a / 2.0, b / 2.0, centre};
  double move1 = (a22 * slope1 - a12 * slope2) / (2 * determinant);
  double move2 = (a11 * slope2 - a12 * slope1) / (2 * determinant);
  // Divides by the squared length, so a move of 2 becomes 0.5: the farther the supposed top, the
  // smaller the step, and it never exceeds one index.
  const double excess_length = std::max(move1 * move1 + move2 * move2, 1.0);
  move1 /= excess_length;
  move2 /= excess_length;
  return {a / 2.0 + move1, b / 2.0 + move2, centre + (slope1 * move1 + slope2 * move2) / 2};
}

// Multiples of the pitch's lag fit as well as itself: of the high peaks, short lags are preferred.
Point BestPeak(const Surface& surface) {
  constexpr int kEdge = 2;
  Point best = surface.Maximum();
  const double threshold = 0.6 * best.value;
  int peaks = 0;
  for (int difference = kMaxDifference - 1; difference > -kMaxDifference; --difference) {
    // The bounds keep both indices within 2 to 62, for either sign of the difference.
    for (int i = kEdge - std::min(difference, 0); i < kLags - kEdge - std::max(difference, 0); ++i) {
      if (!surface.IsPeak(i, i + difference, threshold)) continue;
      Point peak = surface.Refine(i, i + difference);
      // The sum is that of the two lags at 4 kHz. Doubling both multiplies the value by 0.85 to
      // the power of ln 2, about 0.89.
      peak.value *= std::pow(0.85, std::log(peak.first + peak.second + 2 * kFirstLag));
      // The first peak replaces the maximum whatever its value, because the maximum hasn't been
      // weighted by its lags.
      if (peaks == 0 || peak.value > best.value) best = peak;
      if (++peaks == kMaxPeaks) return best;
    }
  }
  return best;
}

// Index 0 is a lag of 16 and becomes 20; index 64 is 144 and becomes 140.
double LagAt8kHz(double index) { return std::clamp<double>(2 * (index + kFirstLag), kMinLag, kMaxLag); }

}  // namespace

void VrtcIsac_InitializePitch(const double* weighted, double previous_lag, double previous_gain,
                              PitchAnalysisState* state, double* lags) {
  std::array<double, kPast + 2 * kHalfFrame> x;
  std::ranges::copy(state->decimated, x.begin());
  VrtcIsac_DecimateAllpass(weighted, state->decimator.data(), kBandLength, &x[kPast]);
  // Recursive: x[n - 1] and x[n - 2] are already filtered, across the frame's start too, since the
  // state keeps filtered samples. It doubles the lowest frequencies and halves the highest.
  for (size_t n = kPast; n < x.size(); ++n) x[n] = x[n] - 0.25 * x[n - 2] + 0.75 * x[n - 1];
  std::copy(x.end() - kPast, x.end(), state->decimated.begin());

  Correlation first = PCorr(&x[kPast]);
  const Correlation second = PCorr(&x[kPast + kHalfFrame]);
  const double bias = std::min(0.8, 4 * previous_gain * previous_gain);
  const double log_previous = std::log(previous_lag / 2);
  for (int k = 0; k < kLags; ++k) {
    const double distance = kLogLags[k] - log_previous;
    // With the largest bias, at a previous gain of about 0.45, the previous lag is raised by 1.8
    // and one an octave away by about 1.07.
    first[k] *= 1 + bias * std::exp(-5 * distance * distance);
  }

  const Point best = BestPeak(Surface(first, second));
  lags[0] = lags[1] = LagAt8kHz(best.first);
  lags[2] = lags[3] = LagAt8kHz(best.second);
}
