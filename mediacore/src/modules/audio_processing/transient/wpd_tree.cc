/*
 * Computes a 16-tap wavelet filter pair and splits sound with it into a binary tree of bands. Each
 * node below the root filters its parent's values, keeps the size of every second result and so
 * halves the length. WPDTree stores the nodes level by level, and Update walks them in that order,
 * so a parent is fresh before its children read it.
 */
#include "modules/audio_processing/transient/wpd_tree.h"

#include <algorithm>
#include <bit>
#include <complex>
#include <numbers>
#include <numeric>

namespace VoctaRTC {
namespace {

using Complex = std::complex<double>;
constexpr int kMoments = 8;

// The roots of the sum of C(7 + k, k) y^k, all at once by Weierstrass' iteration.
std::array<Complex, kMoments - 1> DaubechiesRoots() {
  std::array<double, kMoments> polynomial = {1};
  // Each coefficient follows from the one before: 1, 8, 8 * 9 / 2 = 36, 36 * 10 / 3 = 120.
  for (int k = 1; k < kMoments; ++k) polynomial[k] = polynomial[k - 1] * (kMoments - 1 + k) / k;
  std::array<Complex, kMoments - 1> roots;
  // The starting points must differ, as each step divides by the distances between the roots.
  for (int i = 0; i < std::ssize(roots); ++i) roots[i] = std::polar(0.4, i + 0.5);
  for (int iteration = 0; iteration < 100; ++iteration) {
    for (Complex& root : roots) {
      Complex step = 0;
      // Horner's scheme, with the polynomial divided by its leading coefficient, as the iteration
      // needs.
      for (int k = kMoments - 1; k >= 0; --k) step = step * root + polynomial[k] / polynomial.back();
      for (const Complex& other : roots) step /= &other == &root ? 1 : root - other;
      root -= step;
    }
  }
  return roots;
}

// Eight zeros at half the rate, and for each root y the zero z of y = (2 - z - 1 / z) / 4 inside the unit
// circle.
WaveletFilters MakeDaubechies8() {
  std::array<Complex, 2 * kMoments> taps = {1};
  const auto add_zero = [&](Complex zero) {
    // Multiplies by one more factor in place. It runs downwards because each tap needs its
    // neighbour's old value: 1, then 1 1, then 1 2 1.
    for (size_t k = taps.size() - 1; k > 0; --k) taps[k] -= zero * taps[k - 1];
  };
  for (int i = 0; i < kMoments; ++i) add_zero(-1);
  for (const Complex root : DaubechiesRoots()) {
    const Complex middle = 1.0 - 2.0 * root;
    const Complex zero = middle + std::sqrt(middle * middle - 1.0);
    // The two solutions for z are reciprocal, so if one lies outside the circle, its inverse is
    // the other.
    add_zero(std::abs(zero) < 1 ? zero : 1.0 / zero);
  }
  // Makes the low-pass taps add up to the square root of 2.
  const double scale = std::numbers::sqrt2 / std::reduce(taps.begin(), taps.end()).real();
  WaveletFilters filters;
  for (size_t k = 0; k < taps.size(); ++k) {
    // Complex roots come in conjugate pairs, so the imaginary parts cancel up to rounding.
    const auto tap = static_cast<float>(scale * taps[k].real());
    filters.low_pass[taps.size() - 1 - k] = tap;
    filters.high_pass[k] = k % 2 == 0 ? -tap : tap;
  }
  return filters;
}

}  // namespace

const WaveletFilters& WaveletFilters::Daubechies8() {
  // Built on the first call, once even with several threads, and valid for the rest of the
  // program.
  static const WaveletFilters filters = MakeDaubechies8();
  return filters;
}

WPDNode::WPDNode(size_t length, std::span<const float> coefficients)
    : length_(length),
      buffer_(2 * length + 1),
      filter_(FIRFilter::Create(coefficients.data(), coefficients.size(), buffer_.size())) {}

int WPDNode::Update(std::span<const float> parent) {
  // An odd parent passes too, with 2 * length_ + 1 values, hence the extra element in the buffer.
  if (parent.size() / 2 != length_) return -1;
  filter_->Filter(parent.data(), parent.size(), buffer_.data());
  // Works in place, since the read at 2 * i + 1 is always ahead of the write at i.
  for (size_t i = 0; i < length_; ++i) buffer_[i] = std::abs(buffer_[2 * i + 1]);
  return 0;
}

int WPDNode::set_data(std::span<const float> data) {
  if (data.size() != length_) return -1;
  std::ranges::copy(data, buffer_.begin());
  return 0;
}

WPDTree::WPDTree(size_t data_length, std::span<const float> high_pass, std::span<const float> low_pass,
                 int levels)
    : levels_(levels) {
  // Nodes are numbered from 1 as in a heap: three levels make 15, with 160, 80, 40 and 20 values
  // for 160 samples. The root's filter is not used, as Update copies the data into it.
  for (unsigned number = 1; number < 2u << levels; ++number) {
    nodes_.emplace_back(data_length / std::bit_floor(number), number % 2 == 0 ? low_pass : high_pass);
  }
}

int WPDTree::Update(std::span<const float> data) {
  if (nodes_[0].set_data(data) != 0) return -1;
  for (size_t n = 1; n < nodes_.size(); ++n) {
    if (nodes_[n].Update(nodes_[(n - 1) / 2].data()) != 0) return -1;
  }
  return 0;
}

const WPDNode* WPDTree::NodeAt(int level, int index) const {
  if (level < 0 || level > levels_ || index < 0 || index >= 1 << level) return nullptr;
  // Level 3 starts at node 7. The pointer's values change with the next Update.
  return &nodes_[(1 << level) - 1 + index];
}

}  // namespace VoctaRTC
