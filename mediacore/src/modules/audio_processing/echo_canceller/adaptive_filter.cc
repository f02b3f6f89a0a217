#include "modules/audio_processing/echo_canceller/adaptive_filter.h"

#include <algorithm>
#include <cmath>

namespace VoctaRTC::aec {
namespace {

constexpr float kMaxValue = 1e7f;
constexpr float kTiny = 1e-10f;
constexpr int kPackedLength = 2 * kBlockLength;

// A vector holds four bins, each as its real and its imaginary part.
constexpr Vec8 kTurnSign = {-1, 1, -1, 1, -1, 1, -1, 1};
VRTC_INLINE Vec8 Real(const Vec8& v) { return __builtin_shufflevector(v, v, 0, 0, 2, 2, 4, 4, 6, 6); }
VRTC_INLINE Vec8 Imaginary(const Vec8& v) { return __builtin_shufflevector(v, v, 1, 1, 3, 3, 5, 5, 7, 7); }
VRTC_INLINE Vec8 TimesI(const Vec8& v) {
  return kTurnSign * __builtin_shufflevector(v, v, 1, 0, 3, 2, 5, 4, 7, 6);
}

PackedSpectrum FilterFar(const AdaptiveFilter& filter) {
  return Vectorized([&] {
    PackedSpectrum echo = {};
    float first = 0;  // the two real bins, which the vectors take for one complex one
    float last = 0;
    for (int partition = 0; partition < filter.partitions; ++partition) {
      const PackedSpectrum& far = filter.FarOf(partition);
      const PackedSpectrum& weights = filter.weights[partition];
      for (int i = 0; i < kPackedLength; i += 8) {
        const Vec8 x = Load<Vec8>(&far[i]);
        const Vec8 w = Load<Vec8>(&weights[i]);
        Store(&echo[i], Load<Vec8>(&echo[i]) + Real(x) * w + Imaginary(x) * TimesI(w));
      }
      first += far[0] * weights[0];
      last += far[1] * weights[1];
    }
    echo[0] = first;
    echo[1] = last;
    return echo;
  });
}

void ScaleErrorSignal(const AdaptiveFilter& filter, const Bins& far_power, PackedSpectrum& error) {
  Vectorized([&] {
    Bins gains = Roots(error.Power());
    for (int k = 0; k < kBins; ++k) {
      const float normalization = 1 / (far_power[k] + kTiny);
      const float magnitude = gains[k] * normalization;
      const float limit = filter.error_threshold / (magnitude + kTiny);
      gains[k] = normalization * (magnitude > filter.error_threshold ? limit : 1) * filter.mu;
    }
    error.Scale(gains);
  });
}

// Each step goes over all partitions before the next begins, so that the processor overlaps their transforms.
void FilterAdaptation(AdaptiveFilter& filter, const PackedSpectrum& step) {
  std::array<PackedSpectrum, kMaxPartitions> storage;
  const auto gradients = std::span(storage).first(filter.partitions);
  Vectorized([&] {
    for (int partition = 0; partition < filter.partitions; ++partition) {
      const PackedSpectrum& far = filter.FarOf(partition);
      PackedSpectrum& gradient = gradients[partition];
      for (int i = 0; i < kPackedLength; i += 8) {
        const Vec8 x = Load<Vec8>(&far[i]);
        const Vec8 e = Load<Vec8>(&step[i]);
        Store(&gradient[i], Real(x) * e - Imaginary(x) * TimesI(e));
      }
      gradient[0] = far[0] * step[0];
      gradient[1] = far[1] * step[1];
    }
    // Only the first 64 taps are the partition's own.
    for (PackedSpectrum& gradient : gradients) {
      aec_rdft_inverse_128(gradient.data());
      std::fill(gradient.begin() + kBlockLength, gradient.end(), 0.0f);
    }
    for (PackedSpectrum& gradient : gradients) aec_rdft_forward_128(gradient.data());
    for (int partition = 0; partition < filter.partitions; ++partition) {
      for (int i = 0; i < kPackedLength; ++i) {
        filter.weights[partition][i] += gradients[partition][i] * (1.0f / kBlockLength);
      }
    }
  });
}

// This has no early end, so that it works on several values at once.
int CountIf(const PackedSpectrum& values, auto condition) {
  int count = 0;
  for (const float value : values) count += condition(value);
  return count;
}

}  // namespace

PackedSpectrum (*VoctaRtcAec_FilterFar)(const AdaptiveFilter&) = FilterFar;
void (*VoctaRtcAec_ScaleErrorSignal)(const AdaptiveFilter&, const Bins&, PackedSpectrum&) = ScaleErrorSignal;
void (*VoctaRtcAec_FilterAdaptation)(AdaptiveFilter&, const PackedSpectrum&) = FilterAdaptation;

void AdaptiveFilter::Insert(const PackedSpectrum& far, const Bins& far_power) {
  position = (position + partitions - 1) % partitions;
  history[position] = far;
  history_power[position] = far_power;
}

Bins AdaptiveFilter::StoredPower() const {
  return Vectorized([&] {
    Bins sum = {};
    for (int slot = 0; slot < partitions; ++slot) {
      for (int k = 0; k < kBins; ++k) sum[k] += history_power[slot][k];
    }
    return sum;
  });
}

int AdaptiveFilter::PeakPartition() const {
  std::array<float, kMaxPartitions> energies = {};
  for (int partition = 0; partition < partitions; ++partition) {
    energies[partition] = Sum(weights[partition].Power());
  }
  return static_cast<int>(std::ranges::max_element(energies) - energies.begin());
}

bool AdaptiveFilter::HasBadValues() const {
  const auto is_bad = [](float value) { return !(value <= kMaxValue); };
  return CountIf(weights[0], is_bad) + CountIf(history[0], is_bad) > 0;
}

bool AdaptiveFilter::HasWeightThatIsNoNumber() const {
  return CountIf(weights[0], [](float value) { return std::isnan(value); }) > 0;
}

void AdaptiveFilter::Clear() {
  ClearWeights();
  history = {};
  history_power = {};
}

}  // namespace VoctaRTC::aec
