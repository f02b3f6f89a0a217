// What the encoder codes at the bit rate given: the steps between the regions' powers, and by category each
// region's magnitudes with the values that they stand for.
#include <cmath>

#include "codecs/g7221c/encoder.h"
#include "codecs/training/collector.h"

namespace g7221c {
namespace {

constexpr int kFramesPerSample = 5;  // neighbours tell little more

void AddRegion(const Spectrum& spectrum, int region, int power, int category, training::Rows& rows) {
  const int64_t inverse_level = standard_deviation_inverse_table[power - kMinPower];
  std::array<int64_t, kRegionLength> values;  // Q12 of the level
  for (int i = 0; i < kRegionLength; ++i) {
    const int magnitude = std::abs(spectrum.coefficients[region * kRegionLength + i]);
    values[i] = magnitude * inverse_level >> (16 + spectrum.magnitude_shift);
  }
  rows.Add("category" + std::to_string(category), QuantiseRegion(spectrum, region, power, category), values);
}

void Collect(std::span<const int16_t> speech, std::span<const int> settings, training::Rows& rows) {
  std::vector<uint8_t> payload(settings[0] / 50 / 8);
  std::array<int16_t, kMaxFrameLength> history{};
  int frames = 0;
  for (const auto samples : training::Frames(speech, kMaxFrameLength)) {
    const Spectrum spectrum = samples_to_rmlt_coefs(kTransform14kHz, samples, history);
    if (++frames % kFramesPerSample != 0) continue;
    const auto [powers, categories, control] = encoder(spectrum, kMaxRegions, payload);
    for (int region = 0; region < kMaxRegions; ++region) {
      if (region > 0) rows.Add("power_steps", powers[region] - powers[region - 1] - kMinPowerStep);
      if (categories[region] != kNoiseCategory)
        AddRegion(spectrum, region, powers[region], categories[region], rows);
    }
  }
}

}  // namespace
}  // namespace g7221c

int main(int argc, char** argv) { return training::RunCollector(argc, argv, g7221c::Collect); }
