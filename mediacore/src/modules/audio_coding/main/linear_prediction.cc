/*
 * Converts between autocorrelations, all-pole filters and cepstra. Lpc2Cc works by a recursion on
 * the coefficients alone, while Cc2Lpc goes back through the power spectrum and its
 * autocorrelation, from which LevinsonRecursion gets the filter. The level is left out in both
 * directions.
 */
#include "modules/audio_coding/main/linear_prediction.h"

#include <algorithm>
#include <cmath>

#include "common_audio/real_dft.h"

namespace VoctaRTC::acm2 {

void CalculateAutoCorrelation(std::span<const float> x, std::span<float> r) {
  for (size_t lag = 0; lag < r.size(); ++lag) {
    float sum = 0;
    for (size_t n = lag; n < x.size(); ++n) sum += x[n] * x[n - lag];
    r[lag] = sum;
  }
}

void LevinsonRecursion(std::span<const float> r, std::span<float> a) {
  std::ranges::fill(a, 0.0f);
  a[0] = 1;
  if (r[0] == 0) return;
  float error = r[0];
  for (size_t i = 1; i < a.size(); ++i) {
    float sum = r[i];
    for (size_t j = 1; j < i; ++j) sum += a[j] * r[i - j];
    const float reflection = -sum / error;
    // Both elements of a pair are read before either is written, so the update works in place. For
    // an even i the middle element is its own partner and gets the same value twice.
    for (size_t j = 1; j <= i / 2; ++j) {
      const float front = a[j];
      const float back = a[i - j];
      a[j] = front + reflection * back;
      a[i - j] = back + reflection * front;
    }
    a[i] = reflection;
    error *= 1 - reflection * reflection;
  }
}

void Lpc2Cc(std::span<const float> a, std::span<float> c) {
  // With a = {-0.5, 0}, c[0] is 0.5 and c[1] is 0 - (1 * 0.5 * -0.5) / 2 = 0.125.
  for (size_t m = 1; m <= c.size(); ++m) {
    float sum = 0;
    for (size_t k = 1; k < m; ++k) sum += static_cast<float>(k) * c[k - 1] * a[m - k - 1];
    c[m - 1] = -a[m - 1] - sum / static_cast<float>(m);
  }
}

void Cc2Lpc(std::span<const float, 20> c, std::span<float, 21> a) {
  constexpr size_t kFftLength = 64;
  std::array<float, kFftLength> x = {};
  std::ranges::copy(c, x.begin() + 1);
  Vrtc_rdft(kFftLength, 1, x.data(), nullptr, nullptr);
  // The real part is the envelope's logarithm; its power turns back into an autocorrelation.
  x[0] = std::exp(2 * x[0]);
  // The packed spectrum keeps the real value of the highest bin here, since bin 0 has no imaginary
  // part.
  x[1] = std::exp(2 * x[1]);
  for (size_t bin = 1; bin < kFftLength / 2; ++bin) {
    x[2 * bin] = std::exp(2 * x[2 * bin]);
    x[2 * bin + 1] = 0;
  }
  // The result needs no scaling: a common factor cancels out in the reflections, which are
  // quotients.
  Vrtc_rdft(kFftLength, -1, x.data(), nullptr, nullptr);
  LevinsonRecursion(std::span(x).first<21>(), a);
}

}  // namespace VoctaRTC::acm2
