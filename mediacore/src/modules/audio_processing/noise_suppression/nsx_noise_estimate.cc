/*
 * Estimates the noise of a block's bins in integers, where a spectrum carries its own scale q that
 * follows the loudness. QuantileNoise steps three staggered log quantiles towards the new
 * magnitudes and turns one of them back into a linear spectrum. StartupModel sums magnitudes and
 * line fits over the first blocks and mixes the resulting model into that spectrum. Add must run
 * once per block before Blend, which divides the sums by block_index + 1 and does not change them.
 */
#include "modules/audio_processing/noise_suppression/nsx_noise_estimate.h"

#include <numbers>

#include "common_audio/signal_processing/fixed_point.h"

namespace VoctaRTC::nsx {
namespace {

constexpr int kLog2OfEQ13 = 11819;

// log2 of each bin's number, Q12.
const auto kLogIndex = [] {
  PerBin<int> table = {};
  for (int i = 1; i < kMaxBins; ++i) table[i] = static_cast<int>(std::lround(4096 * std::log2(i)));
  return table;
}();

// The parts of the least-squares fit that depend on the bins alone.
struct FitConstants {
  int sum_of_logs;     // Q5
  int sum_of_squares;  // Q2
  int determinant;
};
// The fit runs over bins 5 to 64 here. The log2 of their numbers add up to 291.4, which is 9325 in
// Q5, so these values depend on kFirstPinkBin.
constexpr FitConstants kNarrowbandFit = {9325, 5875, 3198};
constexpr FitConstants kWidebandFit = {22770, 16929, 18469};

// Returns 1 / (count + 1) in Q15.
int CounterDiv(int count) { return std::min((65536 / (count + 1) + 1) / 2, 32767); }

}  // namespace

QuantileNoise::QuantileNoise() {
  for (int i = 0; i < std::ssize(estimators_); ++i) {
    estimators_[i].log_quantile.fill(2048);
    estimators_[i].density.fill(153);
    estimators_[i].counter = kSettledBlocks * (i + 1) / 3;
  }
}

// A step down is three times a step up. They shrink with time, and where the values lie dense.
void QuantileNoise::Estimator::Follow(const PerBin<int16_t>& log_magnitudes, int bins, int lowest,
                                      int widest_step) {
  const int divisor = CounterDiv(counter);
  const int old_weight = counter * divisor;
  const int hit = (21845 * divisor + kOneQ14) >> 15;
  Vectorized([=, this, &log_magnitudes] {
    for (int k = 0; k < bins; ++k) {
      // A float's exponent is the place of the highest bit.
      const int highest_bit = (std::bit_cast<int32_t>(static_cast<float>(density[k] | 1)) >> 23) - 127;
      // At a counter of 199 the divisor is 164, and a widest step of 5120 gives 51, or 0.2 in Q8.
      // The quantile then moves up by 13 or down by 39.
      const int step = ((density[k] > 512 ? 2621440 >> highest_bit : widest_step) * divisor) >> 14;
      const int quantile = log_magnitudes[k] > log_quantile[k]
                               ? log_quantile[k] + ((step + 2) >> 2)
                               : std::max(log_quantile[k] - ((((step + 1) >> 1) * 3) >> 1), lowest);
      const int denser = ((old_weight * density[k] + kOneQ14) >> 15) + hit;
      density[k] = static_cast<int16_t>(std::abs(log_magnitudes[k] - quantile) <= 2 ? denser : density[k]);
      log_quantile[k] = static_cast<int16_t>(quantile);
    }
  });
}

NoiseSpectrum QuantileNoise::NoiseEstimationC(const Magnitudes& magnitudes, int block_index) {
  const int bins = magnitudes.bins();
  const int log_of_one = static_cast<int>(std::lround(-256 * std::numbers::ln2 * magnitudes.q()));
  PerBin<int16_t> log_magnitudes;
  for (int k = 0; k < bins; ++k) {
    // 22713 is the natural logarithm of 2 in Q15. A value of 256 with q = 2 gives 1419 - 355 =
    // 1064, about log(64) in Q8.
    log_magnitudes[k] = static_cast<int16_t>(((magnitudes.log2[k] * 22713) >> 15) + log_of_one);
  }
  const bool is_settled = block_index >= kSettledBlocks;
  for (Estimator& estimator : estimators_) {
    estimator.Follow(log_magnitudes, bins, log_of_one, is_settled ? 5120 : 1024);
    if (estimator.counter >= kSettledBlocks) {
      estimator.counter = 0;
      if (is_settled) UpdateNoiseEstimate(estimator, bins);
    }
    ++estimator.counter;
  }
  if (!is_settled) UpdateNoiseEstimate(estimators_.back(), bins);

  NoiseSpectrum noise = noise_;
  // The estimate has 15 bits: a larger shift limits nothing more.
  const int shift = std::min(noise.q + magnitudes.stages, 15);
  for (int k = 0; k < bins; ++k) {
    noise.values[k] = std::min<uint32_t>(noise.values[k], spl::ShiftRight(magnitudes.values[k], -shift));
  }
  return noise;
}

void QuantileNoise::UpdateNoiseEstimate(const Estimator& estimator, int bins) {
  constexpr int kOneQ21 = 1 << 21;
  const int highest =
      *std::max_element(estimator.log_quantile.begin(), estimator.log_quantile.begin() + bins);
  // Rounding the exponent keeps the largest value within 15 bits: a highest of 2048 is 11.54 as
  // log2, so q becomes 14 - 12 = 2.
  noise_.q = 14 - ((highest * kLog2OfEQ13 + kOneQ21 / 2) >> 21);
  for (int k = 0; k < bins; ++k) {
    const int log2 = estimator.log_quantile[k] * kLog2OfEQ13;
    // Approximates 2^x by 1 + x for the fraction: a quantile of 2048 with q = 2 gives 1.542 * 2^13
    // = 12632, which is 3158 where exp(8) is 2981.
    const int64_t value =
        Shifted(kOneQ21 + (log2 & (kOneQ21 - 1)), std::max((log2 >> 21) + noise_.q, -1) - 21);
    noise_.values[k] = static_cast<uint32_t>(std::min<int64_t>(value, spl::kMax16));
  }
}

void StartupModel::Add(const Magnitudes& magnitudes, const Policy& policy) {
  // The sums stay on the scale of the smallest shift so far. If that was 5 and a block brings 3,
  // the old sums go down by 2 bits; a later block with 6 is itself shifted by 3.
  const int sums_shift = std::max(norm_shift_min_ - magnitudes.norm_shift, 0);
  norm_shift_min_ -= sums_shift;
  const int block_shift = magnitudes.norm_shift - norm_shift_min_;
  for (int k = 0; k < magnitudes.bins(); ++k) {
    magnitude_sums_[k] = (magnitude_sums_[k] >> sums_shift) + (magnitudes.values[k] >> block_shift);
  }
  white_level_ = (white_level_ >> sums_shift) +
                 ((policy.overdrive * magnitudes.sum) >> (magnitudes.stages + 8) >> block_shift);
  FitPinkNoise(magnitudes);
}

// A line through the logarithms of the magnitudes over those of the bins.
void StartupModel::FitPinkNoise(const Magnitudes& magnitudes) {
  const FitConstants& fit = magnitudes.bins() == kMaxBins ? kWidebandFit : kNarrowbandFit;
  int32_t sum = 0;       // Q8
  int64_t products = 0;  // Q17
  for (int k = kFirstPinkBin; k < magnitudes.bins(); ++k) {
    sum += magnitudes.log2[k];
    products += (kLogIndex[k] * magnitudes.log2[k]) >> 3;
  }
  // The shift makes the sum, in Q9, fit 16 bits.
  const int shift = std::max(spl::BitSize(sum) - 15, 0);
  const int64_t short_sum = (2 * sum) >> shift;
  const int determinant = fit.determinant >> shift;

  const int64_t coarse_products = products >> 12;
  // Small products would lose too much in the shift, so then the constant takes it.
  const int64_t cross = coarse_products > fit.sum_of_logs
                            ? (coarse_products >> shift) * (2 * fit.sum_of_logs)
                            : coarse_products * ((2 * fit.sum_of_logs) >> shift);
  // The last term takes the magnitudes' own scale back out, so that fits of differently scaled
  // blocks can be added.
  const int64_t intercept = (fit.sum_of_squares * short_sum - cross) / determinant - magnitudes.q() * kOneQ11;
  const int64_t fall =
      (fit.sum_of_logs * short_sum - (products >> (3 + shift)) * (magnitudes.bins() - kFirstPinkBin)) /
      determinant;
  pink_numerator_ += static_cast<int>(std::max<int64_t>(intercept, 0));
  pink_exponent_ += static_cast<int>(std::clamp<int64_t>(fall, 0, kOneQ14));
}

uint32_t StartupModel::MeanNoise(int bin, int blocks, int q) const {
  if (pink_exponent_ == 0) return white_level_ / blocks;
  // Q14 times Q12, shifted by 15, is Q11. A mean exponent of 0.5 at bin 16 gives 8192 * 16384 >>
  // 15 = 4096, a factor of 4.
  const int fall = (pink_exponent_ / blocks * kLogIndex[std::max(bin, kFirstPinkBin)]) >> 15;
  return Pow2OfQ11(pink_numerator_ / blocks - fall + q * kOneQ11);
}

PerBin<uint16_t> StartupModel::Blend(const Magnitudes& magnitudes, const Policy& policy, int block_index,
                                     NoiseSpectrum& noise) const {
  const int blocks = block_index + 1;
  const int model_q = norm_shift_min_ - magnitudes.stages;
  // With the smaller scale, neither side is shifted up.
  const int q = std::min(noise.q, model_q);
  PerBin<uint16_t> gains = {};
  for (int k = 0; k < magnitudes.bins(); ++k) {
    const int64_t model = MeanNoise(k, blocks, model_q);
    const int64_t speech = int64_t{magnitude_sums_[k]} * 256 - model * blocks * policy.overdrive;
    // With a sum of 0, speech is not positive, so nothing is divided by it. A sum of 1000, 400 of
    // it model, and an overdrive of 256 give 153600 * 64 / 1000 = 9830, 0.6 in Q14.
    const int64_t gain = speech > 0 ? speech * 64 / magnitude_sums_[k] : 0;
    // The four lowest bins may go down to half the floor.
    gains[k] = static_cast<uint16_t>(std::clamp<int64_t>(gain, policy.gain_floor / (k < 4 ? 2 : 1), kOneQ14));
    const int64_t blended = Shifted(noise.values[k], q - noise.q) * block_index +
                            Shifted(model, q - model_q) * (kModelBlocks - block_index);
    noise.values[k] = static_cast<uint32_t>(blended / kModelBlocks);
  }
  noise.q = q;
  return gains;
}

}  // namespace VoctaRTC::nsx
