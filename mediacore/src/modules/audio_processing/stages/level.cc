/*
 * Sums the energy of the blocks that count and turns the mean into decibels, with 127 as full
 * scale, when it is read.
 */
#include "modules/audio_processing/stages/level.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace VoctaRTC {
namespace {

constexpr int64_t kMinEnergy = 214748368;  // of a block
constexpr double kFullScaleSquare = 1 << 30;
constexpr double kFullScaleLevel = 127;

}  // namespace

void Level::Process(std::span<const int16_t> samples, bool is_voice) {
  if (!is_voice) return;
  int64_t energy = 0;
  for (const int16_t sample : samples) energy += sample * sample;
  // A quiet block is left out of the sample count too, so it doesn't pull the mean down as a muted
  // one does.
  if (energy <= kMinEnergy) return;
  sum_square_ += static_cast<double>(energy);
  sample_count_ += std::ssize(samples);
}

int Level::RMS() {
  const double sum_square = std::exchange(sum_square_, 0);
  const auto count = static_cast<double>(std::exchange(sample_count_, 0));
  // Also keeps a count of 0 out of the division.
  if (sum_square == 0) return 0;
  // 320 samples of 1024 have a mean square of 2 ^ 20, which is 30.1 dB below full scale: 96.9,
  // rounded to 97.
  const double level = 10 * std::log10(sum_square / (count * kFullScaleSquare)) + kFullScaleLevel;
  return static_cast<int>(std::max(0.0, level) + 0.5);
}

}  // namespace VoctaRTC
