#include "modules/audio_processing/echo_canceller/aec_resampler.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "modules/audio_processing/float_math.h"

namespace {

// The mean of `measure` over the values whose magnitude is below the limit.
std::optional<double> MeanWithin(std::span<const int> values, double limit, auto measure) {
  double sum = 0;
  int count = 0;
  for (const double value : values) {
    if (std::abs(value) >= limit) continue;
    sum += measure(value);
    ++count;
  }
  return count == 0 ? std::nullopt : std::optional(sum / count);
}

// The slope of the least-squares line through the running sum of the plausible drifts.
std::optional<float> EstimateSkew(std::span<const int> drifts, int device_sample_rate_hz) {
  const double outer_limit = std::trunc(0.04 * device_sample_rate_hz);
  const double inner_limit = std::trunc(0.0025 * device_sample_rate_hz);
  const auto mean = MeanWithin(drifts, outer_limit, std::identity());
  if (!mean) return std::nullopt;
  const double deviation =
      *MeanWithin(drifts, outer_limit, [&](double drift) { return std::abs(drift - *mean); });
  const double lowest = std::trunc(*mean - 5 * deviation - 1);
  const double highest = std::trunc(*mean + 5 * deviation + 1);

  double n = 0, total = 0, sum_n = 0, sum_nn = 0, sum_total = 0, sum_n_total = 0;
  for (const double drift : drifts) {
    if (std::abs(drift) >= inner_limit && (drift <= lowest || drift >= highest)) continue;
    ++n;
    total += drift;
    sum_n += n;
    sum_nn += n * n;
    sum_total += total;
    sum_n_total += n * total;
  }
  if (n == 0) return std::nullopt;
  const double denominator = sum_nn - sum_n * sum_n / n;
  return denominator == 0 ? 0 : static_cast<float>((sum_n_total - sum_n * sum_total / n) / denominator);
}

}  // namespace

void VrtcAec_ResampleLinear(AecResampler* resampler, const int16_t* input, int length, int16_t* output,
                            int* output_length, float skew) {
  auto& y = resampler->samples;
  std::copy_n(input, length, y.begin() + 1);
  const float ratio = 1 + skew;
  int count = 0;
  for (;; ++count) {
    const float t = ratio * static_cast<float>(count) + resampler->position;
    const int n = static_cast<int>(t);
    if (n >= length) break;
    output[count] =
        VoctaRTC::TruncateToS16(y[n] + (t - static_cast<float>(n)) * static_cast<float>(y[n + 1] - y[n]));
  }
  *output_length = count;
  resampler->position += static_cast<float>(count) * ratio - static_cast<float>(length);
  y[0] = y[length];
}

int VrtcAec_GetSkew(AecResampler* resampler, int raw_skew, float* skew) {
  bool failed = false;
  if (resampler->raw_skew_count < std::ssize(resampler->raw_skews)) {
    resampler->raw_skews[resampler->raw_skew_count++] = raw_skew;
  } else if (!resampler->has_estimate) {
    const auto estimate = EstimateSkew(resampler->raw_skews, resampler->device_sample_rate_hz);
    resampler->has_estimate = true;
    resampler->estimate = estimate.value_or(0);
    failed = !estimate;
  }
  *skew = resampler->estimate;
  return failed ? -1 : 0;
}
