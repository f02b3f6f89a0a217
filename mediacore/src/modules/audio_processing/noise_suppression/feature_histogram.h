// What the two noise suppressors share.
#pragma once

#include <array>
#include <cstdint>
#include <cstdlib>

namespace VoctaRTC::ns {

constexpr int kMaxBlockLength = 160;
constexpr int kMaxAnalysisLength = 256;
constexpr int kMaxBins = kMaxAnalysisLength / 2 + 1;

// For so many blocks a model of white or pink noise helps out.
constexpr int kModelBlocks = 50;
// After so many blocks the quantiles have settled.
constexpr int kSettledBlocks = 200;
// The model of pink noise leaves out the bins below this one.
constexpr int kFirstPinkBin = 5;

template <typename T>
using PerBin = std::array<T, kMaxBins>;

// How a feature's values were spread of late. Positions count in half bins: bin i has its centre at 2i + 1.
class FeatureHistogram {
 public:
  struct Peak {
    int position = 0;
    int weight = 0;
  };
  struct Moments {
    int64_t low_count = 0;  // of the first ten bins
    int64_t low_sum = 0;
    int64_t sum = 0;
    int64_t sum_of_squares = 0;
  };

  // Leaves out a value that lies outside the bins.
  void Add(int64_t bin) {
    if (bin >= 0 && bin < std::ssize(counts_)) ++counts_[bin];
  }

  // Returns the highest bin, joined with the second if that is nearer than `bins` and more than half as high.
  Peak MainPeak(int bins) const {
    Peak first, second;
    for (int i = 0; i < std::ssize(counts_); ++i) {
      if (counts_[i] > second.weight) second = {2 * i + 1, counts_[i]};
      if (second.weight > first.weight) std::swap(first, second);
    }
    if (std::abs(first.position - second.position) >= 2 * bins || 2 * second.weight <= first.weight)
      return first;
    return {(first.position + second.position) / 2, first.weight + second.weight};
  }

  Moments moments() const {
    Moments moments;
    for (int64_t i = 0; i < std::ssize(counts_); ++i) {
      const int64_t position = 2 * i + 1;
      moments.sum += counts_[i] * position;
      moments.sum_of_squares += counts_[i] * position * position;
      if (i >= 10) continue;
      moments.low_count += counts_[i];
      moments.low_sum = moments.sum;
    }
    return moments;
  }

 private:
  std::array<int16_t, 1000> counts_ = {};
};

struct FeatureHistograms {
  FeatureHistogram lrt;
  FeatureHistogram flatness;
  FeatureHistogram difference;
};

}  // namespace VoctaRTC::ns
