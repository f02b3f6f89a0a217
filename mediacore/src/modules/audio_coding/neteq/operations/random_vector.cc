/*
 * Supplies repeatable noise from a table that is computed at compile time. Generate walks through
 * the table with a stride that callers can vary, so the same entries come in different orders.
 */
#include "modules/audio_coding/neteq/operations/random_vector.h"

#include <array>
#include <cstddef>
#include <iterator>

namespace VoctaRTC {
namespace {

// Newton's method, as a constant expression needs it; the value must be positive.
constexpr double SquareRoot(double value) {
  double root = value / 2;
  for (int i = 0; i < 100; ++i) root = (root + value / root) / 2;
  return root;
}

// These come first.
constexpr int16_t kFirst[] = {2680, 5532, 441, 5520, 16170, -5146};

// Sums of twelve uniform numbers are as good as Gaussian. The whole table has a mean of 0 and a variance
// of 1.
constexpr auto kTable = [] {
  constexpr int kSize = RandomVector::kRandomTableSize;
  constexpr int kRest = kSize - static_cast<int>(std::size(kFirst));
  constexpr double kOne = 8192;
  std::array<double, kRest> noise{};
  uint32_t seed = 777;
  double noise_mean = 0;
  for (double& value : noise) {
    for (int i = 0; i < 12; ++i) {
      // Unsigned arithmetic wraps at 2^32, which the generator relies on.
      seed = seed * 1664525 + 1013904223;
      value += seed >> 8;
    }
    noise_mean += value / kRest;
  }
  double noise_variance = 0;
  for (double value : noise) noise_variance += (value - noise_mean) * (value - noise_mean) / kRest;

  std::array<int16_t, kSize> table{};
  double mean = 0;
  // The mean and variance left for the other entries, so that the fixed first ones are balanced
  // out over the whole table.
  double variance = kOne * kOne * kSize / kRest;
  for (size_t i = 0; i < std::size(kFirst); ++i) {
    table[i] = kFirst[i];
    mean -= static_cast<double>(kFirst[i]) / kRest;
    variance -= static_cast<double>(kFirst[i]) * kFirst[i] / kRest;
  }
  const double scale = SquareRoot((variance - mean * mean) / noise_variance);
  for (size_t i = 0; i < kRest; ++i) {
    table[std::size(kFirst) + i] = static_cast<int16_t>(mean + (noise[i] - noise_mean) * scale);
  }
  return table;
}();

}  // namespace

std::span<const int16_t, RandomVector::kRandomTableSize> RandomVector::Table() { return kTable; }

void RandomVector::Generate(std::span<int16_t> noise) {
  for (int16_t& sample : noise) {
    // Wrapping does no harm, as 2^32 is a multiple of 256. After a Reset the first index is 778 %
    // 256 = 10.
    seed_ += static_cast<uint32_t>(seed_increment_);
    sample = kTable[seed_ % kRandomTableSize];
  }
}

}  // namespace VoctaRTC
