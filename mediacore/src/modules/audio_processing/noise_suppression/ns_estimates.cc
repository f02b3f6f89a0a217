/*
 * Finds the noise in a block's magnitudes and the probability of speech in its bins, in floating
 * point. QuantileNoise follows a low quantile of the bins over time, StartupModel replaces much of
 * that with a fitted white or pink noise in the first blocks, and SpeechModel weighs features of
 * the spectrum against thresholds that it refits from histograms. The classes keep state from call
 * to call and expect a block_index that starts at 0 and rises by one, since running sums and the
 * settling depend on it.
 */
#include "modules/audio_processing/noise_suppression/ns_estimates.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "modules/audio_processing/float_math.h"

namespace VoctaRTC::ns {
namespace {

constexpr int kRefitBlocks = 500;
constexpr int kMinPeakWeight = 150;
constexpr int kPeakDistance = 2;  // bins
constexpr float kLrtBin = 0.1f;
constexpr float kFlatnessBin = 0.05f;
constexpr float kDifferenceBin = 0.1f;

// Clamping first keeps the cast in range. Negative values end in bin -1, which the histogram
// leaves out.
int64_t BinOf(float value, float bin_size) {
  return static_cast<int64_t>(std::floor(std::clamp(value / bin_size, -1.0f, 1e6f)));
}

// Goes from 0 for sure noise to 1 for sure speech, twice as steep on the side of the pauses.
float Indicator(float towards_speech) {
  // 0.1 gives 0.69 and -0.1 gives 0.17.
  return (std::tanh((towards_speech < 0 ? 8 : 4) * towards_speech) + 1) / 2;
}

}  // namespace

QuantileNoise::QuantileNoise() {
  for (int i = 0; i < std::ssize(estimators_); ++i) {
    estimators_[i].log_quantile.fill(8);
    estimators_[i].density.fill(0.3f);
    // The counters begin at 66, 133 and 200, so the estimators finish in turn: once settled,
    // noise_ is renewed at blocks 200, 267, 334, 400 and so on.
    estimators_[i].counter = kSettledBlocks * (i + 1) / 3;
  }
}

PerBin<float> QuantileNoise::Estimate(Magnitudes magnitudes, int block_index) {
  PerBin<float> logs;
  std::ranges::transform(magnitudes, logs.begin(), logf);
  const bool is_settled = block_index >= kSettledBlocks;
  for (auto& [log_quantile, density, counter] : estimators_) {
    const auto count = static_cast<float>(counter);
    for (size_t k = 0; k < magnitudes.size(); ++k) {
      const float step = 40 / std::max(density[k], 1.0f) / (count + 1);
      // Going down three times as far as up makes it settle where a quarter of the values lie
      // below.
      log_quantile[k] += (logs[k] > log_quantile[k] ? 0.25f : -0.75f) * step;
      if (std::abs(logs[k] - log_quantile[k]) < 0.01f) density[k] = (count * density[k] + 50) / (count + 1);
    }
    if (counter >= kSettledBlocks) {
      counter = 0;
      if (is_settled) std::ranges::transform(log_quantile, noise_.begin(), expf);
    }
    ++counter;
  }
  // The last estimator restarts at block 0 and then runs to block 200 without a break, so it has
  // the longest history.
  if (!is_settled) std::ranges::transform(estimators_.back().log_quantile, noise_.begin(), expf);

  PerBin<float> noise = {};
  std::ranges::transform(magnitudes, noise_, noise.begin(), fminf);
  return noise;
}

void StartupModel::FitPinkNoise(Magnitudes magnitudes) {
  float n = 0, sum_x = 0, sum_xx = 0, sum_y = 0, sum_xy = 0;
  for (size_t k = kFirstPinkBin; k < magnitudes.size(); ++k) {
    const float x = std::log(static_cast<float>(k));
    const float y = std::log(magnitudes[k]);
    ++n;
    sum_x += x;
    sum_xx += x * x;
    sum_y += y;
    sum_xy += x * y;
  }
  const float determinant = n * sum_xx - sum_x * sum_x;
  pink_intercept_ += std::max((sum_xx * sum_y - sum_x * sum_xy) / determinant, 0.0f);
  pink_exponent_ += std::clamp((sum_x * sum_y - n * sum_xy) / determinant, 0.0f, 1.0f);
}

void StartupModel::Blend(Magnitudes magnitudes, float overdrive, int block_index, PerBin<float>& noise) {
  white_level_ += Mean(magnitudes) * overdrive;
  FitPinkNoise(magnitudes);
  const auto before = static_cast<float>(block_index);
  const float blocks = before + 1;
  for (size_t k = 0; k < magnitudes.size(); ++k) {
    // Bins below the fit's first one get that bin's level instead of an extrapolated one.
    const float log_bin = std::log(std::max<float>(static_cast<float>(k), kFirstPinkBin));
    const float model_sum = pink_exponent_ == 0
                                ? white_level_
                                : blocks * std::exp((pink_intercept_ - pink_exponent_ * log_bin) / blocks);
    magnitude_sums_[k] += magnitudes[k];
    gains_[k] = (magnitude_sums_[k] - overdrive * model_sum) / (magnitude_sums_[k] + kTiny);
    // Block 0 takes the model alone, block 10 takes four fifths of it. Past kModelBlocks the
    // model's weight would turn negative.
    noise[k] = (model_sum / blocks * (kModelBlocks - before) + noise[k] * before) / kModelBlocks;
  }
}

PerBin<float> SpeechModel::Judge(Magnitudes magnitudes, float energy, const Snr& snr, int block_index) {
  if (block_index < kSettledBlocks)
    energy_average_ += (energy - energy_average_) / static_cast<float>(block_index + 1);
  recent_energy_sum_ += energy;
  UpdateFlatness(magnitudes);
  UpdateDifference(magnitudes);
  // The histograms get the likelihood ratio of the block before, as lrt_.value is renewed below.
  CollectFeatures();

  for (size_t k = 0; k < magnitudes.size(); ++k) {
    const float prior = 1 + 2 * snr.prior[k];
    log_lrt_[k] += (prior * snr.posterior[k] / (prior + kTiny) - std::log(prior) - log_lrt_[k]) / 2;
  }
  lrt_.value = Mean(std::span(log_lrt_).first(magnitudes.size()));
  UpdatePrior();

  const float odds_against = (1 - prior_speech_) / (prior_speech_ + kTiny);
  PerBin<float> speech = {};
  for (size_t k = 0; k < magnitudes.size(); ++k) {
    // Even odds and a log_lrt_ of 2 give 1 / (1 + 0.135) = 0.88.
    speech[k] = 1 / (1 + odds_against * std::exp(-log_lrt_[k]));
    // Runs after the features were computed, so a block is compared with the pauses before it.
    if (speech[k] < kPauseProbability) pause_spectrum_[k] += 0.05f * (magnitudes[k] - pause_spectrum_[k]);
  }
  return speech;
}

void SpeechModel::UpdateFlatness(Magnitudes magnitudes) {
  const Magnitudes bins = magnitudes.subspan(1);
  float log_sum = 0;
  for (const float magnitude : bins) log_sum += std::log(magnitude);
  // The geometric mean over the arithmetic one is near 1 for a flat spectrum; magnitudes of 1 and
  // 100 give 10 / 50.5 = 0.2.
  flatness_.value +=
      0.3f * (std::exp(log_sum / static_cast<float>(bins.size())) / Mean(bins) - flatness_.value);
}

void SpeechModel::UpdateDifference(Magnitudes magnitudes) {
  const float mean = Mean(magnitudes);
  const float pause_mean = Mean(std::span(pause_spectrum_).first(magnitudes.size()));
  const auto bins = static_cast<float>(magnitudes.size());
  float variance = 0, pause_variance = 0, covariance = 0;
  for (size_t k = 0; k < magnitudes.size(); ++k) {
    variance += (magnitudes[k] - mean) * (magnitudes[k] - mean) / bins;
    pause_variance += (pause_spectrum_[k] - pause_mean) * (pause_spectrum_[k] - pause_mean) / bins;
    covariance += (magnitudes[k] - mean) * (pause_spectrum_[k] - pause_mean) / bins;
  }
  // What a scaled and shifted copy of the pause spectrum cannot explain; for such a copy it is
  // near 0.
  const float unexplained = variance - covariance * covariance / (pause_variance + kTiny);
  difference_.value += 0.3f * (unexplained / (energy_average_ + kTiny) - difference_.value);
}

void SpeechModel::CollectFeatures() {
  // The 500th block refits and is not counted, so a histogram holds at most 499 values.
  if (++blocks_since_refit_ == kRefitBlocks) {
    blocks_since_refit_ = 0;
    Refit();
    energy_average_ = (std::exchange(recent_energy_sum_, 0) / kRefitBlocks + energy_average_) / 2;
    return;
  }
  histograms_.lrt.Add(BinOf(lrt_.value, kLrtBin));
  histograms_.flatness.Add(BinOf(flatness_.value, kFlatnessBin));
  histograms_.difference.Add(BinOf(difference_.value, kDifferenceBin));
}

void SpeechModel::Refit() {
  const auto value_of = [](int64_t position, float bin_size) {
    // Position 11 with bins of 0.1 is the centre of bin 5, 0.55.
    return static_cast<float>(position) * bin_size / 2;
  };
  const FeatureHistogram::Moments lrt = histograms_.lrt.moments();
  const float low_mean =
      value_of(lrt.low_sum, kLrtBin) / static_cast<float>(std::max<int64_t>(lrt.low_count, 1));
  const float fluctuation =
      (value_of(lrt.sum_of_squares, kLrtBin) * kLrtBin / 2 - low_mean * value_of(lrt.sum, kLrtBin)) /
      kRefitBlocks;
  const bool is_steady = fluctuation < 0.05f;
  lrt_.threshold = is_steady ? 1 : std::clamp(1.2f * low_mean, 0.2f, 1.0f);

  const FeatureHistogram::Peak flatness = histograms_.flatness.MainPeak(kPeakDistance);
  const float usual_flatness = value_of(flatness.position, kFlatnessBin);
  flatness_.is_used = flatness.weight >= kMinPeakWeight && usual_flatness >= 0.6f;
  if (flatness_.is_used) flatness_.threshold = std::clamp(0.9f * usual_flatness, 0.1f, 0.95f);

  const FeatureHistogram::Peak difference = histograms_.difference.MainPeak(kPeakDistance);
  difference_.is_used = !is_steady && difference.weight >= kMinPeakWeight;
  difference_.threshold = std::clamp(1.2f * value_of(difference.position, kDifferenceBin), 0.16f, 1.0f);
  histograms_ = {};
}

void SpeechModel::UpdatePrior() {
  float sum = Indicator(lrt_.value - lrt_.threshold);
  // The sign is turned round, because speech is less flat than noise.
  if (flatness_.is_used) sum += Indicator(flatness_.threshold - flatness_.value);
  if (difference_.is_used) sum += Indicator(difference_.value - difference_.threshold);
  const float mean = sum / static_cast<float>(1 + flatness_.is_used + difference_.is_used);
  // The floor keeps the odds against speech at 99 or less, so that new speech can still raise the
  // probability of a bin.
  prior_speech_ = std::clamp(prior_speech_ + 0.1f * (mean - prior_speech_), 0.01f, 1.0f);
}

}  // namespace VoctaRTC::ns
