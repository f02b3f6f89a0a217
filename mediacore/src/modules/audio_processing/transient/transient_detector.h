#pragma once

#include <array>
#include <span>
#include <vector>

#include "modules/audio_processing/transient/wpd_tree.h"

namespace VoctaRTC {

// The mean and the mean square of a stream's last values; before them it was 0.
class MovingMoments {
 public:
  explicit MovingMoments(size_t length) : values_(length) {}

  // Writes both moments as they are after each of the values.
  void CalculateMoments(std::span<const float> in, float* first, float* second);

 private:
  std::vector<float> values_;
  size_t oldest_ = 0;
  double sum_ = 0;
  double sum_of_squares_ = 0;
};

// Finds bursts: samples that in any of eight bands lie far from what the last 30 ms had there.
class TransientDetector {
 public:
  explicit TransientDetector(int sample_rate_hz);

  // Takes 10 ms, and returns how sure it is of a burst in the last 30 ms, 0 to 1; -1 for another length. With
  // a reference, only bursts count during which that is loud.
  float Detect(std::span<const float> data, std::span<const float> reference);
  bool using_reference() const { return using_reference_; }

 private:
  static constexpr int kLevels = 3;
  static constexpr int kChunksPerTransient = 3;

  struct Leaf {
    MovingMoments moments;
    float last_first = 0;
    float last_second = 0;
  };

  double Surprise(std::span<const float> data, Leaf& leaf);
  double ReferenceWeight(std::span<const float> reference);

  const size_t leaf_length_;
  WPDTree tree_;
  std::vector<Leaf> leaves_;
  std::vector<float> first_moments_;
  std::vector<float> second_moments_;
  std::array<float, kChunksPerTransient> results_ = {};
  int startup_chunks_ = kChunksPerTransient;
  double reference_energy_ = 1;
  bool using_reference_ = false;
};

}  // namespace VoctaRTC
