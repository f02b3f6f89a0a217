#include "codecs/g7221c/decoder.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "codecs/g7221c/categories.h"
#include "system_wrappers/containers/bit_buffer.h"

namespace g7221c {
namespace {

using Values = std::array<int16_t, kRegionLength>;  // Q12 of the region's level

// Looks 32 bits ahead. Past the end of the frame it reads zeros, and tells so afterwards.
class Reader {
 public:
  explicit Reader(std::span<const uint8_t> frame)
      : buffer_(frame), left_(static_cast<int>(8 * frame.size())) {}

  // Reads up to 32 bits, which are enough for a word and its signs.
  void Refill() {
    const size_t count = std::min<size_t>(32, buffer_.RemainingBits());
    uint32_t bits = 0;
    if (held_ > 32 || count == 0 || !buffer_.ReadBits(&bits, count)) return;
    held_ += static_cast<int>(count);
    ahead_ |= uint64_t{bits} << (64 - held_);
  }

  int Take(int count) {
    const int value = static_cast<int>(ahead_ >> 32 >> (32 - count));
    ahead_ <<= count;
    held_ -= count;
    left_ -= count;
    return value;
  }

  // Returns 1 or -1; or 0, without reading, for what has no sign.
  int Sign(bool has_one) { return 2 * Take(has_one) - has_one; }

  int Field(int count) {
    Refill();
    return Take(count);
  }

  int Symbol(const TreeNode* tree) {
    Refill();
    int node = 0;
    do node = tree[node][Take(1)];
    while (node > 0);
    return -node;
  }

  // Negative once the bits have run out.
  int left() const { return left_; }

 private:
  VoctaRTC::BitBuffer buffer_;
  uint64_t ahead_ = 0;
  int held_ = 0;
  int left_;
};

// Returns false if a power is out of range.
bool decode_envelope(Reader& reader, std::span<int> powers) {
  powers[0] = kMinPower + reader.Field(kFirstPowerBits);
  for (size_t r = 1; r < powers.size(); ++r) {
    powers[r] = powers[r - 1] + kMinPowerStep + reader.Symbol(differential_region_power_decoder_tree);
  }
  return std::ranges::all_of(powers, [](int power) { return power >= kMinPower && power <= kMaxPower; });
}

Values ReadVectors(Reader& reader, int category) {
  const int dimension = vector_dimension[category];
  const int base = max_bin[category] + 1;
  Values values;
  for (int first = 0; first < kRegionLength; first += dimension) {
    int symbol = reader.Symbol(table_of_decoder_tables[category]);
    for (int i = first + dimension - 1; i >= first; --i) {
      const int higher_digits = symbol * max_bin_plus_one_inverse[category] >> 16;
      values[i] = static_cast<int16_t>(symbol - higher_digits * base);
      symbol = higher_digits;
    }
    for (int i = first; i < first + dimension; ++i) {
      values[i] = static_cast<int16_t>(mlt_quant_centroid[category][values[i]] * reader.Sign(values[i] != 0));
    }
  }
  return values;
}

// Each draw gives ten signs, from its lowest bit up.
void FillZeros(int16_t level, NoiseGenerator& noise, Values& values) {
  if (level == 0) return;
  int signs = 0;
  for (int i = 0; i < kRegionLength; ++i, signs >>= 1) {
    if (i % 10 == 0) signs = noise.Next();
    values[i] = static_cast<int16_t>(values[i] + (values[i] == 0) * level * (2 * (signs & 1) - 1));
  }
}

// The region in which the bits run out, and all after it, are noise.
Spectrum decode_vector_quantized_mlt_indices(Reader& reader, std::span<const int> powers,
                                             const PerRegion& categories, NoiseGenerator& noise) {
  // Leaves room for eight times the highest level.
  Spectrum spectrum{.magnitude_shift = 12 - ((*std::ranges::max_element(powers) + 11) >> 1)};
  const int shift = 24 - spectrum.magnitude_shift;
  for (size_t region = 0; region < powers.size(); ++region) {
    int category = categories[region];
    Values values =
        category != kNoiseCategory && reader.left() >= 0 ? ReadVectors(reader, category) : Values{};
    if (reader.left() < 0) {
      category = kNoiseCategory;
      values = {};
    }
    FillZeros(mlt_quant_centroid[category][0], noise, values);
    const int64_t level = int_region_standard_deviation_table[powers[region] - kMinPower];
    std::ranges::transform(values, &spectrum.coefficients[region * kRegionLength], [&](int value) {
      return static_cast<int16_t>((value * level + (int64_t{1} << (shift - 1))) >> shift);
    });
  }
  return spectrum;
}

// An encoder fills the frame with ones, and overruns it only when it has no coarser way left.
bool test_4_frame_errors(Reader& reader, int control) {
  if (reader.left() < 0) return control < kMaxControl;
  while (reader.left() > 0) {
    const int count = std::min(reader.left(), 16);
    if (reader.Field(count) != (1 << count) - 1) return true;
  }
  return false;
}

std::optional<Spectrum> ReadFrame(std::span<const uint8_t> frame, int regions, NoiseGenerator& noise) {
  Reader reader(frame);
  PerRegion all_powers;
  const std::span<int> powers = std::span(all_powers).first(regions);
  if (!decode_envelope(reader, powers)) return std::nullopt;
  const int control = reader.Field(kControlBits);
  const PerRegion categories = rate_adjust_categories(categorize(powers, reader.left()), control);
  const Spectrum spectrum = decode_vector_quantized_mlt_indices(reader, powers, categories, noise);
  if (test_4_frame_errors(reader, control)) return std::nullopt;
  return spectrum;
}

}  // namespace

Spectrum Decoder::decoder(std::span<const uint8_t> frame, int regions) {
  if (const std::optional<Spectrum> spectrum = ReadFrame(frame, regions, noise_))
    return previous_ = *spectrum;
  return std::exchange(previous_, {});
}

}  // namespace g7221c
