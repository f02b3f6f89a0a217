#include "modules/audio_processing/noise_suppression/nsx_speech_model.h"

#include <numeric>
#include <span>
#include <utility>

#include "common_audio/signal_processing/fixed_point.h"

namespace VoctaRTC::nsx {
namespace {

constexpr int kRefitBlocks = 512;
constexpr int kMinPeakWeight = 154;     // 0.3 of the blocks
constexpr int kPeakDistance = 4;        // bins
constexpr int kPauseProbability = 205;  // 0.8 in Q8

// Half a sigmoid, Q14.
constexpr int kIndicatorTable[] = {0,    2017, 3809, 5227, 6258, 6963, 7424, 7718, 7901,
                                   8014, 8084, 8126, 8152, 8168, 8177, 8183, 8187};

// Goes from 0 for sure noise to 1 for sure speech, Q14. The distance from the threshold is in steps of the
// table, Q14.
int Indicator(bool on_speech_side, int64_t distance) {
  const int64_t step = distance >> 14;
  int deviation = kOneQ14 / 2;
  if (step + 1 < std::ssize(kIndicatorTable)) {
    const int rise = kIndicatorTable[step + 1] - kIndicatorTable[step];
    deviation = kIndicatorTable[step] + static_cast<int>((rise * (distance & (kOneQ14 - 1))) >> 14);
  }
  return kOneQ14 / 2 + (on_speech_side ? deviation : -deviation);
}

// Returns in Q12 the logarithm of a value in Q11, from 1 to 2^13. A float holds such a value exactly, and has
// it normalised.
VRTC_INLINE int32_t NaturalLog(uint32_t value) {
  const auto bits = std::bit_cast<int32_t>(static_cast<float>(static_cast<int32_t>(value)));
  const int32_t fraction = (bits >> 11) & 0xFFF;
  const int32_t log2 = (((bits >> 23) - 127 - 11) << 12) + ((fraction * fraction * -43) >> 19) +
                       ((fraction * 5412) >> 12) + 37;
  return (log2 * 178) >> 8;  // times ln 2
}

// Returns in Q8 the exponential of a value in Q12, below 16.
VRTC_INLINE int32_t Exp(int32_t value) {
  const int32_t log2 = (value * 23637) >> 14;  // over ln 2
  const int32_t whole = std::max(log2 >> 12, -8);
  const int32_t fraction = log2 & 0xFFF;
  const int32_t mantissa = 4096 + ((fraction * fraction * 44) >> 19) + ((fraction * 84) >> 7);
  return mantissa << std::max(whole - 4, 0) >> std::max(4 - whole, 0);
}

}  // namespace

SpeechModel::SpeechModel(int stages)
    : stages_(stages),
      // A mean ratio of 1 is a sum of 2 to the power of stages + 11. The least is 0.2, the most 1.
      limits_(stages == 7 ? Limits{131072, 52429, 262144} : Limits{212644, 104858, 524288}),
      lrt_feature_(limits_.lrt_start),
      lrt_threshold_(limits_.lrt_start) {}

PerBin<int32_t> SpeechModel::SpeechNoiseProb(const Magnitudes& magnitudes, const Snr& snr, int block_index) {
  if (block_index < kSettledBlocks) {
    first_energy_sum_ += magnitudes.mean_energy();
    energy_average_ = first_energy_sum_ / (block_index + 1);
  }
  recent_energy_sum_ += magnitudes.mean_energy();
  ComputeSpectralFlatness(magnitudes);
  ComputeSpectralDifference(magnitudes);
  FeatureParameterExtraction();
  UpdatePrior(UpdateLikelihoodRatios(snr, magnitudes.bins()));
  const PerBin<int32_t> non_speech = NonSpeechProbabilities(magnitudes.bins());
  UpdatePauseSpectrum(magnitudes, non_speech);
  return non_speech;
}

// The geometric over the arithmetic mean, without the first bin.
void SpeechModel::ComputeSpectralFlatness(const Magnitudes& magnitudes) {
  const auto values = std::span(magnitudes.values).subspan(1, magnitudes.bins() - 1);
  int flatness = 0;
  if (std::ranges::min(values) > 0) {
    const int log_sum = std::reduce(&magnitudes.log2[1], &magnitudes.log2[1] + values.size(), 0);
    const int log_geometric = (log_sum << 3) >> (stages_ - 1);  // Q11
    const int log_arithmetic = (Log2Q8(magnitudes.sum - magnitudes.values[0]) << 3) - (stages_ - 1) * kOneQ11;
    flatness = static_cast<int>(Pow2OfQ11(log_geometric - log_arithmetic + 10 * kOneQ11));
  }
  flatness_ += ((flatness - flatness_) * 4915) >> 14;  // 0.3 of the way
}

// The part of the spectrum's variance that the pauses' spectrum doesn't explain.
void SpeechModel::ComputeSpectralDifference(const Magnitudes& magnitudes) {
  const auto pause = std::span(pause_spectrum_).first(magnitudes.bins());
  const int64_t unexplained = Vectorized([&] {
    const auto mean = static_cast<int32_t>(magnitudes.sum >> (stages_ - 1));
    const auto pause_mean =
        static_cast<int32_t>(std::reduce(pause.begin(), pause.end(), int64_t{0}) >> (stages_ - 1));
    // The pauses' scale doesn't matter: it is brought to 16 bits.
    const int pause_shift =
        std::max(spl::BitSize(std::reduce(pause.begin(), pause.end(), 0, std::bit_or())) - 16, 0);
    int64_t variance = 0, pause_variance = 0, covariance = 0;
    for (size_t k = 0; k < pause.size(); ++k) {
      const int64_t deviation = magnitudes.values[k] - mean;
      const int64_t pause_deviation = (pause[k] - pause_mean) >> pause_shift;
      variance += deviation * deviation;
      pause_variance += pause_deviation * pause_deviation;
      covariance += deviation * pause_deviation;
    }
    if (pause_variance == 0) return variance;
    return variance - static_cast<int64_t>(__int128{covariance} * covariance / pause_variance);
  });
  difference_ += ((unexplained >> (2 * magnitudes.norm_shift)) - difference_) * 77 / 256;  // 0.3 of the way
}

// The histograms' bins are 0.1 of the mean likelihood ratio, 0.05 of the flatness, and 0.4 of the difference
// over the mean energy. Their positions count half bins.
void SpeechModel::FeatureParameterExtraction() {
  if (++blocks_since_refit_ == kRefitBlocks) {
    blocks_since_refit_ = 0;
    Refit();
    RenewEnergyAverage();
    return;
  }
  histograms_.lrt.Add(lrt_feature_);
  histograms_.flatness.Add((flatness_ * 5) >> 8);
  if (energy_average_ > 0) histograms_.difference.Add(((difference_ * 5) >> stages_) / energy_average_);
}

void SpeechModel::RenewEnergyAverage() {
  const int64_t average = (std::exchange(recent_energy_sum_, 0) / kRefitBlocks + energy_average_ + 1) / 2;
  if (energy_average_ > 0 && average != energy_average_) {
    difference_ = std::min<int64_t>(difference_ * average / energy_average_, 0x7FFFFF);
  }
  energy_average_ = average;
}

void SpeechModel::Refit() {
  const auto [low_count, low_sum, sum, sum_of_squares] = histograms_.lrt.moments();
  // A steady ratio means that there was nothing but noise: its spread, nearly its variance, was below 0.05.
  const bool is_steady = sum_of_squares * low_count - low_sum * sum < 10240 * low_count;
  // The threshold is 1.2 times the mean of the low ratios, unless that is above 1.
  lrt_threshold_ = limits_.lrt_max;
  if (!is_steady && low_count > 0 && 6 * low_sum <= 100 * low_count) {
    lrt_threshold_ = static_cast<int>(std::clamp<int64_t>(((6 * low_sum) << (9 + stages_)) / low_count / 25,
                                                          limits_.lrt_min, limits_.lrt_max));
  }

  const FeatureHistogram::Peak flatness = histograms_.flatness.MainPeak(kPeakDistance);
  uses_flatness_ = flatness.weight >= kMinPeakWeight && flatness.position >= 24;  // a flatness of 0.6
  // The threshold is 0.09 of the usual flatness. Hardly any speech is below that, so this feature speaks for
  // a pause. At 0.9 noisy speech would be up to 2 dB clearer, but pauses would keep up to 3 dB more of the
  // noise.
  if (uses_flatness_) flatness_threshold_ = std::clamp(922 * flatness.position, 4096, 38912);

  const FeatureHistogram::Peak difference = histograms_.difference.MainPeak(kPeakDistance);
  uses_difference_ = !is_steady && difference.weight >= kMinPeakWeight;
  // The threshold is 0.3 of the usual difference.
  if (!is_steady) difference_threshold_ = std::clamp(6 * difference.position, 16, 100);
  histograms_ = {};
}

// Returns the sum of the ratios' logarithms.
int64_t SpeechModel::UpdateLikelihoodRatios(const Snr& snr, int bins) {
  const int64_t sum = Vectorized([&, bins] {
    int32_t sum = 0;
    for (int k = 0; k < bins; ++k) {
      const auto posterior = static_cast<int32_t>(snr.posterior[k]);
      // This is in Q11, and so half of itself in Q12: the average goes half the way.
      const int32_t bessel =
          posterior - LimitedQuotient(2048.0 * posterior, static_cast<int32_t>(snr.prior[k]));
      sum += log_lrt_[k] += bessel - (NaturalLog(snr.prior[k]) + log_lrt_[k]) / 2;
    }
    return sum;
  });
  lrt_feature_ = (sum * 5) >> (stages_ + 10);  // 10 times the mean
  return sum;
}

// A distance of 1 in any feature is 16 steps of the indicators' table. On the side of the pauses, each is
// twice as steep.
void SpeechModel::UpdatePrior(int64_t lrt_sum) {
  const int64_t lrt = lrt_sum - lrt_threshold_;
  int indicators = Indicator(lrt >= 0, Shifted(std::abs(lrt), 7 - stages_ + (lrt < 0)));
  if (uses_flatness_) {
    const int64_t peaked = flatness_threshold_ - 400 * flatness_;
    indicators += Indicator(peaked >= 0, (std::abs(peaked) << (peaked >= 0 ? 4 : 5)) / 25);
  }
  if (uses_difference_) {
    const int64_t relative = (difference_ << (20 - stages_)) / std::max<int64_t>(energy_average_, 1);
    const int64_t different = relative - (difference_threshold_ << 17) / 25;
    indicators += Indicator(different >= 0, std::abs(different) >> (different >= 0));
  }
  const int weight = 6 / (1 + uses_flatness_ + uses_difference_);
  // A tenth of the way to 1 less the indicators' mean, which is rounded: the weights' sum is 6.
  prior_non_speech_ += (6552 * ((98307 - weight * indicators) / 6 - prior_non_speech_)) >> 16;
}

PerBin<int32_t> SpeechModel::NonSpeechProbabilities(int bins) const {
  constexpr int32_t kSureSpeech = 65300;  // what Exp still takes
  PerBin<int32_t> probabilities = {};
  if (prior_non_speech_ <= 0) return probabilities;
  const int prior_speech = kOneQ14 - prior_non_speech_;
  // From here on, the ratio times the prior wouldn't fit 32 bits.
  const double too_likely = std::ldexp(1, 39 - (prior_speech == 0 ? 15 : spl::BitSize(prior_speech)));
  Vectorized([&, bins, prior = prior_non_speech_] {
    for (int k = 0; k < bins; ++k) {
      const double ratio = Exp(std::clamp(log_lrt_[k], -kSureSpeech, kSureSpeech));
      const double evidence = prior + std::floor(ratio * prior_speech / 256);
      const int32_t probability = evidence > spl::kMax32 ? 127 : LimitedQuotient(256 * prior, evidence);
      probabilities[k] = log_lrt_[k] >= kSureSpeech || ratio >= too_likely ? 0 : probability;
    }
  });
  return probabilities;
}

void SpeechModel::UpdatePauseSpectrum(const Magnitudes& magnitudes, const PerBin<int32_t>& non_speech) {
  const int shift = magnitudes.q() - std::exchange(pause_q_, magnitudes.q());
  Vectorized([&, bins = magnitudes.bins()] {
    for (int k = 0; k < bins; ++k) {
      const int64_t average = Shifted(pause_spectrum_[k], shift);
      const int64_t change = (13 * (magnitudes.values[k] - average) + 128) >> 8;  // 0.05 of the way
      pause_spectrum_[k] = static_cast<int32_t>(average + (non_speech[k] > kPauseProbability ? change : 0));
    }
  });
}

}  // namespace VoctaRTC::nsx
