#include "modules/audio_processing/echo_canceller/binary_delay_estimator.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <new>

#include "modules/audio_processing/float_math.h"

namespace {

// These bit counts are in Q9.
constexpr int32_t kInitialBitCount = 20 << 9;
constexpr int32_t kMaxBitCount = 32 << 9;
constexpr int32_t kProbabilityOffset = 2 << 9;
constexpr int32_t kProbabilityLowerLimit = 17 << 9;
constexpr int32_t kProbabilityMinSpread = 2816;

constexpr float kHistogramMax = 3000;
constexpr float kLastHistogramMax = 250;
constexpr int kMinRequiredHits = 10;
constexpr int kHitsForLaterDelay = 1000;

struct Candidate {
  int delay;
  int32_t bit_count;
  int32_t valley_depth;  // by how much it beats the worst
};

// Moves the values to higher places, or to lower ones; those that come free are 0.
template <typename T>
void Age(std::vector<T>& values, int shift) {
  const auto distance = std::min<ptrdiff_t>(std::abs(int64_t{shift}), std::ssize(values));
  if (shift > 0) {
    std::fill(values.begin(), std::shift_right(values.begin(), values.end(), distance), 0);
  } else {
    std::fill(std::shift_left(values.begin(), values.end(), distance), values.end(), 0);
  }
}

Candidate FindCandidate(BinaryDelayEstimator& self, uint32_t near_spectrum) {
  return VoctaRTC::Vectorized([&] {
    const int size = self.history_size();
    const uint32_t* const spectra = self.farend->spectra.data();
    const int32_t* const far_bits = self.farend->bit_counts.data();
    int32_t* const means = self.mean_bit_counts.data();
    int32_t best = INT32_MAX;
    int32_t worst = 0;
    for (int delay = 0; delay < size; ++delay) {
      // The more the far end has to say, the more a block counts; its silence says nothing.
      int32_t mean = means[delay];
      Vrtc_MeanEstimatorFix(std::popcount(near_spectrum ^ spectra[delay]) << 9,
                            13 - ((3 * far_bits[delay]) >> 4), &mean);
      mean = means[delay] = far_bits[delay] > 0 ? mean : means[delay];
      best = std::min(best, mean);
      worst = std::max(worst, mean);
    }
    return Candidate{static_cast<int>(std::find(means, means + size, best) - means), best, worst - best};
  });
}

void UpdateHistogram(BinaryDelayEstimator& self, const Candidate& candidate) {
  const float valley = static_cast<float>(candidate.valley_depth) / kMaxBitCount;
  self.candidate_hits =
      candidate.delay == self.last_candidate ? std::min(self.candidate_hits, kHitsForLaterDelay) + 1 : 1;
  self.last_candidate = candidate.delay;

  // The delay in use loses slowly at first; soon faster if it may be too long, which cancels no echo at all.
  const int slow_hits = candidate.delay < self.last_delay ? kMinRequiredHits : kHitsForLaterDelay;
  const float lead =
      static_cast<float>(self.mean_bit_counts[self.compare_delay] - candidate.bit_count) / kMaxBitCount;
  const float last_loss = self.candidate_hits < slow_hits ? lead : valley;

  float* const histogram = self.histogram.data();
  const float raised = std::min(histogram[candidate.delay] + valley, kHistogramMax);
  VoctaRTC::Vectorized([&, size = self.history_size(), last = self.last_delay, best = candidate.delay] {
    const auto is_around = [](int delay, int centre) {
      return static_cast<unsigned>(delay - centre + 2) < 4;
    };
    for (int delay = 0; delay < size; ++delay) {
      const float loss = is_around(delay, last) ? last_loss : (is_around(delay, best) ? 0 : valley);
      histogram[delay] = std::max(histogram[delay] - loss, 0.0f);
    }
  });
  histogram[candidate.delay] = raised;
}

bool PassesHistogramTest(const BinaryDelayEstimator& self, int delay) {
  const int change = delay - self.last_delay;
  float fraction = 1;
  if (change > self.allowed_offset) {
    fraction = std::max(1 - 0.05f * static_cast<float>(change - self.allowed_offset), 0.5f);
  } else if (change < 0) {
    fraction = std::min(0.25f - 0.05f * static_cast<float>(change), 1.0f);
  }
  return self.histogram[delay] >= std::max(self.histogram[self.compare_delay] * fraction, 1.5f) &&
         self.candidate_hits > kMinRequiredHits;
}

bool IsRobustlyValid(const BinaryDelayEstimator& self, int delay, bool is_valid_now) {
  const bool passes = PassesHistogramTest(self, delay);
  if (self.last_delay < 0) return passes || is_valid_now;
  return passes && (is_valid_now || self.histogram[delay] > self.last_delay_histogram);
}

void Adopt(BinaryDelayEstimator& self, int delay) {
  if (delay != self.last_delay) {
    self.last_delay_histogram = std::min(self.histogram[delay], kLastHistogramMax);
    self.histogram[self.compare_delay] = std::min(self.histogram[self.compare_delay], self.histogram[delay]);
  }
  self.last_delay = self.compare_delay = delay;
}

}  // namespace

BinaryDelayEstimatorFarend* Vrtc_CreateBinaryDelayEstimatorFarend(int history_size) {
  if (history_size <= 1) return nullptr;
  auto* const farend = new (std::nothrow) BinaryDelayEstimatorFarend;
  if (farend != nullptr) Vrtc_AllocateFarendBufferMemory(farend, history_size);
  return farend;
}

