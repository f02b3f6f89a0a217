#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "common_audio/fir_filter.h"

namespace VoctaRTC {

// The decomposition filters of Daubechies' wavelet with eight vanishing moments.
struct WaveletFilters {
  static const WaveletFilters& Daubechies8();

  std::array<float, 16> low_pass;
  std::array<float, 16> high_pass;
};

// The magnitudes of one band of a stream, at half of its parent's rate.
class WPDNode {
 public:
  WPDNode(size_t length, std::span<const float> coefficients);

  // Both return 0, or -1 for a length that doesn't fit.
  int Update(std::span<const float> parent);
  int set_data(std::span<const float> data);
  std::span<const float> data() const { return std::span(buffer_).first(length_); }

 private:
  size_t length_;
  std::vector<float> buffer_;
  std::unique_ptr<FIRFilter> filter_;
};

// A wavelet packet decomposition: the root holds a chunk of the stream, and each level halves every band of
// the level above.
class WPDTree {
 public:
  WPDTree(size_t data_length, std::span<const float> high_pass, std::span<const float> low_pass, int levels);

  // Returns 0, or -1 for another length than the tree's.
  int Update(std::span<const float> data);
  // Returns null where there is no node.
  const WPDNode* NodeAt(int level, int index) const;

 private:
  const int levels_;
  std::vector<WPDNode> nodes_;  // level by level, so that the parent of n is (n - 1) / 2
};

}  // namespace VoctaRTC
