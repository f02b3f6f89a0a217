/*
 * Builds a table of Gaussian noise at compile time from a fixed seed, and fills buffers by
 * stepping through it with a stride. The position is kept between calls, so each buffer continues
 * where the last one ended.
 */
#include "modules/audio_coding/neteq/random_vector.h"

#include <array>
#include <cstddef>

namespace VoctaRTC {
namespace {

constexpr double SquareRoot(double value) {
  double root = value / 2;
  for (int i = 0; i < 100; ++i) root = (root + value / root) / 2;
  return root;
}

// Sums of twelve uniform numbers are as good as Gaussian. They are brought to a mean of 0 and a variance
// of 1.
constexpr auto kTable = [] {
  constexpr int kSize = RandomVector::kRandomTableSize;
  constexpr double kOne = 8192;
  std::array<double, kSize> noise{};
  uint32_t seed = 777;
  double mean = 0;
  for (double& value : noise) {
    for (int i = 0; i < 12; ++i) {
      seed = seed * 1664525 + 1013904223;
      // The low bits of such a generator repeat after short cycles, so they are dropped.
      value += seed >> 8;
    }
    mean += value / kSize;
  }
  double variance = 0;
  for (double value : noise) variance += (value - mean) * (value - mean) / kSize;

  std::array<int16_t, kSize> table{};
  const double scale = kOne / SquareRoot(variance);
  // A value 4 deviations above the mean would be 32768 and not fit, which would fail the build, as
  // this is a constant expression.
  for (size_t i = 0; i < kSize; ++i) table[i] = static_cast<int16_t>((noise[i] - mean) * scale);
  return table;
}();

}  // namespace

std::span<const int16_t, RandomVector::kRandomTableSize> RandomVector::Table() { return kTable; }

void RandomVector::Generate(std::span<int16_t> noise) {
  for (int16_t& sample : noise) {
    seed_ += static_cast<uint32_t>(seed_increment_);
    sample = kTable[seed_ % kRandomTableSize];
  }
}

}  // namespace VoctaRTC
