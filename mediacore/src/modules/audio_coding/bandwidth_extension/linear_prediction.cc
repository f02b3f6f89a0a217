#include "modules/audio_coding/bandwidth_extension/linear_prediction.h"

#include <algorithm>
#include <cmath>

#include "common_audio/real_dft.h"
#include "common_audio/signal_processing/signal_processing_library.h"

namespace VoctaRTC::acm2 {
namespace {

// Returns the level of 1 / A(z) between 500 and 3125 Hz.
float EnvelopeLevel(std::span<const float> lpc) {
  constexpr size_t kFftLength = 128;
  constexpr size_t kFirstBin = 4;
  constexpr size_t kLastBin = 25;
  std::array<float, kFftLength> a = {};
  std::ranges::copy(lpc, a.begin());
  Vrtc_rdft(kFftLength, 1, a.data(), nullptr, nullptr);
  float level = 0;
  for (size_t bin = kFirstBin; bin <= kLastBin; ++bin) {
    level += 1 / (std::hypot(a[2 * bin], a[2 * bin + 1]) + 1e-6f);
  }
  return level;
}

}  // namespace

void CalculateAutoCorrelation(std::span<const float> x, std::span<float> r) {
  for (size_t lag = 0; lag < r.size(); ++lag) {
    float sum = 0;
    for (size_t n = lag; n < x.size(); ++n) sum += x[n] * x[n - lag];
    r[lag] = sum;
  }
}

int CalculateAutoCorrelation(std::span<const int16_t> x, std::span<int32_t> r) {
  int shift = 0;
  VrtcSpl_AutoCorrelation(x.data(), static_cast<int>(x.size()), static_cast<int>(r.size()) - 1, r.data(),
                          &shift);
  return shift;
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
  x[1] = std::exp(2 * x[1]);
  for (size_t bin = 1; bin < kFftLength / 2; ++bin) {
    x[2 * bin] = std::exp(2 * x[2 * bin]);
    x[2 * bin + 1] = 0;
  }
  Vrtc_rdft(kFftLength, -1, x.data(), nullptr, nullptr);
  LevinsonRecursion(std::span(x).first<21>(), a);
}

float FindHbGainByRatio(std::span<const float> low, std::span<const float> high) {
  return EnvelopeLevel(low) / (EnvelopeLevel(high) + 1e-6f);
}

}  // namespace VoctaRTC::acm2
