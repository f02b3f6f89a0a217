/*
 * Rates how unusual 10 ms of sound is against the 30 ms before each sample. Detect splits the
 * chunk into eight bands with the wavelet tree, Surprise compares each band with its own moving
 * moments, and ReferenceWeight scales the sum. Moments, results and reference energy carry over
 * between calls, so chunks must come in order.
 */
#include "modules/audio_processing/transient/transient_detector.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <utility>

namespace VoctaRTC {
namespace {

constexpr double kSureSurprise = 16;

}  // namespace

void MovingMoments::CalculateMoments(std::span<const float> in, float* first, float* second) {
  const auto length = static_cast<double>(values_.size());
  for (const double value : in) {
    // The window is a ring: each new value takes the oldest one's place, and both sums change by
    // the difference, whatever the window's length.
    const double dropped = std::exchange(values_[oldest_], static_cast<float>(value));
    oldest_ = (oldest_ + 1) % values_.size();
    sum_ += value - dropped;
    // Rounding could push the running sum slightly below 0, hence the clamp.
    sum_of_squares_ = std::max(sum_of_squares_ + value * value - dropped * dropped, 0.0);
    *first++ = static_cast<float>(sum_ / length);
    *second++ = static_cast<float>(sum_of_squares_ / length);
  }
}

// At 16 kHz a chunk has 160 samples, a leaf 160 >> 3 = 20, and its moments span 60 values, or 30
// ms.
TransientDetector::TransientDetector(int sample_rate_hz)
    : leaf_length_(sample_rate_hz / 100 >> kLevels),
      tree_(leaf_length_ << kLevels, WaveletFilters::Daubechies8().high_pass,
            WaveletFilters::Daubechies8().low_pass, kLevels),
      leaves_(1 << kLevels, Leaf{MovingMoments(kChunksPerTransient * leaf_length_)}),
      first_moments_(leaf_length_),
      second_moments_(leaf_length_) {}

float TransientDetector::Detect(std::span<const float> data, std::span<const float> reference) {
  if (tree_.Update(data) != 0) return -1;
  double surprise = 0;
  for (int i = 0; i < std::ssize(leaves_); ++i)
    surprise += Surprise(tree_.NodeAt(kLevels, i)->data(), leaves_[i]);
  surprise *= ReferenceWeight(reference) / static_cast<double>(leaf_length_);
  // The first three chunks still have the initial zeros in their moments, so their surprise is
  // dropped, though they do fill the moments.
  if (startup_chunks_ > 0) {
    --startup_chunks_;
    surprise = 0;
  }
  // A smooth step from 0 to 1: a surprise of 8 gives 0.5, squared 0.25; from 16 on it is 1.
  const double raised = (1 - std::cos(std::numbers::pi * std::min(surprise / kSureSurprise, 1.0))) / 2;
  *std::shift_left(results_.begin(), results_.end(), 1) = static_cast<float>(raised * raised);
  return std::ranges::max(results_);
}

// Each value is held against the moments before it.
double TransientDetector::Surprise(std::span<const float> data, Leaf& leaf) {
  leaf.moments.CalculateMoments(data, first_moments_.data(), second_moments_.data());
  double sum = 0;
  for (size_t j = 0; j < data.size(); ++j) {
    // The exchange yields the mean from just before this value, also across chunks. A value of 10
    // after a mean of 0 and a mean square of 4 adds 100 / 4 = 25. The tiny addend keeps silence
    // after silence at 0 instead of NaN.
    const double deviation = data[j] - std::exchange(leaf.last_first, first_moments_[j]);
    sum += deviation * deviation /
           (std::exchange(leaf.last_second, second_moments_[j]) + double{std::numeric_limits<float>::min()});
  }
  return sum;
}

double TransientDetector::ReferenceWeight(std::span<const float> reference) {
  double energy = 0;
  for (size_t i = 1; i < reference.size(); ++i) energy += reference[i] * reference[i];
  using_reference_ = energy > 0;
  if (!using_reference_) return 1;
  // Energy at a fifth of its running average weighs 0.5, at the average almost 1, and near silence
  // about 0.02.
  const double weight = 1 / (1 + std::exp(20 * (0.2 - energy / reference_energy_)));
  reference_energy_ = 0.99 * reference_energy_ + 0.01 * energy;
  return weight;
}

}  // namespace VoctaRTC
