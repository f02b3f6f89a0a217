/*
 * Finds the lag between two microphones from the peak of their cross-correlation and turns it into
 * an angle. Correlate smooths the cross spectrum over successive calls, keeps its phases and
 * transforms them back. TdoaEstimation then searches the plausible lags in steps of a quarter
 * sample. An estimator thus carries the state of one microphone pair.
 */
#include "modules/audio_processing/detectors/direction_estimator.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "common_audio/fourier_plan.h"

namespace VoctaRTC::bss {
namespace {

// The bins of 300 to 3000 Hz.
constexpr int kFirstBin = 4;
constexpr int kLastBin = 48;
constexpr float kMinPeak = 0.22f;

// One filter each for 0 to 3 quarters of a sample. The taps go from two samples later to two earlier.
constexpr int kQuarters = 4;
constexpr float kFractionalFilters[kQuarters][5] = {
    {4.4607e-05f, 2.46118e-04f, 1.0012151f, 2.46118e-04f, 4.4607e-05f},
    {-0.014435573f, 0.21759485f, 0.87073445f, -0.068323031f, 0},
    {-0.048682299f, 0.55325556f, 0.55325556f, -0.048682299f, 0},
    {-0.068323031f, 0.87073445f, 0.21759485f, -0.014435573f, 0},
};

}  // namespace

// Correlates by the phases alone, so that every frequency counts the same.
std::array<float, kFftLength> DirectionEstimator::Correlate(const Spectrum& first, const Spectrum& second) {
  std::array<float, kFftLength> values = {};
  for (int k = kFirstBin; k <= kLastBin; ++k) {
    cross_[k] = 0.9f * first[k] * std::conj(second[k]) + 0.1f * cross_[k];
    // The small addend keeps a silent bin from dividing zero by zero.
    const Complex phase = cross_[k] / std::sqrt(std::norm(cross_[k]) + 1e-6f);
    values[2 * k] = phase.real();
    values[2 * k + 1] = phase.imag();
  }
  FourierPlan::OfLength(kFftLength).Inverse(values.data(), 0, 0, -1, 2.0f / kFftLength, values.data());
  return values;
}

DirectionEstimator::Direction DirectionEstimator::TdoaEstimation(const Spectrum& first,
                                                                 const Spectrum& second, float spacing_m) {
  const std::array<float, kFftLength> correlation = Correlate(first, second);
  const float longest_lag = kSampleRateHz * spacing_m / kSpeedOfSound;
  const int reach = static_cast<int>(std::ceil(longest_lag)) + 2;
  const auto at = [&](int i) {
    // Negative lags lie at the end of the circular correlation: with a reach of 9, i = 6 reads lag
    // -3 at index 253.
    return i < 0 || i >= 2 * reach ? 0 : correlation[(i - reach + kFftLength) % kFftLength];
  };

  // Starting from the threshold leaves last_peak_ as it was when no value exceeds it.
  float highest = kMinPeak;
  for (int quarter = 0; quarter < 2 * reach * kQuarters; ++quarter) {
    float value = 0;
    for (int j = 0; j < 5; ++j)
      value += kFractionalFilters[quarter % kQuarters][j] * at(quarter / kQuarters + 2 - j);
    if (value <= highest) continue;
    highest = value;
    last_peak_ = quarter;
  }

  // At 0.13 m the reach is 9, so quarter 36 means no lag and 90 degrees. Quarter 24 means 3
  // samples of 6.06, about 60 degrees.
  const float cosine = static_cast<float>(kQuarters * reach - last_peak_) / kQuarters / longest_lag;
  // The search goes beyond the longest lag, where the cosine exceeds 1 and acos would give NaN.
  const float angle = std::acos(std::abs(cosine) >= 0.99f ? std::copysign(1.0f, cosine) : cosine);
  return {angle * 180 / std::numbers::pi_v<float>, highest > kMinPeak};
}

}  // namespace VoctaRTC::bss