void Vrtc_FreeBinaryDelayEstimatorFarend(BinaryDelayEstimatorFarend* farend) { delete farend; }

int Vrtc_AllocateFarendBufferMemory(BinaryDelayEstimatorFarend* farend, int history_size) {
  farend->spectra.resize(history_size);
  farend->bit_counts.resize(history_size);
  return history_size;
}

void Vrtc_InitBinaryDelayEstimatorFarend(BinaryDelayEstimatorFarend* farend) {
  std::ranges::fill(farend->spectra, 0);
  std::ranges::fill(farend->bit_counts, 0);
}

int Vrtc_SoftResetBinaryDelayEstimatorFarend(BinaryDelayEstimatorFarend* farend, int shift) {
  Age(farend->spectra, shift);
  Age(farend->bit_counts, shift);
  return std::abs(shift);
}

void Vrtc_AddBinaryFarSpectrum(BinaryDelayEstimatorFarend* farend, uint32_t spectrum) {
  Vrtc_SoftResetBinaryDelayEstimatorFarend(farend, 1);
  farend->spectra[0] = spectrum;
  farend->bit_counts[0] = std::popcount(spectrum);
}

BinaryDelayEstimator* Vrtc_CreateBinaryDelayEstimator(BinaryDelayEstimatorFarend* farend, int max_lookahead) {
  if (farend == nullptr || max_lookahead < 0) return nullptr;
  auto* const estimator = new (std::nothrow) BinaryDelayEstimator;
  if (estimator == nullptr) return nullptr;
  estimator->farend = farend;
  estimator->lookahead = max_lookahead;
  estimator->near_history.resize(max_lookahead + 1);
  Vrtc_AllocateHistoryBufferMemory(estimator, static_cast<int>(farend->spectra.size()));
  Vrtc_InitBinaryDelayEstimator(estimator);
  return estimator;
}

void Vrtc_FreeBinaryDelayEstimator(BinaryDelayEstimator* estimator) { delete estimator; }

int Vrtc_AllocateHistoryBufferMemory(BinaryDelayEstimator* estimator, int history_size) {
  estimator->mean_bit_counts.resize(history_size + 1, kInitialBitCount);
  estimator->histogram.resize(history_size + 1);
  estimator->compare_delay = std::min(estimator->compare_delay, history_size);
  return Vrtc_AllocateFarendBufferMemory(estimator->farend, history_size);
}

void Vrtc_InitBinaryDelayEstimator(BinaryDelayEstimator* estimator) {
  std::ranges::fill(estimator->near_history, 0);
  std::ranges::fill(estimator->mean_bit_counts, kInitialBitCount);
  std::ranges::fill(estimator->histogram, 0);
  estimator->minimum_probability = estimator->last_delay_probability = kMaxBitCount;
  estimator->last_delay = estimator->last_candidate = BinaryDelayEstimator::kNoDelay;
  estimator->compare_delay = estimator->history_size();
  estimator->candidate_hits = 0;
  estimator->last_delay_histogram = 0;
}

int Vrtc_SoftResetBinaryDelayEstimator(BinaryDelayEstimator* estimator, int shift) {
  const int most = static_cast<int>(estimator->near_history.size()) - 1;
  const int change = std::clamp(shift, estimator->lookahead - most, estimator->lookahead);
  estimator->lookahead -= change;
  return change;
}

int Vrtc_ProcessBinarySpectrum(BinaryDelayEstimator* estimator, uint32_t near_spectrum) {
  BinaryDelayEstimator& self = *estimator;
  if (std::ssize(self.farend->spectra) != self.history_size()) return -1;
  Age(self.near_history, 1);
  self.near_history[0] = near_spectrum;
  const Candidate candidate = FindCandidate(self, self.near_history[self.lookahead]);

  if (candidate.valley_depth > kProbabilityMinSpread) {
    const int32_t threshold = std::max(candidate.bit_count + kProbabilityOffset, kProbabilityLowerLimit);
    self.minimum_probability = std::min(self.minimum_probability, threshold);
  }
  const bool beats_last = candidate.bit_count <= self.last_delay_probability;
  // The delay in use ages. Beyond the maximum, that makes no difference any more.
  self.last_delay_probability = std::min(self.last_delay_probability + 1, kMaxBitCount);
  if (candidate.bit_count >= kMaxBitCount) return self.last_delay;

  bool is_valid = candidate.valley_depth > kProbabilityOffset &&
                  (candidate.bit_count < self.minimum_probability || beats_last);
  UpdateHistogram(self, candidate);
  if (self.robust_validation) is_valid = IsRobustlyValid(self, candidate.delay, is_valid);
  if (is_valid) {
    Adopt(self, candidate.delay);
    if (beats_last) self.last_delay_probability = candidate.bit_count;
  }
  return self.last_delay;
}

int Vrtc_binary_last_delay(const BinaryDelayEstimator* estimator) { return estimator->last_delay; }

float Vrtc_binary_last_delay_quality(const BinaryDelayEstimator* estimator) {
  if (estimator->robust_validation) return estimator->histogram[estimator->compare_delay] / kHistogramMax;
  return static_cast<float>(kMaxBitCount - estimator->last_delay_probability) / kMaxBitCount;
}

float Vrtc_binary_last_delay_match(const BinaryDelayEstimator* estimator) {
  return 1 - static_cast<float>(estimator->mean_bit_counts[estimator->compare_delay]) / kMaxBitCount;
}
