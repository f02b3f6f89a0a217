/*
 * Fits a linear predictor to a window by autocorrelation and Levinson's recursion, and finds the
 * line spectral frequencies of a predictor by a search for zeros on the unit circle. The two
 * analyses share the recursion but give it different stop rules: one watches the reflection in
 * double precision, the other the error left in single precision. The search runs over the cosine
 * of the angle, from 1 down to -1, so the frequencies come out rising.
 */
#include "codecs/hvxc/encoder/lpc_analysis.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "codecs/hvxc/filters.h"
#include "codecs/hvxc/messages.h"
#include "codecs/hvxc/spectrum.h"

namespace hvxc {
namespace {

constexpr float gammaBE = 0.9902f;
constexpr float kLagWindow[kOrder + 1] = {1,          0.9994438f, 0.9977772f, 0.9950056f,
                                          0.9911382f, 0.986188f,  0.9801714f, 0.9731081f,
                                          0.9650213f, 0.9559375f, 0.9458861f};

template <typename T>
using Correlation = std::array<T, kOrder + 1>;

template <typename T>
Correlation<T> Autocorrelation(const Window& samples) {
  // The kOrder zeros at the end let padded[n + k] run past the window without a test.
  std::array<T, kWindowLength + kOrder> padded{};
  std::ranges::copy(samples, padded.begin());
  Correlation<T> r{};
  for (int n = 0; n < kWindowLength; ++n) {
    for (int k = 0; k <= kOrder; ++k) r[k] += padded[n] * padded[n + k];
  }
  return r;
}

// Levinson's recursion. It ends before the order for which stop(order, error so far, reflection) is true.
template <typename T>
Polynomial Levinson(const Correlation<T>& r, const auto& stop) {
  Correlation<T> a = {1};
  T error = r[0];
  // A silent window has r[0] = 0 and skips the loop, so A(z) stays 1 and nothing is divided by
  // zero.
  for (int order = 1; order <= kOrder && r[0] > 0; ++order) {
    T sum = 0;
    for (int k = 0; k < order; ++k) sum += a[k] * r[order - k];
    const T reflection = -sum / error;
    if (stop(order, error, reflection)) break;
    // Each new coefficient mixes a[k] with a[order - k] of the order below, so the old values must
    // outlive the update.
    const Correlation<T> lower = a;
    for (int k = 1; k <= order; ++k) a[k] += reflection * lower[order - k];
    error *= 1 - reflection * reflection;
  }
  Polynomial result;
  std::ranges::copy(a, result.begin());
  return result;
}

Polynomial PHI_lpc_analysis(const Window& samples, const Window& window, float expansion) {
  const auto r = Autocorrelation<double>(IPC_window(window, samples));
  // The negated test also stops on a NaN, which a plain >= 1 would let through.
  const auto unstable = [](int, double, double reflection) { return !(std::abs(reflection) < 1); };
  return Expanded(Levinson(r, unstable), expansion);
}

using Series = std::array<float, kOrder / 2 + 1>;

// A(z) + sign z^-11 A(1 / z) without its zero at z = -sign, as a Chebyshev series in the cosine of the angle.
Series ChebyshevSeries(const Polynomial& a, float sign) {
  Series series;
  float term = series.back() = 1;
  for (int k = 1; k <= kOrder / 2; ++k) {
    term = a[k] + sign * (a[kOrder + 1 - k] - term);
    series[kOrder / 2 - k] = term;
  }
  // The quotient is symmetric, so its other coefficients stand for pairs; the middle one has no
  // partner and counts half.
  series[0] /= 2;
  return series;
}

float FNevChebP(const Series& series, float x) {
  // Clenshaw's recurrence sums the series from the top down without computing a single cosine.
  float b0 = 0, b1 = 0, b2 = 0;
  for (int k = kOrder / 2; k >= 0; --k) {
    b2 = b1;
    b1 = b0;
    b0 = 2 * x * b1 - b2 + series[k];
  }
  return (b0 - b2 + series[0]) / 2;
}

struct Point {
  float x, y;
};

// The first zero below `x`.
std::optional<float> NextRoot(const Series& series, float x) {
  const auto at = [&](float place) { return Point{place, FNevChebP(series, place)}; };
  Point low = at(x);
  Point high;
  do {
    if (low.x <= -1) return std::nullopt;
    high = low;
    // The step shrinks from about 0.031 at x = 0 to about 0.002 at x = 1, where a small change of
    // the cosine is a large one of the angle.
    low = at(std::max(high.x - (0.03141076f - 0.029437f * high.x * high.x), -1.0f));
  } while (low.y * high.y > 0);

  // Four halvings keep the change of sign between low and high; a straight line between them gives
  // the rest.
  for (int i = 0; i < 4; ++i) {
    const Point middle = at((low.x + high.x) / 2);
    (low.y * middle.y <= 0 ? high : low) = middle;
  }
  // Both values are zero here, and the division below would be 0 / 0.
  if (low.y == high.y) return low.x;
  return std::clamp(low.x + (high.x - low.x) * low.y / (low.y - high.y), low.x, high.x);
}

}  // namespace

Polynomial celp_lpc_analysis(const Window& samples) {
  static const Window hamWindow = Hamming(kWindowLength);
  return PHI_lpc_analysis(samples, hamWindow, gammaBE);
}

Polynomial PitchLpcAnalysis(const Window& samples) {
  auto r = Autocorrelation<float>(IPC_window(ipc_coef(), samples));
  for (int k = 1; k <= kOrder; ++k) r[k] *= kLagWindow[k];
  return Levinson(r, [&](int order, float error, float) {
    if (error >= 1e-6f * r[0]) return false;
    CommonWarning("stop lpc %d", order);
    return true;
  });
}

std::optional<Lsp> pc2lsf(const Polynomial& a) {
  // The zeros of the two take turns.
  const Series series[] = {ChebyshevSeries(a, 1), ChebyshevSeries(a, -1)};
  Lsp lsp;
  float x = 1;
  // Even places come from the sum, odd ones from the difference, and each search starts at the
  // root just found.
  for (long found = 0; found < kOrder; ++found) {
    const std::optional<float> root = NextRoot(series[found % 2], x);
    if (!root) {
      CommonWarning("pc2lsf failed to find all lsf nf=%ld np=%ld", found, long{kOrder});
      return std::nullopt;
    }
    x = *root;
    lsp[found] = std::acos(x) / std::numbers::pi_v<float>;
  }
  return lsp;
}

}  // namespace hvxc
