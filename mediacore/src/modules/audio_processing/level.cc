/*
 * Adds up the energy of the louder blocks and, when read, turns their mean square into a level and
 * clears the totals.
 */
#include "modules/audio_processing/level.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace VoctaRTC {
namespace {

constexpr float kMinEnergy = 214748368.0f;  // of a block
constexpr double kFullScaleSquare = 1 << 30;
constexpr double kFullScaleLevel = 127;

}  // namespace

void Level::Process(std::span<const int16_t> samples) {
  float energy = 0;
  for (const float sample : samples) energy += sample * sample;
  if (energy <= kMinEnergy) return;
  sum_square_ += energy;
  sample_count_ += static_cast<int>(samples.size());
}

int Level::RMS() {
  const double sum_square = std::exchange(sum_square_, 0);
  const int count = std::exchange(sample_count_, 0);
  if (count == 0) return 0;
  // A mean square of 2^30 gives 127; a tenth of that amplitude lies 20 dB lower and gives 107.
  const double level = 10 * std::log10(sum_square / (count * kFullScaleSquare)) + kFullScaleLevel;
  return static_cast<int>(std::max(0.0, level) + 0.5);
}

}  // namespace VoctaRTC
