/*
 * Turns a spectrum into a frame of fixed length. Powers, control and vectors follow one another in
 * the bits; the categories aren't sent, only the control, which counts the steps taken from what
 * categorize proposed. So the powers must be final before the categories are chosen, and the
 * regions are coded into memory first, since the control goes before the vectors but depends on
 * their size.
 */
#include "codecs/g7221c/encoder.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "system_wrappers/containers/bit_writer.h"

namespace g7221c {
namespace {

using VoctaRTC::BitWriter;

std::span<const int16_t, kRegionLength> Region(const Spectrum& spectrum, int region) {
  return std::span(spectrum.coefficients).subspan(region * kRegionLength).first<kRegionLength>();
}

// The logarithm of the mean square to the base 2, rounded, less 10.
int PowerOf(const Spectrum& spectrum, int region) {
  // The root of 2, which turns rounding down into rounding, over the length of a region.
  constexpr int kFactorBits = 24;
  constexpr uint64_t kFactor = 1186328;
  uint64_t energy = 0;
  for (const int32_t value : Region(spectrum, region)) energy += value * value;
  if (energy == 0) return kMinPower;
  // An energy of 2000 gives a product of 2372656000, 32 bits wide, so 31 - 24 = 7: the mean square
  // of the 20 values is 100, whose logarithm is 6.64.
  const int logarithm = static_cast<int>(std::bit_width(energy * kFactor)) - 1 - kFactorBits;
  // The coefficients carry a factor of 2^magnitude_shift, so their squares carry it twice.
  return std::clamp(logarithm - 2 * spectrum.magnitude_shift - 10, kMinPower, kMaxPower);
}

// Where two neighbours differ by more than the code can say, the lower one is raised.
PerRegion compute_region_powers(const Spectrum& spectrum, int regions) {
  PerRegion powers{};
  for (int r = 0; r < regions; ++r) powers[r] = PowerOf(spectrum, r);
  // This pass limits rises: 0, 24 becomes 9, 24. The next limits falls: 20, -15 becomes 20, 4. It
  // lifts a region only to 16 below its predecessor, so it can't bring back too steep a rise.
  for (int r = regions - 2; r >= 0; --r) powers[r] = std::max(powers[r], powers[r + 1] - kMaxPowerStep);
  for (int r = 1; r < regions; ++r) powers[r] = std::max(powers[r], powers[r - 1] + kMinPowerStep);
  return powers;
}

void WritePowers(std::span<const int> powers, BitWriter& writer) {
  writer.WriteBits(powers[0] - kMinPower, kFirstPowerBits);
  for (size_t r = 1; r < powers.size(); ++r) {
    // From 0 to 31 once the steps are limited; an unchanged power gives 16.
    const int symbol = powers[r] - powers[r - 1] - kMinPowerStep;
    writer.WriteBits(differential_region_power_codes[symbol], differential_region_power_bits[symbol]);
  }
}

// A region's vectors, each as its word and then a bit for each sign, 1 for positive.
struct CodedRegion {
  struct Vector {
    uint32_t value;
    int bits;
  };
  std::array<Vector, kRegionLength / 2> vectors;
  int vector_count = 0;
  int bits = 0;
};

CodedRegion vector_huffman(const Spectrum& spectrum, int region, int power, int category) {
  CodedRegion coded;
  // The code tables have no entry for this category, and an empty result costs no bits.
  if (category == kNoiseCategory) return coded;
  const Magnitudes magnitudes = QuantiseRegion(spectrum, region, power, category);
  const auto values = Region(spectrum, region);
  const int dimension = vector_dimension[category];
  for (int first = 0; first < kRegionLength; first += dimension) {
    int symbol = 0;
    uint32_t signs = 0;
    int sign_count = 0;
    for (int i = first; i < first + dimension; ++i) {
      // With a max_bin of 2, the magnitudes 1 and 2 give 1 * 3 + 2 = 5.
      symbol = symbol * (max_bin[category] + 1) + magnitudes[i];
      // A magnitude of 0 gets no sign bit, so the values +, 0, - yield the two bits 10.
      const bool has_sign = magnitudes[i] != 0;
      signs = signs << has_sign | (has_sign & (values[i] > 0));
      sign_count += has_sign;
    }
    const int bits = table_of_bitcount_tables[category][symbol] + sign_count;
    coded.vectors[coded.vector_count++] = {
        uint32_t{table_of_code_tables[category][symbol]} << sign_count | signs, bits};
    coded.bits += bits;
  }
  return coded;
}

// Takes the smallest control with which the vectors fit into `bits`, else the largest.
void vector_quantize_mlts(const Spectrum& spectrum, int bits, Allocation& allocation,
                          std::span<CodedRegion> coded) {
  const Categorisation categorisation = categorize(std::span(allocation.powers).first(coded.size()), bits);
  allocation.categories = categorisation.categories;
  int total = 0;
  const auto code = [&](int region) {
    // Swaps the region's old share of the total for the new one; at first the old share is 0.
    total -= coded[region].bits;
    coded[region] =
        vector_huffman(spectrum, region, allocation.powers[region], allocation.categories[region]);
    total += coded[region].bits;
  };
  for (int region = 0; region < std::ssize(coded); ++region) code(region);
  // A step makes one region coarser by one category, so only that region is coded again.
  while (total > bits && allocation.control < kMaxControl) {
    const int region = categorisation.steps[allocation.control++];
    ++allocation.categories[region];
    code(region);
  }
}

// What doesn't fit is cut off, in the middle of a word if need be.
void bits_to_words(std::span<const CodedRegion> coded, BitWriter& writer) {
  const auto write = [&](uint32_t value, size_t bits) {
    // The highest bits go first: with 4 bits left, a word of 10 is shifted right by 6.
    const size_t fitting = std::min(bits, writer.RemainingBits());
    writer.WriteBits(value >> (bits - fitting), fitting);
  };
  for (const CodedRegion& region : coded) {
    for (int i = 0; i < region.vector_count; ++i) write(region.vectors[i].value, region.vectors[i].bits);
  }
  while (writer.RemainingBits() > 0) write(0xFFFF, 16);
}

}  // namespace

// The category must be a coded one and the power within its limits, as both index tables.
Magnitudes QuantiseRegion(const Spectrum& spectrum, int region, int power, int category) {
  const int64_t steps_per_unit =  // Q40
      int64_t{standard_deviation_inverse_table[power - kMinPower]} * step_size_inverse_table[category];
  const int to_q15 = 40 + spectrum.magnitude_shift - 15;
  Magnitudes magnitudes;
  std::ranges::transform(Region(spectrum, region), magnitudes.begin(), [&](int value) {
    // Steps in Q15: with a dead zone of 0.25, 1.5 steps become 1 and 1.75 become 2.
    const int64_t steps = ((std::abs(value) * steps_per_unit >> to_q15) + int_dead_zone[category]) >> 15;
    return static_cast<uint8_t>(std::min<int64_t>(steps, max_bin[category]));
  });
  return magnitudes;
}

Allocation encoder(const Spectrum& spectrum, int regions, std::span<uint8_t> frame) {
  Allocation allocation{.powers = compute_region_powers(spectrum, regions)};
  BitWriter writer(frame);
  WritePowers(std::span(allocation.powers).first(regions), writer);

  std::array<CodedRegion, kMaxRegions> all;
  const std::span<CodedRegion> coded = std::span(all).first(regions);
  // Holds back the control's bits, which are written only once it is known.
  vector_quantize_mlts(spectrum, static_cast<int>(writer.RemainingBits()) - kControlBits, allocation, coded);
  writer.WriteBits(allocation.control, kControlBits);
  bits_to_words(coded, writer);
  return allocation;
}

}  // namespace g7221c
